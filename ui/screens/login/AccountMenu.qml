import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

Rectangle {
    id: menu

    required property QtObject vm

    component Entry: Pressable {
        id: entry

        property color color: theme.textPrimary

        Layout.fillWidth: true
        horizontalPadding: 8
        verticalPadding: 6
        background: Rectangle {
            radius: 6
            color: theme.overlay(entry.color, entry.hovered, entry.visualFocus, entry.down)
        }
        contentItem: TsText {
            text: entry.text
            color: entry.color
            lines: 2
            Accessible.ignored: true
        }
    }

    component ModeButton: Pressable {
        id: button

        property bool selected: false

        Layout.fillWidth: true
        Layout.fillHeight: true
        Layout.preferredWidth: 1
        Accessible.role: Accessible.RadioButton
        Accessible.checked: selected
        background: Rectangle {
            radius: 4
            color: button.selected ? theme.brand
                                   : theme.overlay(theme.brand, button.hovered, false, button.down)
            border.width: button.visualFocus ? 2 : 0
            border.color: theme.textPrimary
        }
        contentItem: TsText {
            horizontalAlignment: Text.AlignHCenter
            text: button.text
            textStyle: theme.labelMedium
            color: button.selected ? theme.onBrand : theme.textMuted
            Accessible.ignored: true
        }
    }

    objectName: "shell.account.menu"
    implicitHeight: column.implicitHeight + 8
    radius: 9
    color: theme.surfaceRaised
    border.color: theme.borderStrong

    Shadow {}
    TsColumn {
        id: column
        anchors { left: parent.left; right: parent.right; top: parent.top; margins: 4 }

        TsText {
            objectName: "shell.account.menu.email"
            Layout.fillWidth: true
            Layout.margins: 8
            visible: text !== ""
            text: menu.vm.email
            textStyle: theme.labelMedium
            lines: 0
        }
        Divider { Layout.fillWidth: true; visible: menu.vm.email !== "" }
        TsText {
            Layout.fillWidth: true
            Layout.margins: 8
            Layout.topMargin: 10
            text: l10n.accountAppearance
            textStyle: theme.labelSmall
        }
        Rectangle {
            Layout.fillWidth: true
            Layout.margins: 8
            Layout.topMargin: 0
            Layout.bottomMargin: 10
            implicitHeight: 30
            radius: 6
            color: "transparent"
            border.color: theme.borderStrong

            RowLayout {
                anchors { fill: parent; margins: 3 }
                spacing: 2

                ModeButton {
                    objectName: "shell.account.mode.dark"
                    text: l10n.accountAppearanceDark
                    selected: menu.vm.themeMode === "dark"
                    onClicked: menu.vm.setDark(true)
                }
                ModeButton {
                    objectName: "shell.account.mode.light"
                    text: l10n.accountAppearanceLight
                    selected: menu.vm.themeMode === "light"
                    onClicked: menu.vm.setDark(false)
                }
            }
        }
        Divider { Layout.fillWidth: true; Layout.bottomMargin: 4 }
        Entry {
            objectName: "shell.account.manage"
            text: l10n.accountManage
            onClicked: menu.vm.manageAccount()
        }
        Entry {
            objectName: "shell.account.logout"
            color: theme.danger
            text: l10n.accountLogout
            onClicked: menu.vm.logout()
        }
    }
}
