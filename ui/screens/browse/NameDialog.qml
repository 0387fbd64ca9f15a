import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    id: dialog

    objectName: "browse.name.dialog"
    title: vm.title
    contentWidth: 420

    TsTextField {
        objectName: "browse.name.field"
        Layout.fillWidth: true
        focus: true
        readOnly: dialog.vm.busy  // Not disabled: it would lose the focus.
        label: l10n.browseNameLabel
        value: dialog.vm.text
        error: dialog.vm.message
        onEdited: dialog.vm.edit(text)
        onAccepted: dialog.vm.submit()
        Component.onCompleted: selectAll()
    }

    buttons: [
        TsButton {
            objectName: "browse.name.cancel"
            kind: "text"
            enabled: !dialog.vm.busy
            text: l10n.commonCancel
            onClicked: dialog.vm.close()
        },
        TsButton {
            objectName: "browse.name.ok"
            kind: "filled"
            enabled: dialog.vm.canConfirm
            busy: dialog.vm.busy
            text: dialog.vm.confirmLabel
            onClicked: dialog.vm.submit()
        }
    ]
}
