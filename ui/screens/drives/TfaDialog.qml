import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    id: dialog

    objectName: "drives.tfa.dialog"
    title: l10n.driveTfaTitle
    spacing: 12

    TsText { Layout.fillWidth: true; text: l10n.driveTfaBody(dialog.vm.driveName); lines: 0 }
    TsTextField {
        objectName: "drives.tfa.field"
        Layout.fillWidth: true
        focus: true
        leftToRight: true
        label: l10n.driveTfaLabel
        onEdited: dialog.vm.edit(text)
        onAccepted: dialog.vm.submit()
    }

    buttons: [
        TsButton {
            objectName: "drives.tfa.cancel"
            kind: "text"
            text: l10n.commonCancel
            onClicked: dialog.vm.close()
        },
        TsButton {
            objectName: "drives.tfa.ok"
            kind: "filled"
            text: l10n.driveTfaOk
            enabled: dialog.vm.complete
            onClicked: dialog.vm.submit()
        }
    ]
}
