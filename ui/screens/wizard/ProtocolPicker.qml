import QtQuick 2.15
import QtQuick.Layouts 1.15
import QtQuick.Window 2.15
import "../common"

// The drop-down of storage types. `choices` and `chosen` are ProtocolChoices.
Pressable {
    id: picker

    required property var choices
    required property var chosen

    signal edited(string type)

    objectName: "driveAdd.protocol"
    text: chosen.type ? chosen.label : l10n.driveAddStoragePick
    leftPadding: 12
    rightPadding: 12
    Accessible.role: Accessible.ComboBox
    onClicked: menu.toggle(false)
    onEnabledChanged: if (!enabled) menu.close()

    background: Rectangle {
        implicitHeight: 36
        radius: 9
        color: picker.enabled && picker.hovered ? theme.surfaceHover : theme.surface
        border.width: picker.visualFocus || menu.visible ? 2 : 1
        border.color: picker.visualFocus || menu.visible ? theme.focusRing : theme.border
    }

    contentItem: RowLayout {
        spacing: 8

        ProtocolIcon { visible: picker.chosen.type !== ""; choice: picker.chosen }

        TsText {
            Layout.fillWidth: true
            text: picker.text
            color: enabled && picker.chosen.type ? theme.textPrimary : theme.textMuted
            Accessible.ignored: true
        }

        Icon { name: "expand_more"; size: 16; color: enabled ? theme.textSecondary : theme.textMuted }
    }

    TsMenu {
        id: menu

        objectName: "driveAdd.protocol.menu"
        width: Math.max(picker.width, 260)
        // Below the box also in the smallest window.
        maximumHeight: Math.max(200, picker.Window.height - 340)
        onOpened: currentIndex = picker.choices.findIndex(choice => choice.type !== ""
                                                                    && choice.type === picker.chosen.type)

        Repeater {
            model: picker.choices

            TsMenuItem {
                id: item

                required property var modelData

                objectName: enabled ? picker.objectName + "." + modelData.type : ""
                text: modelData.label
                enabled: modelData.type !== ""
                onTriggered: picker.edited(modelData.type)

                contentItem: RowLayout {
                    spacing: 10

                    ProtocolIcon { visible: item.modelData.type !== ""; choice: item.modelData }

                    TsText {
                        Layout.fillWidth: true
                        text: item.text
                        textStyle: item.modelData.type ? theme.bodyMedium : theme.labelSmall
                        Accessible.ignored: true
                    }

                    Icon {
                        visible: item.enabled && item.modelData.type === picker.chosen.type
                        name: "check"
                        size: 16
                        color: theme.brand
                    }
                }
            }
        }
    }
}
