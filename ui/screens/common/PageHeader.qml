import QtQuick 2.15
import QtQuick.Layouts 1.15

// The head of a page: its title, after a back arrow when it has a `backKey`. Children follow it.
Item {
    id: header

    property alias title: label.text
    property alias subtitle: summary.text
    property alias subtitleKey: summary.objectName
    property alias backKey: arrow.objectName
    default property alias actions: row.data

    signal back()

    Layout.fillWidth: true
    implicitHeight: 68

    RowLayout {
        id: row
        anchors { fill: parent; leftMargin: 24; rightMargin: 24; topMargin: 20; bottomMargin: 12 }
        spacing: 0

        IconButton {
            id: arrow
            Layout.leftMargin: -6
            Layout.rightMargin: 6
            visible: objectName !== ""
            iconName: "arrow_back"
            tooltip: toolkit.texts.back
            onClicked: header.back()
        }
        Item {
            Layout.fillWidth: true
            Layout.fillHeight: true

            TsText {
                id: label
                anchors { left: parent.left; verticalCenter: parent.verticalCenter }
                width: Math.min(Math.ceil(implicitWidth), parent.width)
                textStyle: theme.titleLarge
                Accessible.role: Accessible.Heading
            }
            TsText {
                id: summary
                anchors { left: label.right; leftMargin: 12; right: parent.right; baseline: label.baseline }
                visible: text !== ""
                textStyle: theme.bodySmall
            }
        }
    }
}
