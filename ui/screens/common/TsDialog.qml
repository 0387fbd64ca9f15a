import QtQuick 2.15
import QtQuick.Layouts 1.15

// The root of a dialog's file: title, content (its children, in a column that scrolls when the
// window is too low) and `buttons`. Its `vm` is a DialogModel.
FocusScope {
    id: dialog

    required property QtObject vm
    property string title
    property real contentWidth: 400
    property alias spacing: body.spacing
    property alias buttons: buttonRow.data
    default property alias content: body.content

    implicitWidth: Math.max(contentWidth, buttonRow.implicitWidth) + 48
    implicitHeight: column.implicitHeight + 40
    Accessible.role: Accessible.Dialog
    Accessible.name: title

    data: [
        TsCard {
            anchors.fill: parent
            border.color: theme.borderStrong

            MouseArea { anchors.fill: parent; acceptedButtons: Qt.AllButtons }  // Not "beside it".
        },
        ColumnLayout {
            id: column
            anchors { fill: parent; topMargin: 20; bottomMargin: 20 }
            spacing: 0

            TsText {
                Layout.fillWidth: true
                Layout.leftMargin: 24
                Layout.rightMargin: 24
                Layout.bottomMargin: 8
                visible: text !== ""
                text: dialog.title
                textStyle: theme.headlineSmall
                lines: 0
            }
            TsScrollView {
                id: body
                Layout.fillWidth: true
                Layout.fillHeight: true
                padding: 4  // Room for focus rings.
                horizontalPadding: 24
                interactive: contentHeight > height
            }
            Row {
                id: buttonRow

                Layout.alignment: Qt.AlignRight
                Layout.leftMargin: 24
                Layout.rightMargin: 24
                Layout.topMargin: 16
                visible: children.length > 0
                spacing: 8
            }
        }
    ]
}
