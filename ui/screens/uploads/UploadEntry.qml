import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Shows an UploadEntryView.
TsCard {
    id: card

    required property var entry

    signal pressed(string action)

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

        TsCheckRow {
            objectName: card.objectName + ".check"
            visible: card.entry.selectable
            value: card.entry.selected
            Accessible.name: card.entry.title.text
            onEdited: card.pressed("check")
        }

        Loader {
            active: card.entry.avatar !== undefined
            visible: active
            sourceComponent: ProviderAvatar { avatar: card.entry.avatar; size: 38 }
        }

        Rectangle {
            objectName: card.objectName + ".icon"
            visible: card.entry.avatar === undefined
            implicitWidth: 38
            implicitHeight: 38
            radius: 9
            color: theme.surfaceHover

            Icon { anchors.centerIn: parent; name: card.entry.icon; color: theme[card.entry.iconTone] }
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
                TsBadge {
                    id: saved

                    readonly property string tooltip: card.entry.savedTooltip

                    objectName: card.objectName + ".savedBadge"
                    anchors.verticalCenter: parent.verticalCenter
                    height: 20
                    visible: tooltip !== ""
                    text: l10n.uploadsSavedBadge
                    iconName: "check"
                    iconColor: theme.success
                    label.color: theme.success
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

            UploadText { width: parent.width; line: card.entry.remark }

            Item {
                width: parent.width
                height: 8
                visible: card.entry.progress >= 0

                TsProgressBar {
                    anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
                    fraction: Math.max(0, card.entry.progress)
                }
            }
        }

        UploadText {
            Layout.minimumWidth: 36
            horizontalAlignment: Text.AlignRight
            line: card.entry.status
            textStyle: theme.labelMedium
        }

        Row {
            visible: card.entry.first.label !== "" || card.entry.last.label !== ""
            spacing: 6

            EntryButton { owner: card; button: card.entry.first }
            EntryButton { owner: card; button: card.entry.second }
            EntryButton { owner: card; button: card.entry.last }
            IconButton {
                objectName: card.objectName + ".dismiss"
                visible: card.entry.dismissible
                size: 28
                iconSize: 16
                iconName: "close"
                tooltip: l10n.uploadsDismissTransfer
                onClicked: card.pressed("dismiss")
            }
        }
    }
}
