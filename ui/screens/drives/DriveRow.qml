import QtQuick 2.15
import "../common"

// One drive; `row` is a DriveRowView. What most rows don't have is made only when it is needed.
TsCard {
    id: card

    required property var row
    required property QtObject vm
    readonly property string key: row.key
    readonly property var buttons: row.buttons
    readonly property bool measured: row.quota.text !== ""
    // The gauge moves below the name when it would leave that no room.
    readonly property bool cramped: width - trailing.width < 310

    objectName: key
    height: help.active ? help.y + help.height + 12 : line.height
    Accessible.role: Accessible.ListItem
    Accessible.name: row.name

    Item { id: line; width: parent.width; height: Math.max(62, texts.height + 22) }
    ProviderAvatar {
        id: avatar
        anchors { left: parent.left; leftMargin: 12; verticalCenter: line.verticalCenter }
        avatar: card.row.avatar
        actionNeeded: card.row.actionNeeded
        showTooltips: true
    }

    Column {
        id: texts
        anchors { left: avatar.right; leftMargin: 12; right: trailing.left }
        anchors.rightMargin: beside.active ? beside.width + 12 : 4
        anchors.verticalCenter: line.verticalCenter

        Row {
            anchors.left: parent.left
            spacing: 8

            TsText {
                width: Math.min(Math.ceil(implicitWidth),
                                texts.width - (password.active ? password.width + 8 : 0))
                text: card.row.name
                textStyle: theme.titleSmall
            }
            Loader {
                id: password
                active: card.row.needsPassword
                visible: active

                sourceComponent: TsBadge {
                    objectName: card.key + ".needsPassword"
                    implicitHeight: 19
                    iconName: "vpn_key"
                    iconColor: theme.warning
                    text: l10n.needsPasswordBadge
                    label.color: theme.textSecondary
                    label.font.letterSpacing: 0
                }
            }
        }
        TsText {
            width: parent.width
            visible: !card.row.failed
            text: card.row.subtitle
            textStyle: theme.bodySmall
            color: theme.textMuted
            lines: 2
        }
        Loader {
            anchors.left: parent.left
            active: card.measured && card.cramped
            visible: active
            sourceComponent: gauge
        }
    }
    // It runs on below the buttons, which in some languages leave the texts little room.
    Loader {
        id: help
        anchors { left: texts.left; right: trailing.right }
        y: Math.max(texts.y + texts.height, trailing.y + trailing.height + 4)
        active: card.row.failed || card.row.slowHint !== ""
        visible: active
        sourceComponent: DriveRowHelp { row: card.row; vm: card.vm }
    }

    Loader {
        id: beside
        anchors { right: trailing.left; verticalCenter: line.verticalCenter }
        active: card.measured && !card.cramped
        sourceComponent: gauge
    }
    Component {
        id: gauge
        QuotaGauge { objectName: card.key + ".quota"; quota: card.row.quota }
    }

    Row {
        id: trailing
        anchors { right: parent.right; rightMargin: 12; verticalCenter: line.verticalCenter }
        spacing: 4

        StatusChip {
            objectName: card.key + ".status"
            anchors.verticalCenter: parent.verticalCenter
            text: card.row.status
            color: theme[card.row.statusTone]
            pulsing: card.row.pulsing
        }
        // By number, so that a change of the row doesn't replace a button that is being pressed.
        Repeater {
            model: card.buttons.length

            TsButton {
                required property int index
                readonly property var button: card.buttons[index] || {}

                objectName: button.key || ""
                compact: true
                kind: button.kind || ""
                text: button.label || ""
                onClicked: card.vm.press(card.row.driveId, button.action)
            }
        }
        TsMenuAnchor {
            id: menu
            anchors.verticalCenter: parent.verticalCenter
            entries: card.row.menu
            onChosen: card.vm.choose(card.row.driveId, entry.value)

            IconButton {
                objectName: card.key + ".action.more"
                size: 24
                iconSize: 16
                iconName: "more_vert"
                enabled: !card.row.busy
                Accessible.name: l10n.commonMenu
                onClicked: menu.toggle()
            }
        }
    }
}
