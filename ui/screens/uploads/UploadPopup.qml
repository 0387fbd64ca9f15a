import QtQuick 2.15
import "../common"

TsWindow {
    id: popup

    required property QtObject vm

    title: "Tessara"
    flags: Qt.Tool | Qt.WindowStaysOnTopHint | Qt.WindowDoesNotAcceptFocus
    onClosing: {
        close.accepted = false
        vm.ended()
    }

    Item {
        objectName: "uploadPopup.body"
        anchors { fill: parent; margins: 16; bottomMargin: 12 }

        Column {
            width: parent.width

            TsText {
                width: parent.width
                height: 36
                verticalAlignment: Text.AlignTop
                text: l10n.uploadsPopupTitle
                textStyle: theme.titleMedium
                Accessible.role: Accessible.Heading
            }

            Repeater {
                model: popup.vm.rows

                Column {
                    required property var row

                    objectName: row.key
                    width: parent.width
                    height: 62

                    TsText { width: parent.width; text: row.name; color: theme.textPrimary }
                    UploadText { width: parent.width; line: row.status; bottomPadding: 5 }
                    TsProgressBar {
                        width: parent.width
                        fraction: row.progress
                        color: theme.border
                        fill.color: theme[row.barTone]
                    }
                }
            }

            TsText {
                objectName: "uploadPopup.more"
                width: parent.width
                visible: popup.vm.hidden > 0
                text: l10n.uploadsPopupMore(popup.vm.hidden)
                textStyle: theme.bodySmall
            }
        }

        TsButton {
            objectName: "uploadPopup.openMain"
            anchors { right: parent.right; bottom: parent.bottom }
            width: Math.min(implicitWidth, parent.width)
            kind: "text"
            text: l10n.uploadsPopupOpenMain
            onClicked: popup.vm.openMainRequested()
        }
    }
}
