import QtQuick 2.15
import QtQuick.Window 2.15
import "../common"

// Paler while the window is in the background.
Pressable {
    id: pill

    objectName: "shell.updatePill"
    implicitWidth: Math.ceil(label.implicitWidth) + 35
    implicitHeight: 20
    tooltip: text

    background: Rectangle {
        radius: height / 2
        color: Qt.tint(theme.brand, Qt.rgba(0, 0, 0, pill.down ? 0.2 : 0))
        opacity: Window.active ? 1 : 0.55
        border.width: pill.visualFocus ? 2 : 0
        border.color: theme.textPrimary
    }

    Icon {
        anchors { left: parent.left; leftMargin: 9; verticalCenter: parent.verticalCenter }
        name: "inventory_2"
        size: 12
        color: label.color
    }
    TsText {
        id: label
        anchors { left: parent.left; leftMargin: 26; verticalCenter: parent.verticalCenter }
        text: pill.text
        font.pixelSize: 11
        font.weight: Font.DemiBold
        color: Qt.rgba(1, 1, 1, Window.active ? 1 : 0.8)
        Accessible.ignored: true
    }
}
