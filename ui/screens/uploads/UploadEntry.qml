import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Shows an UploadEntryView. While small files go up, a screenful of these is made five times a
// second, so what a row doesn't show is not made.
TsCard {
    id: card

    required property var entry

    signal pressed(string action)

    component Optional: Loader { visible: active }

    component EntryButton: UploadAction {
        required property var button
        required property Item owner

        objectName: owner.objectName + "." + button.action
        text: button.label
        tooltip: owner.entry.buttonsTooltip
        enabled: button.enabled
        danger: button.danger
        onClicked: owner.pressed(button.action)
    }

    implicitHeight: content.implicitHeight + 20
    radius: 9
    border.color: entry.selected ? theme.brand : theme.border

    RowLayout {
        id: content
        anchors { left: parent.left; right: parent.right; margins: 12; verticalCenter: parent.verticalCenter }
        spacing: 12

        Optional {
            active: card.entry.selectable
            sourceComponent: TsCheckRow {
                objectName: card.objectName + ".check"
                value: card.entry.selected
                Accessible.name: card.entry.title.text
                onEdited: card.pressed("check")
            }
        }

        Optional {
            active: card.entry.avatar !== undefined
            sourceComponent: ProviderAvatar { avatar: card.entry.avatar; size: 38 }
        }

        Optional {
            active: card.entry.avatar === undefined
            sourceComponent: Rectangle {
                objectName: card.objectName + ".icon"
                implicitWidth: 38
                implicitHeight: 38
                radius: 9
                color: theme.surfaceHover

                Icon { anchors.centerIn: parent; name: card.entry.icon; color: theme[card.entry.iconTone] }
            }
        }

        Column {
            id: texts
            Layout.fillWidth: true
            spacing: 2

            Row {
                width: parent.width
                spacing: 8

                UploadText {
                    anchors.verticalCenter: parent.verticalCenter
                    width: Math.min(Math.ceil(implicitWidth), texts.width - (saved.visible ? saved.width + 8 : 0))
                    line: card.entry.title
                    textStyle: theme.titleSmall
                }
                Optional {
                    id: saved
                    anchors.verticalCenter: parent.verticalCenter
                    active: card.entry.savedTooltip !== ""
                    sourceComponent: TsBadge {
                        readonly property string tooltip: card.entry.savedTooltip

                        objectName: card.objectName + ".savedBadge"
                        height: 20
                        text: l10n.uploadsSavedBadge
                        iconName: "check"
                        iconColor: theme.success
                        label.color: theme.success
                    }
                }
            }

            Row {
                width: parent.width
                spacing: 8

                TsText {
                    id: drive
                    width: Math.min(Math.ceil(implicitWidth), texts.width / 2)
                    visible: text !== ""
                    text: card.entry.driveLabel
                    textStyle: theme.bodySmall
                    color: theme.textSecondary
                }
                UploadText {
                    width: texts.width - (drive.visible ? drive.width + 8 : 0)
                    line: card.entry.subtitle
                }
            }

            // Sentences are never cut, unless a server goes on and on.
            UploadText { width: parent.width; line: card.entry.reason; lines: 12 }
            UploadText { width: parent.width; line: card.entry.remark; lines: 0 }

            Optional {
                width: parent.width
                height: 8
                active: card.entry.progress >= 0
                sourceComponent: Item {
                    TsProgressBar {
                        anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
                        fraction: Math.max(0, card.entry.progress)
                    }
                }
            }
        }

        UploadText {
            Layout.minimumWidth: 36
            horizontalAlignment: Text.AlignRight
            line: card.entry.status
            textStyle: theme.labelMedium
        }

        Optional {
            active: card.entry.first.label !== "" || card.entry.last.label !== ""
            sourceComponent: Row {
                spacing: 6

                EntryButton { owner: card; button: card.entry.first }
                EntryButton { owner: card; button: card.entry.second }
                EntryButton { owner: card; button: card.entry.last }
                Optional {
                    active: card.entry.dismissible
                    sourceComponent: IconButton {
                        objectName: card.objectName + ".dismiss"
                        size: 28
                        iconSize: 16
                        iconName: "close"
                        tooltip: l10n.uploadsDismissTransfer
                        onClicked: card.pressed("dismiss")
                    }
                }
            }
        }
    }
}
