import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    id: dialog

    objectName: "browse.failures.dialog"
    title: l10n.browseFailuresTitle(list.count)
    contentWidth: 420

    TsListView {
        id: list
        Layout.fillWidth: true
        implicitHeight: Math.max(1, Math.min(contentHeight, 320))
        model: dialog.vm.rows

        delegate: Column {
            required property var modelData

            objectName: "browse.failures.row." + modelData.path
            width: list.width
            topPadding: 4
            bottomPadding: 4

            TsText { width: parent.width; text: parent.modelData.name; color: theme.textPrimary }
            TsText { width: parent.width; text: parent.modelData.reason; textStyle: theme.bodySmall; lines: 3 }
        }
    }

    buttons: TsButton {
        objectName: "browse.failures.close"
        kind: "text"
        text: l10n.commonClose
        onClicked: dialog.vm.close()
    }
}
