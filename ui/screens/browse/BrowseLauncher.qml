import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The drives that can be browsed, the recent ones first.
Item {
    id: launcher

    required property QtObject vm
    readonly property int count: vm.allCards.length

    component Cards: Flow {
        id: flow

        required property QtObject vm
        property alias cards: repeater.model
        property string keyPrefix
        property bool showStatus: false

        Layout.fillWidth: true
        Layout.topMargin: 4
        spacing: 12

        Repeater {
            id: repeater

            Pressable {
                id: card

                required property var modelData

                objectName: flow.keyPrefix + modelData.guid
                width: 202
                padding: 12
                text: modelData.name
                Accessible.description: modelData.subtitle
                onClicked: flow.vm.pick(modelData.guid)

                background: TsCard {
                    color: card.hovered || card.down ? theme.surfaceHover : theme.surface
                    border.width: card.visualFocus ? 1.5 : 1
                    border.color: card.visualFocus ? theme.focusRing
                                : card.hovered ? theme.borderStrong : theme.border
                }
                contentItem: RowLayout {
                    spacing: 12

                    ProviderAvatar { avatar: card.modelData.avatar }
                    ColumnLayout {
                        spacing: 0

                        TsText {
                            Layout.fillWidth: true
                            text: card.text
                            textStyle: theme.titleSmall
                            Accessible.ignored: true
                        }
                        RowLayout {
                            spacing: 6

                            StatusDot { visible: flow.showStatus; card: card.modelData }
                            TsText {
                                Layout.fillWidth: true
                                text: card.modelData.subtitle
                                textStyle: theme.bodySmall
                                color: theme.textMuted
                                Accessible.ignored: true
                            }
                        }
                    }
                }
            }
        }
    }

    EmptyState {
        objectName: launcher.vm.hasDrives ? "browse.launcher.noResult" : "browse.launcher.empty"
        anchors.fill: parent
        visible: launcher.count === 0
        iconName: launcher.vm.hasDrives ? "search_off" : "cloud_off"
        text: launcher.vm.hasDrives ? l10n.browseSearchNoResult : l10n.browseNoDrives
    }
    TsScrollView {
        objectName: "browse.launcher"
        anchors.fill: parent
        visible: launcher.count > 0
        padding: 4
        horizontalPadding: 24

        SectionHeader {
            Layout.fillWidth: true
            visible: recent.visible
            text: l10n.browseRecentSection
            color: theme.textSecondary
        }
        Cards {
            id: recent
            objectName: "browse.launcher.recent"
            Layout.bottomMargin: 20
            visible: launcher.vm.recentCards.length > 0
            vm: launcher.vm
            cards: launcher.vm.recentCards
            keyPrefix: "browse.launcher.recent."
        }
        RowLayout {
            spacing: 8

            SectionHeader { text: l10n.browseAllDrivesSection; color: theme.textSecondary }
            SectionHeader { Layout.fillWidth: true; text: launcher.count }
        }
        Cards {
            objectName: "browse.launcher.all"
            Layout.bottomMargin: 20
            vm: launcher.vm
            cards: launcher.vm.allCards
            keyPrefix: "browse.launcher.card."
            showStatus: true
        }
    }
}
