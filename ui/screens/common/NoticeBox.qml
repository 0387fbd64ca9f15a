import QtQuick 2.15

// A warning in a frame, with a text button when it has an `actionLabel`. Children stand below
// the text, in a Column.
Rectangle {
    id: box

    property color tone: theme.warning
    property string iconName: "warning_amber"
    property alias text: label.text
    property alias label: label
    property alias actionLabel: button.text
    property alias actionKey: button.objectName
    default property alias more: column.data

    signal action()

    implicitWidth: 320
    implicitHeight: column.height + 20
    radius: 9
    color: theme.surface
    border.color: tone

    data: [
        Icon {
            anchors { left: parent.left; leftMargin: 12; top: column.top }
            height: label.lineHeight
            name: box.iconName
            size: 16
            color: box.tone
        },
        Column {
            id: column
            anchors { left: parent.left; leftMargin: 36; right: parent.right }
            anchors.rightMargin: 12 + (button.visible ? button.width : 0)
            y: 10
            spacing: 8

            TsText { id: label; width: parent.width; lines: 0 }
        },
        TsButton {
            id: button
            anchors { right: parent.right; rightMargin: 6; verticalCenter: parent.verticalCenter }
            visible: text !== ""
            kind: "text"
            compact: true
            onClicked: box.action()
        }
    ]
}
