import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    id: dialog

    objectName: "about.updateDialog"
    spacing: 10
    Accessible.name: l10n.updateOfferTitle

    UpdateTitle {
        textStyle: theme.headlineSmall
        beta: dialog.vm.beta
        betaKey: "about.updateDialog.beta"
    }
    TsText {
        Layout.fillWidth: true
        text: dialog.vm.forced
              ? l10n.updateOfferForcedBody(dialog.vm.product, dialog.vm.latest, dialog.vm.current)
              : l10n.updateOfferBody(dialog.vm.product, dialog.vm.latest, dialog.vm.current)
        lines: 0
    }
    TsButton {
        objectName: "about.updateDialog.notes"
        Layout.leftMargin: -horizontalPadding
        visible: dialog.vm.hasNotes
        kind: "text"
        text: l10n.updateOfferReleaseNotes
        onClicked: dialog.vm.openNotes()
    }

    buttons: [
        TsButton {
            objectName: "about.updateDialog.later"
            visible: !dialog.vm.forced
            kind: "text"
            text: l10n.commonLater
            onClicked: dialog.vm.close()
        },
        TsButton {
            objectName: "about.updateDialog.update"
            kind: "filled"
            text: dialog.vm.forced ? l10n.aboutDownload : l10n.updateOfferUpdate
            onClicked: dialog.vm.download()
        }
    ]
}
