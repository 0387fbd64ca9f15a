import QtQuick 2.15
import QtQuick.Layouts 1.15

// A label and its control: side by side from a width of 360, else one above the other.
// The children stand in a ColumnLayout.
Item {
    id: row

    property string label
    property string lockMessage
    default property alias content: control.data
    readonly property bool wide: width >= 360

    Layout.fillWidth: true
    implicitWidth: 420
    implicitHeight: Math.max(title.y + title.height, control.y + control.height) + 12
    Accessible.role: Accessible.Grouping
    Accessible.name: label

    Row {
        id: title
        anchors.left: parent.left
        y: row.wide ? 8 : 0
        width: row.wide ? 158 : row.width
        spacing: 4

        TsText {
            id: caption
            width: Math.min(Math.ceil(implicitWidth), title.width - (lock.visible ? 18 : 0))
            text: row.label
            color: theme.textSecondary
            lines: 2
        }
        FormLockIcon {
            id: lock
            visible: row.lockMessage !== ""
            height: caption.lineHeight
            tooltip: row.lockMessage
        }
    }

    TsColumn {
        id: control
        anchors { left: parent.left; leftMargin: row.wide ? 158 + 16 : 0; right: parent.right }
        y: row.wide ? 0 : title.height + 4
    }
}
