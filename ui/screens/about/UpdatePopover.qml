import QtQuick 2.15
import QtQuick.Layouts 1.15
import QtQuick.Templates 2.15 as T
import "../common"

// Lies over the whole shell, and is empty until the pill is pressed.
Item {
    id: host

    required property QtObject vm
    readonly property var offer: vm.popover

    T.Popup {
        x: host.LayoutMirroring.enabled ? 8 : Math.max(0, host.width - 8 - width)
        y: 4
        width: Math.min(320, host.width - 16)
        height: Math.max(0, Math.min(content.implicitHeight, host.height - y - 8))
        visible: host.offer.open
        modal: true
        dim: false
        focus: true
        closePolicy: T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside
        enter: Transition { NumberAnimation { property: "opacity"; from: 0; to: 1; duration: 120 } }
        onClosed: host.vm.later()

        background: TsCard {
            color: theme.surfaceRaised
            border.color: theme.borderStrong

            Shadow {}
        }

        contentItem: TsScrollView {
            id: content

            objectName: "about.updatePopover"
            padding: 14
            interactive: contentHeight > height
            LayoutMirroring.enabled: l10n.rightToLeft
            LayoutMirroring.childrenInherit: true

            UpdateTitle {
                textStyle: theme.titleMedium
                beta: host.offer.beta
                betaKey: "about.updatePopover.beta"
            }
            TsText {
                Layout.fillWidth: true
                Layout.topMargin: 2
                text: l10n.aboutVersion(host.offer.version)
                color: theme.textSecondary
            }
            // Long labels stand one below the other.
            GridLayout {
                readonly property real needed: (skip.visible ? skip.implicitWidth : 0)
                                               + later.implicitWidth + primary.implicitWidth + 8

                Layout.alignment: Qt.AlignRight
                Layout.fillWidth: false
                Layout.topMargin: 12
                columns: needed <= content.width - 2 * content.padding ? 3 : 1
                columnSpacing: 4
                rowSpacing: 4

                TsButton {
                    id: skip
                    objectName: "about.updatePopover.skip"
                    Layout.alignment: Qt.AlignRight
                    visible: host.offer.canSkip
                    kind: "text"
                    compact: true
                    accent: theme.textSecondary
                    text: l10n.updateOfferSkip
                    onClicked: host.vm.skip()
                }
                TsButton {
                    id: later
                    objectName: "about.updatePopover.later"
                    Layout.alignment: Qt.AlignRight
                    compact: true
                    text: l10n.commonLater
                    onClicked: host.vm.later()
                }
                TsButton {
                    id: primary
                    objectName: "about.updatePopover.primary"
                    Layout.alignment: Qt.AlignRight
                    kind: "filled"
                    compact: true
                    text: l10n.aboutDownload
                    onClicked: host.vm.download()
                }
            }
            Pressable {
                id: notes
                objectName: "about.updatePopover.notes"
                Layout.alignment: Qt.AlignHCenter
                Layout.topMargin: 10
                Layout.bottomMargin: -4
                visible: host.offer.hasNotes
                horizontalPadding: 8
                verticalPadding: 4
                text: l10n.updateOfferReleaseNotes
                onClicked: host.vm.openNotes()
                background: Rectangle {
                    radius: 6
                    color: theme.overlay(theme.brand, notes.hovered, notes.visualFocus, notes.down)
                }
                contentItem: RowLayout {
                    spacing: 4

                    TsText {
                        text: notes.text
                        textStyle: theme.labelMedium
                        color: theme.brand
                        Accessible.ignored: true
                    }
                    Icon { name: "open_in_new"; size: 13; color: theme.brand }
                }
            }
        }
    }
}
