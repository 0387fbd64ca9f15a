import QtQuick 2.15
import "../common"

// A value that is seen but not typed, as high as a text box. Children stand before it, and `after`
// behind it.
Rectangle {
    id: box

    property alias text: label.text
    default property alias before: leading.data
    property alias after: trailing.data

    implicitWidth: Math.ceil(label.implicitWidth) + 24
    implicitHeight: 36
    radius: 9
    color: theme.surfaceHover
    border.color: theme.border

    data: [
        Row {
            id: leading
            anchors { left: parent.left; leftMargin: 12; verticalCenter: parent.verticalCenter }
        },
        TsText {
            id: label
            anchors { left: leading.right; right: trailing.left; verticalCenter: parent.verticalCenter }
            anchors { leftMargin: leading.width ? 8 : 0; rightMargin: trailing.width ? 8 : 0 }
            color: box.enabled ? theme.textPrimary : theme.textMuted
        },
        Row {
            id: trailing
            anchors { right: parent.right; rightMargin: 12; verticalCenter: parent.verticalCenter }
        }
    ]
}
