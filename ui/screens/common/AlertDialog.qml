import QtQuick 2.15
import QtQuick.Layouts 1.15

// Draws an Alert (shell/alert.h).
TsDialog {
    id: dialog

    readonly property var alert: vm.alert

    objectName: alert.key
    title: alert.title

    Repeater {
        model: dialog.alert.texts

        Loader {
            id: line

            required property var modelData
            required property int index
            readonly property color color: theme[modelData.tone || "textPrimary"]

            Layout.fillWidth: true
            Layout.topMargin: index === 0 ? 0 : modelData.gap || 12
            sourceComponent: modelData.box ? boxed : plain

            Component {
                id: plain

                TsText {
                    objectName: line.modelData.key
                    text: line.modelData.text
                    color: line.color
                    font.weight: line.modelData.bold ? Font.Bold : Font.Normal
                    lines: 0
                }
            }
            Component {
                id: boxed

                NoticeBox {
                    objectName: line.modelData.key
                    text: line.modelData.text
                    label.color: line.color
                    tone: theme[line.modelData.box]

                    TsText {
                        objectName: line.modelData.noteKey
                        width: parent.width
                        visible: text !== ""
                        text: line.modelData.note
                        textStyle: theme.bodySmall
                        color: theme[line.modelData.noteTone || "textMuted"]
                        lines: 0
                    }
                }
            }
        }
    }
    TsCheckRow {
        objectName: dialog.alert.checkKey
        Layout.fillWidth: true
        Layout.topMargin: 12
        visible: text !== ""
        text: dialog.alert.checkLabel
        textStyle: theme.bodySmall
        value: dialog.vm.checked
        onEdited: dialog.vm.checked = value
    }

    buttons: Repeater {
        model: dialog.alert.buttons

        TsButton {
            required property var modelData

            objectName: modelData.key
            text: modelData.label
            kind: modelData.kind
            onClicked: dialog.vm.close(modelData.key)
        }
    }
}
