import QtQuick 2.15
import QtQuick.Layouts 1.15
import QtQuick.Templates 2.15 as T
import Tessara 1.0
import "../common"

Item {
    id: tile

    required property QtObject vm

    implicitHeight: row.height

    T.Popup {
        y: -height - 6
        width: tile.width
        height: contentItem.implicitHeight
        visible: tile.vm.menuOpen
        modal: true
        dim: false
        focus: true
        closePolicy: T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside
        onClosed: tile.vm.menuOpen = false

        contentItem: AccountMenu {
            vm: tile.vm
            LayoutMirroring.enabled: l10n.rightToLeft
            LayoutMirroring.childrenInherit: true
        }
    }
    Pressable {
        id: row
        objectName: "shell.account"
        width: tile.width
        padding: 8
        horizontalPadding: 6  // The rail is narrow, and the address needs the room.
        text: tile.vm.email
        onClicked: tile.vm.menuOpen = !tile.vm.menuOpen

        background: Rectangle {
            radius: 9
            color: row.hovered || tile.vm.menuOpen ? theme.surfaceHover : "transparent"
            border.width: row.visualFocus ? 2 : 0
            border.color: theme.focusRing
        }
        contentItem: RowLayout {
            spacing: 5

            GradientBox {
                objectName: "shell.account.avatar"
                implicitWidth: 24
                implicitHeight: 24
                radius: 12
                from: theme.brand
                to: theme.brandSecondary

                TsText {
                    anchors.centerIn: parent
                    text: tile.vm.initial
                    textStyle: theme.labelMedium
                    font.weight: Font.Bold
                    color: theme.onBrand
                    Accessible.ignored: true
                }
            }
            TsText {
                objectName: "shell.account.email"
                Layout.fillWidth: true
                text: tile.vm.email
                tooltip: text
                textStyle: theme.bodySmall
                Accessible.ignored: true
            }
            Icon {
                name: tile.vm.menuOpen ? "expand_more" : "expand_less"
                size: 16
                color: theme.textMuted
            }
        }
    }
}
