import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A label with its hint, and the control (its children) after it. `below` is a second line.
Item {
    id: row

    property alias label: label.text
    property alias hint: hint.text
    property bool compactLabel: false  // The label gets 150 units, and the control the rest.
    property alias below: second.data
    default property alias control: first.data
    readonly property real lineHeight: Math.max(32, texts.height, first.implicitHeight)

    Layout.fillWidth: true
    implicitHeight: lineHeight + (second.visible ? second.implicitHeight + 8 + 5 : 0) + 14
    Accessible.role: Accessible.Grouping
    Accessible.name: label.text

    data: [
        Divider { visible: row.y > 0 && !row.compactLabel; width: parent.width },
        Column {
            id: texts
            anchors.left: parent.left
            y: 7 + Math.round((row.lineHeight - height) / 2)
            width: row.compactLabel ? 150 : row.width - first.width - 12
            topPadding: 3
            bottomPadding: 3

            TsText {
                id: label
                width: parent.width
                color: enabled ? theme.textPrimary : theme.textMuted
                lines: 0
            }
            TsText {
                id: hint
                width: parent.width
                visible: text !== ""
                textStyle: theme.bodySmall
                lines: 0
            }
        },
        RowLayout {
            id: first
            anchors.right: parent.right
            y: 7
            width: row.compactLabel ? row.width - 150 - 12 : implicitWidth
            height: row.lineHeight
            spacing: 8
        },
        TsColumn {
            id: second
            y: 7 + row.lineHeight + 8
            width: parent.width
            visible: children.length > 0
            spacing: 6
        }
    ]
}
