import QtQuick 2.15
import "../common"

// Below a row's name: its failure or slow unmount, and what the user can do about it.
Column {
    id: help

    required property var row
    required property QtObject vm

    TsText {
        objectName: help.row.key + ".error"
        width: parent.width
        visible: help.row.failed
        text: help.row.subtitle
        textStyle: theme.bodySmall
        color: theme.danger
        lines: 12  // Never cut, unless a server goes on and on.
        tooltip: help.row.failureTooltip || (truncated ? text : "")
    }
    TsButton {
        objectName: help.row.key + ".fskitSettings"
        anchors { left: parent.left; leftMargin: -leftPadding }
        visible: help.row.offersSettings
        kind: "text"
        compact: true
        text: l10n.fsExtGateOpenSettings
        onClicked: help.vm.openExtensionSettings()
    }
    TsButton {
        objectName: help.row.key + ".mountOtherName"
        anchors { left: parent.left; leftMargin: -leftPadding }
        visible: help.row.offersOtherName
        kind: "text"
        compact: true
        text: l10n.mountUnderOtherName
        onClicked: help.vm.mountUnderOtherName(help.row.driveId)
    }
    TsText {
        visible: help.row.failed && help.row.needsPassword
        width: parent.width
        text: l10n.needsPasswordGuide
        textStyle: theme.bodySmall
        lines: 2
    }
    Item {
        objectName: help.row.key + ".slowUnmount"
        visible: help.row.slowHint !== ""
        width: parent.width
        height: 4 + Math.max(hint.height, restart.height)

        Icon {
            id: mark
            anchors { left: parent.left; verticalCenter: hint.verticalCenter }
            name: "warning_amber"
            size: 16
            color: hint.color
        }
        TsText {
            id: hint
            anchors { left: mark.right; leftMargin: 4 }
            y: Math.round((parent.height + 4 - height) / 2)
            width: Math.min(Math.ceil(whole.advanceWidth) + 1, help.width - restart.width - 28)
            text: help.row.slowHint
            textStyle: theme.bodySmall
            color: theme[help.row.slowHintTone || "warning"]
            lines: 2

            TextMetrics { id: whole; font: hint.font; text: hint.text }
        }
        TsButton {
            id: restart
            objectName: help.row.key + ".slowUnmount.restart"
            anchors { left: hint.right; leftMargin: 8; verticalCenter: hint.verticalCenter }
            kind: "text"
            compact: true
            text: l10n.settingsRestartServicesButton
            onClicked: help.vm.restartServices(help.row.driveId)
        }
    }
}
