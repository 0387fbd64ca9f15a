import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The way to an outside identity provider. Its children are its sign.
Pressable {
    id: button

    property color fill: theme.surface
    property color foreground: theme.textPrimary
    property color outline: theme.borderStrong
    default property alias sign: mark.data

    Layout.fillWidth: true
    Layout.preferredWidth: 1

    background: Rectangle {
        implicitHeight: 36
        radius: 9
        color: theme.filled(button.fill, button.foreground, button.enabled && button.hovered,
                            button.visualFocus, button.down)
        border.width: button.visualFocus ? 2 : 1
        border.color: button.visualFocus ? theme.brand : button.outline
    }
    contentItem: Item {
        RowLayout {
            anchors.centerIn: parent
            spacing: 8

            Row { id: mark }
            TsText {
                text: button.text
                textStyle: theme.labelLarge
                color: button.foreground
                Accessible.ignored: true
            }
        }
    }
}
