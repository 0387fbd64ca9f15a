import QtQuick 2.15
import "../common"

// One entry. Clicks and drags are the table's; a row takes only its button and drops.
Item {
    id: line

    required property QtObject vm
    required property var row
    required property int index
    readonly property string key: "browse.row." + row.path

    signal menuWanted(Item button)

    component Tint: Rectangle {
        anchors.fill: parent

        Behavior on opacity { NumberAnimation { duration: 200 } }
    }
    component Figure: TsText {
        anchors.verticalCenter: parent.verticalCenter
        textStyle: theme.bodySmall
        color: theme.textMuted
        horizontalAlignment: Text.AlignRight
    }

    objectName: key
    height: 38
    Accessible.role: Accessible.ListItem
    Accessible.name: row.name
    Accessible.selected: row.selected
    Accessible.onPressAction: vm.tap(row.path, false)

    HoverHandler { id: hover }
    Tint { color: theme.surfaceHover; opacity: hover.hovered && !line.row.selected ? 1 : 0 }
    Tint { color: theme.brandSoft; opacity: line.row.selected ? 1 : 0 }
    BrowseDropZone {
        objectName: "browse.drop.folder." + line.row.path
        anchors { fill: parent; margins: 1 }
        visible: line.row.isDir
        vm: line.vm
        path: line.row.path
    }
    ChoiceMark {
        id: check
        objectName: line.key + ".check"
        anchors { left: parent.left; leftMargin: 16; verticalCenter: parent.verticalCenter }
        value: line.row.selected
        Accessible.role: Accessible.CheckBox
        Accessible.name: line.row.name
        Accessible.checked: value
        Accessible.onToggleAction: line.vm.tap(line.row.path, false)
    }
    Rectangle {
        id: badge
        anchors { left: check.right; leftMargin: 12; verticalCenter: parent.verticalCenter }
        width: 22
        height: 22
        radius: 6
        color: line.row.tone ? theme.alpha(theme[line.row.tone], 0.14) : theme.surface
        border.width: line.row.tone ? 0 : 1
        border.color: theme.border
        Accessible.ignored: !line.row.isDir
        Accessible.role: Accessible.Button
        Accessible.name: l10n.driveActionOpen
        Accessible.onPressAction: line.vm.open(line.index)

        Icon {
            anchors.centerIn: parent
            name: line.row.icon
            size: 14
            color: theme[line.row.tone || "textMuted"]
        }
    }
    TsText {
        id: title
        anchors { left: badge.right; leftMargin: 12; verticalCenter: parent.verticalCenter }
        width: Math.min(Math.ceil(implicitWidth), line.width - 132 - size.width - modified.width
                                                  - (lock.visible ? 20 : 0))
        text: line.row.name
        color: theme.textPrimary
        Accessible.ignored: true
    }
    Icon {
        id: lock
        objectName: line.key + ".lock"
        anchors { left: title.right; leftMargin: 8; verticalCenter: parent.verticalCenter }
        visible: name !== ""
        name: line.row.lockIcon
        size: 12
        color: theme[line.row.lockTone || "textMuted"]
        tooltip: line.row.lockTooltip
    }
    Figure { id: size; anchors.right: modified.left; width: 90; text: line.row.size }
    Figure {
        id: modified
        anchors { right: parent.right; rightMargin: 46 }
        visible: line.width >= 480  // Beside the lock panel, the name needs the room.
        width: visible ? 150 : 0
        text: line.row.modified
    }
    Loader {
        anchors { right: parent.right; rightMargin: 16; verticalCenter: parent.verticalCenter }
        active: hover.hovered || line.row.selected

        sourceComponent: IconButton {
            objectName: line.key + ".kebab"
            size: 22
            iconSize: 16
            iconName: "more_vert"
            tooltip: l10n.commonMenu
            focusPolicy: Qt.NoFocus
            onClicked: line.menuWanted(this)
        }
    }
}
