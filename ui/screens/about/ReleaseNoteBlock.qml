import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

ColumnLayout {
    id: block

    required property var note

    objectName: note.key
    spacing: 6

    Flow {
        Layout.fillWidth: true
        spacing: 8

        TsText { height: badge.height; text: block.note.version; textStyle: theme.titleSmall }
        TsBadge { id: badge; text: l10n.aboutReleaseBeta; visible: block.note.beta }
        TsText { height: badge.height; text: block.note.meta; textStyle: theme.bodySmall }
    }
    TsText {
        Layout.fillWidth: true
        visible: text !== ""
        text: block.note.summary
        color: theme.textMuted
        lines: 0
    }
    Repeater {
        model: block.note.items

        RowLayout {
            id: line

            required property var modelData

            spacing: 10

            TsBadge {
                Layout.alignment: Qt.AlignTop
                Layout.minimumWidth: Math.max(implicitWidth, 120)  // The texts line up.
                text: line.modelData.kind
                label.horizontalAlignment: Text.AlignHCenter
                label.color: theme[line.modelData.tone]
                color: theme.alpha(label.color, 0.1)
                border.color: theme.alpha(label.color, 0.3)
            }
            TsText { Layout.fillWidth: true; text: line.modelData.text; lines: 0 }
        }
    }
}
