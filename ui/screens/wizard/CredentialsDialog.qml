import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Asks for a drive's account and password. Its `vm` is a DriveCredentialsModel.
TsDialog {
    id: dialog

    objectName: "drives.credentials.dialog"
    title: l10n.driveCredentialsTitle(vm.driveName)
    contentWidth: 560
    Keys.onReturnPressed: vm.close(true)
    Keys.onEnterPressed: vm.close(true)

    TsText {
        Layout.fillWidth: true
        Layout.bottomMargin: 16
        text: dialog.vm.savedRejected ? l10n.driveCredentialsRejectedBody : l10n.driveCredentialsBody
        lines: 0
    }

    DynamicForm { form: dialog.vm.form }

    buttons: [
        TsButton {
            objectName: "drives.credentials.cancel"
            kind: "text"
            text: l10n.commonCancel
            onClicked: dialog.vm.dismiss()
        },
        TsButton {
            objectName: "drives.credentials.ok"
            kind: "filled"
            text: l10n.driveCredentialsOk
            onClicked: dialog.vm.close(true)
        }
    ]
}
