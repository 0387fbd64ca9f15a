import QtQuick 2.15
import QtQuick.Layouts 1.15

// What fills a page that has nothing to list: icon, title and text, each if given, in the middle.
// Children, such as a button, stand below; give them Layout.alignment: Qt.AlignHCenter.
Item {
    id: view

    property string iconName
    property bool framed: true  // The icon stands in a card.
    property alias title: heading.text
    property alias text: body.text
    property alias textColor: body.color
    default property alias content: column.data

    TsColumn {
        id: column
        anchors.centerIn: parent
        width: Math.min(420, view.width - 48)

        TsCard {
            Layout.alignment: Qt.AlignHCenter
            Layout.bottomMargin: view.framed ? 16 : 12
            visible: view.iconName !== ""
            implicitWidth: view.framed ? 62 : 32
            implicitHeight: implicitWidth
            color: view.framed ? theme.surface : "transparent"
            border.width: view.framed ? 1 : 0

            Icon {
                anchors.centerIn: parent
                name: view.iconName
                size: view.framed ? 24 : 32
                color: theme.textMuted
            }
        }
        TsText {
            id: heading
            Layout.fillWidth: true
            Layout.bottomMargin: 4
            visible: text !== ""
            textStyle: theme.titleMedium
            horizontalAlignment: Text.AlignHCenter
            lines: 0
        }
        TsText {
            id: body
            Layout.fillWidth: true
            Layout.bottomMargin: 16
            visible: text !== ""
            color: theme.textMuted
            horizontalAlignment: Text.AlignHCenter
            lines: 0
        }
    }
}
