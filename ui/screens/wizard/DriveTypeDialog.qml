import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Asks a team's maintainer whom a new drive is for. Closes with "team" or "personal".
TsDialog {
    id: dialog

    objectName: "driveAdd.type.dialog"
    title: l10n.driveTypeTitle
    contentWidth: 340
    spacing: 8

    TsText {
        Layout.fillWidth: true
        Layout.bottomMargin: 8
        text: l10n.driveTypeBody
        color: theme.textSecondary
        lines: 0
    }

    Repeater {
        model: [{ type: "team", icon: "group", label: l10n.driveTypeTeam },
                { type: "personal", icon: "person", label: l10n.driveTypePersonal }]

        TsButton {
            required property var modelData

            objectName: "driveAdd.type." + modelData.type
            Layout.fillWidth: true
            Layout.preferredHeight: 44
            iconName: modelData.icon
            text: modelData.label
            onClicked: dialog.vm.close(modelData.type)
        }
    }

    buttons: TsButton {
        objectName: "driveAdd.type.cancel"
        kind: "text"
        text: l10n.commonCancel
        onClicked: dialog.vm.dismiss()
    }
}
