import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    id: dialog

    objectName: "browse.move.dialog"
    title: l10n.browseMoveTitle
    contentWidth: 420

    TsText {
        Layout.fillWidth: true
        Layout.bottomMargin: 8
        text: l10n.browseMoveItemCount(dialog.vm.count)
        textStyle: theme.bodySmall
        color: theme.textMuted
    }
    ColumnLayout {
        Layout.preferredHeight: 320
        spacing: 4

        Flickable {
            Layout.fillWidth: true
            implicitHeight: 28
            contentWidth: Math.max(width, crumbs.width)
            contentX: LayoutMirroring.enabled ? 0 : contentWidth - width  // The last one in sight.
            boundsBehavior: Flickable.StopAtBounds
            clip: true

            Row {
                id: crumbs
                anchors.left: parent.left

                TsButton {
                    objectName: "browse.move.crumb.root"
                    kind: "text"
                    compact: true
                    enabled: dialog.vm.segments.length > 0
                    text: l10n.browseDriveRoot
                    onClicked: dialog.vm.jumpTo(0)
                }
                Repeater {
                    model: dialog.vm.segments

                    Row {
                        id: step

                        required property string modelData
                        required property int index

                        Icon { height: 28; name: "chevron_right"; size: 16; color: theme.textMuted }
                        TsButton {
                            objectName: "browse.move.crumb." + step.index
                            kind: "text"
                            compact: true
                            enabled: step.index < dialog.vm.segments.length - 1
                            text: step.modelData
                            onClicked: dialog.vm.jumpTo(step.index + 1)
                        }
                    }
                }
            }
        }
        Divider { Layout.fillWidth: true }
        Item {
            Layout.fillWidth: true
            Layout.fillHeight: true

            TsListView {
                id: list
                anchors.fill: parent
                visible: dialog.vm.error === ""
                model: dialog.vm.folders

                delegate: Pressable {
                    id: folder

                    required property var row

                    objectName: "browse.move.folder." + row.key
                    width: list.width
                    height: 38
                    horizontalPadding: 8
                    enabled: !row.isSource
                    text: row.name
                    onClicked: dialog.vm.enter(row.key)

                    background: Rectangle {
                        radius: 6
                        color: theme.overlay(theme.textPrimary, folder.enabled && folder.hovered,
                                             folder.visualFocus, folder.down)
                    }
                    contentItem: RowLayout {
                        spacing: 8

                        Icon { name: "folder"; size: 16; color: enabled ? theme.warning : theme.textMuted }
                        TsText {
                            Layout.fillWidth: true
                            text: folder.text
                            color: enabled ? theme.textPrimary : theme.textMuted
                            Accessible.ignored: true
                        }
                        Icon { visible: enabled; name: "chevron_right"; size: 16; color: theme.textMuted }
                    }
                }
            }
            ProgressRing { anchors.centerIn: parent; visible: dialog.vm.loading && list.count === 0; size: 24 }
            EmptyState {
                objectName: "browse.move.empty"
                anchors.fill: parent
                visible: list.visible && !dialog.vm.loading && list.count === 0
                text: l10n.browseMoveEmptyFolders
            }
            EmptyState {
                objectName: "browse.move.error"
                anchors.fill: parent
                visible: !list.visible
                text: dialog.vm.error

                TsButton {
                    objectName: "browse.move.retry"
                    Layout.alignment: Qt.AlignHCenter
                    kind: "text"
                    text: l10n.browseRetry
                    onClicked: dialog.vm.retry()
                }
            }
        }
        Divider { Layout.fillWidth: true }
        RowLayout {
            Layout.topMargin: 4
            Layout.leftMargin: 8
            spacing: 8

            Icon { name: "place"; size: 16; color: theme.textMuted }
            TsText {
                objectName: "browse.move.location"
                Layout.fillWidth: true
                text: dialog.vm.location
                color: dialog.vm.atSource ? theme.textMuted : theme.textPrimary
            }
        }
    }

    buttons: [
        TsButton {
            objectName: "browse.move.cancel"
            kind: "text"
            text: l10n.commonCancel
            onClicked: dialog.vm.close()
        },
        TsButton {
            objectName: "browse.move.ok"
            kind: "filled"
            enabled: dialog.vm.canConfirm
            text: l10n.browseMoveConfirm
            onClicked: dialog.vm.confirm()
        }
    ]
}
