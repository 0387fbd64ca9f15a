import QtQuick 2.15
import "../common"

Item {
    id: page

    required property QtObject vm

    objectName: "uploads.page"

    Column {
        id: head
        width: parent.width
        bottomPadding: notes.height > 0 ? 8 : 0

        PageHeader { width: parent.width; title: l10n.navUploading }

        Column {
            id: notes
            anchors { left: parent.left; right: parent.right; margins: 24 }
            spacing: 8

            NoticeBox {
                objectName: "uploads.commandError"
                width: parent.width
                visible: text !== ""
                tone: theme.danger
                iconName: "error_outline"
                text: page.vm.commandError
            }
            NoticeBox {
                readonly property var notice: page.vm.spoolNotice
                readonly property string tooltip: notice.tooltip

                objectName: "uploads.spool.notice"
                width: parent.width
                visible: text !== ""
                tone: theme[notice.tone || "success"]
                iconName: notice.tone === "success" ? "check_circle_outline" : "error_outline"
                text: notice.text
            }
        }
    }

    EmptyState {
        objectName: "uploads.empty"
        anchors.fill: list
        visible: !list.visible
        framed: false
        iconName: "cloud_upload"
        text: l10n.uploadsEmpty
    }

    TsListView {
        id: list
        objectName: "uploads.list"
        anchors { left: parent.left; right: parent.right; top: head.bottom; bottom: parent.bottom }
        visible: page.vm.rows.count > 0
        model: page.vm.rows
        spacing: 8
        bottomMargin: 24

        delegate: Item {
            id: slot

            required property var row

            width: list.width
            height: content.height

            Loader {
                id: content
                anchors { left: parent.left; right: parent.right; margins: 24 }
                sourceComponent: ({header: header, entry: file, more: more, note: note})[slot.row.shape]
            }

            Component {
                id: header
                UploadSection { objectName: row.key; vm: page.vm; row: slot.row }
            }

            Component {
                id: file
                UploadEntry {
                    objectName: slot.row.key
                    entry: slot.row.entry
                    onPressed: page.vm.press(objectName, action)
                }
            }

            Component {
                id: more
                Row {
                    UploadAction {
                        objectName: "uploads.waiting.more"
                        kind: "text"
                        iconName: slot.row.expanded ? "expand_less" : "expand_more"
                        text: slot.row.expanded ? l10n.uploadsShowLess : l10n.uploadsShowMore(slot.row.count)
                        onClicked: page.vm.toggleWaiting()
                    }
                }
            }

            Component {
                id: note
                Item {
                    implicitHeight: Math.max(all.height, warning.visible ? warning.height : 0)

                    TsCheckRow {
                        id: all
                        objectName: "uploads.selectAll"
                        anchors { left: parent.left; verticalCenter: parent.verticalCenter }
                        horizontalPadding: 12
                        value: page.vm.batch.allSelected
                        partial: page.vm.batch.someSelected
                        tooltip: value ? l10n.uploadsClearSelectionTooltip : l10n.uploadsSelectAllTooltip
                        onEdited: page.vm.toggleAll()
                    }
                    NoticeBox {
                        id: warning
                        objectName: "uploads.failed.note"
                        anchors { left: all.right; right: parent.right }
                        visible: slot.row.warns
                        text: l10n.uploadsFailedNote
                    }
                }
            }
        }
    }
}
