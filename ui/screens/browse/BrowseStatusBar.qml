import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

RowLayout {
    id: bar

    required property QtObject vm

    component Note: TsText {
        Layout.fillWidth: true
        Layout.maximumWidth: Math.ceil(implicitWidth)
        Layout.preferredHeight: 28
        visible: text !== ""
        textStyle: theme.bodySmall
        color: theme.textMuted
    }

    spacing: 16

    ProgressRing {
        objectName: "browse.table.busy"
        Layout.leftMargin: 4
        Layout.rightMargin: -8
        visible: bar.vm.view.busy
        size: 14
    }
    Note { objectName: "browse.table.status"; Layout.leftMargin: 4; text: bar.vm.view.status }
    Note { id: transfers; objectName: "browse.table.transfers"; text: bar.vm.view.transfers }
    TsButton {
        objectName: "browse.table.transfers.cancel"
        Layout.leftMargin: -12
        visible: transfers.visible
        kind: "text"
        compact: true
        accent: theme.danger
        text: l10n.browseStatusCancelTransfers
        onClicked: bar.vm.run("cancelTransfers")
    }
    Item { Layout.fillWidth: true }
    Note {
        objectName: "browse.table.selected"
        text: bar.vm.view.selected
        font.weight: Font.DemiBold
        color: theme.textPrimary
    }
    Note { objectName: "browse.table.locked"; text: bar.vm.view.locked }
}
