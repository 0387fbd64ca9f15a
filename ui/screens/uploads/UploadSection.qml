import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The head of a section, with what can be done to all of it.
Column {
    id: section

    required property QtObject vm
    required property var row

    topPadding: 8
    spacing: 2

    RowLayout {
        width: parent.width
        height: 28
        spacing: 8

        TsText {
            Layout.maximumWidth: Math.ceil(implicitWidth)
            Layout.fillWidth: true
            text: section.row.title
            textStyle: theme.labelLarge
            color: theme.textSecondary
            Accessible.role: Accessible.Heading
        }
        TsBadge { text: section.row.count; radius: height / 2 }
        Item { Layout.fillWidth: true }

        Row {
            visible: section.row.key === "uploads.section.failed"
            spacing: 6

            TsText {
                objectName: "uploads.batch.progress"
                visible: text !== ""
                text: section.vm.batch.progress
                textStyle: theme.bodySmall
            }
            UploadAction {
                objectName: "uploads.batch.retry"
                text: section.vm.batch.retry
                onClicked: section.vm.retryMany()
            }
            UploadAction {
                objectName: "uploads.batch.save"
                text: section.vm.batch.save
                onClicked: section.vm.saveMany()
            }
            UploadAction {
                objectName: "uploads.batch.cancel"
                text: section.vm.batch.cancel
                danger: true
                onClicked: section.vm.cancelMany()
            }
        }
        UploadAction {
            objectName: "uploads.downloaded.clear"
            visible: section.row.key === "uploads.section.downloaded"
            kind: "text"
            text: l10n.uploadsDownloadedClearAll
            onClicked: section.vm.clearDownloads()
        }
    }

    TsText {
        width: parent.width
        visible: section.row.key === "uploads.section.spool"
        text: l10n.spoolSectionNote
        textStyle: theme.bodySmall
        lines: 0
    }
}
