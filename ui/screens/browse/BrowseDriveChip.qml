import QtQuick 2.15
import QtQuick.Layouts 1.15
import QtQuick.Templates 2.15 as T
import "../common"

// Shows the open drive, and lets the user pick another.
Pressable {
    id: chip

    required property QtObject vm
    readonly property bool hasDrive: vm.drive.guid !== ""

    objectName: "browse.chip"
    text: hasDrive ? vm.drive.name : l10n.browseSelectDrive
    horizontalPadding: 6
    onClicked: menu.visible ? menu.close() : menu.open()

    background: Rectangle {
        implicitHeight: 36
        radius: 9
        color: chip.hovered || menu.visible ? theme.surfaceHover : theme.surface
        border.width: chip.visualFocus ? 1.5 : 1
        border.color: chip.visualFocus ? theme.focusRing : theme.border
    }
    contentItem: RowLayout {
        spacing: 8

        ProviderAvatar { visible: chip.hasDrive; avatar: chip.vm.drive.avatar; size: 24 }
        TsText {
            Layout.fillWidth: true
            Layout.leftMargin: chip.hasDrive ? 0 : 6
            text: chip.text
            font.weight: Font.DemiBold
            color: chip.hasDrive ? theme.textPrimary : theme.textMuted
            Accessible.ignored: true
        }
        StatusDot { visible: chip.hasDrive; card: chip.vm.drive }
        Icon { name: "arrow_drop_down"; color: theme.textMuted }
    }

    T.Popup {
        id: menu

        function pick(guid) {
            const vm = chip.vm  // Closing takes the item away that calls this.
            close()
            vm.pick(guid)
        }

        x: chip.mirrored ? chip.width - width : 0
        y: chip.height + 4
        implicitWidth: 320 + 2 * padding
        implicitHeight: contentItem.implicitHeight + 2 * padding
        padding: 6
        margins: 8
        modal: true
        dim: false
        focus: true
        onOpened: search.forceActiveFocus()
        onClosed: chip.vm.chipQuery = ""

        background: Rectangle {
            radius: 9
            color: theme.surfaceRaised
            border.color: theme.borderStrong

            Shadow {}
        }
        contentItem: ColumnLayout {
            spacing: 6
            LayoutMirroring.enabled: chip.mirrored
            LayoutMirroring.childrenInherit: true

            TsTextField {
                id: search
                objectName: "browse.chip.search"
                Layout.fillWidth: true
                iconName: "search"
                hint: l10n.browseSearchDrivesHint
                value: chip.vm.chipQuery
                onEdited: chip.vm.chipQuery = text
                onAccepted: if (list.count === 1) menu.pick(chip.vm.chipCards[0].guid)
            }
            TsText {
                objectName: "browse.chip.empty"
                Layout.fillWidth: true
                Layout.margins: 10
                visible: list.count === 0
                text: chip.vm.hasDrives ? l10n.browseSearchNoResult : l10n.browseNoDrives
                color: theme.textMuted
                lines: 0
            }
            TsListView {
                id: list
                objectName: "browse.chip.list"
                Layout.fillWidth: true
                Layout.fillHeight: true
                implicitHeight: Math.min(396, count * 36)
                visible: count > 0
                model: menu.visible ? chip.vm.chipCards : []

                delegate: Pressable {
                    id: item

                    required property var modelData

                    objectName: "browse.chip.item." + modelData.guid
                    width: list.width
                    height: 36
                    horizontalPadding: 10
                    text: modelData.name + (modelData.avatar.isTeam ? "\n" + l10n.driveBadgeTeam : "")
                    onClicked: menu.pick(modelData.guid)

                    background: Rectangle {
                        radius: 6
                        color: theme.overlay(theme.textPrimary, item.hovered, item.visualFocus, item.down)
                    }
                    contentItem: RowLayout {
                        spacing: 10

                        ProviderAvatar { avatar: item.modelData.avatar; size: 22 }
                        TsText {
                            Layout.fillWidth: true
                            text: item.modelData.name
                            color: item.modelData.guid === chip.vm.drive.guid ? theme.brand
                                                                              : theme.textPrimary
                            Accessible.ignored: true
                        }
                        StatusDot { card: item.modelData }
                    }
                }
            }
        }
    }
}
