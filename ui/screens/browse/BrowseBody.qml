import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The table of the open folder, or a panel that says why there is none. Takes drops from the desktop.
FocusScope {
    id: body

    required property QtObject vm

    component Waiting: ColumnLayout {
        id: waiting

        property alias title: heading.text
        property alias hint: note.text

        signal cancelled()

        spacing: 4

        Item { Layout.fillHeight: true }
        ProgressRing { Layout.alignment: Qt.AlignHCenter; Layout.bottomMargin: 12; size: 24 }
        TsText {
            id: heading
            Layout.fillWidth: true
            textStyle: theme.titleMedium
            horizontalAlignment: Text.AlignHCenter
            lines: 2
        }
        TsText {
            id: note
            Layout.alignment: Qt.AlignHCenter
            Layout.fillWidth: true
            Layout.maximumWidth: 420
            color: theme.textMuted
            horizontalAlignment: Text.AlignHCenter
            lines: 0
        }
        TsButton {
            objectName: waiting.objectName + ".cancel"
            Layout.alignment: Qt.AlignHCenter
            Layout.topMargin: 12
            kind: "text"
            text: l10n.commonCancel
            onClicked: waiting.cancelled()
        }
        Item { Layout.fillHeight: true }
    }

    Loader {
        anchors.fill: parent
        focus: true
        sourceComponent: ({ signIn: signIn, connecting: connecting, failed: failed, table: table })[body.vm.view.body]
    }

    DropArea {
        id: target
        objectName: "browse.drop.target"
        anchors.fill: parent
        enabled: body.vm.view.folderReady
        keys: ["text/uri-list"]
        // Only as a copy: after a move, the file manager may delete what is still in the queue.
        onEntered: drag.supportedActions & Qt.CopyAction ? drag.accept(Qt.CopyAction) : drag.accepted = false
        onPositionChanged: drag.accept(Qt.CopyAction)
        onDropped: {
            drop.accept(Qt.CopyAction)
            body.vm.dropUrls(drop.urls)
        }

        Rectangle {
            objectName: "browse.drop.overlay"
            anchors.fill: parent
            visible: target.containsDrag && target.enabled
            radius: 12
            color: theme.alpha(theme.surface, 0.92)
            border.width: 2
            border.color: theme.brand

            EmptyState {
                anchors.fill: parent
                framed: false
                iconName: "upload"
                title: l10n.browseDropTitle
                text: l10n.browseDropSubtitle(body.vm.view.dropLocation)
            }
        }
    }

    Component {
        id: signIn

        Waiting {
            objectName: "browse.reauth.wait"
            title: l10n.browseReauthWaitTitle
            hint: l10n.browseReauthWaitHint
            onCancelled: body.vm.run("cancelSignIn")
        }
    }
    Component {
        id: connecting

        Waiting {
            objectName: "browse.connecting"
            title: l10n.browseConnecting(body.vm.drive.name)
            hint: l10n.browseConnectingHint
            onCancelled: body.vm.run("cancelConnect")
        }
    }
    Component {
        id: failed

        ColumnLayout {
            objectName: "browse.failed"
            spacing: 4

            Item { Layout.fillHeight: true }
            Icon {
                Layout.alignment: Qt.AlignHCenter
                Layout.bottomMargin: 8
                name: "warning_amber"
                size: 32
                color: theme.danger
            }
            TsText {
                Layout.fillWidth: true
                text: l10n.browseConnectFailed
                textStyle: theme.titleMedium
                horizontalAlignment: Text.AlignHCenter
            }
            TsText {
                Layout.alignment: Qt.AlignHCenter
                Layout.fillWidth: true
                Layout.maximumWidth: 420
                text: body.vm.view.error
                color: theme.textMuted
                horizontalAlignment: Text.AlignHCenter
                lines: 0
            }
            TsButton {
                objectName: "browse.retry"
                Layout.alignment: Qt.AlignHCenter
                Layout.topMargin: 12
                kind: "filled"
                text: l10n.browseRetry
                onClicked: body.vm.run("reconnect")
            }
            Item { Layout.fillHeight: true }
        }
    }
    Component {
        id: table

        ColumnLayout {
            spacing: 8

            NoticeBox {
                objectName: "browse.errorBanner"
                Layout.fillWidth: true
                visible: text !== ""
                tone: theme.danger
                text: body.vm.view.error
                label.lines: 2
                actionKey: "browse.errorBanner.retry"
                actionLabel: l10n.browseRetry
                onAction: body.vm.run("refresh")
            }
            TsBadge {
                objectName: "browse.table.truncated"
                visible: text !== ""
                radius: height / 2
                iconName: "info_outline"
                text: body.vm.view.truncated
            }
            BrowseTable { Layout.fillWidth: true; Layout.fillHeight: true; focus: true; vm: body.vm }
            BrowseStatusBar { Layout.fillWidth: true; vm: body.vm }
        }
    }
}
