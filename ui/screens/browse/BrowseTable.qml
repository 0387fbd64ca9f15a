import QtQuick 2.15
import QtQuick.Window 2.15
import "../common"

// The listing. The pointer is handled here and not in the rows, which scrolling destroys.
TsCard {
    id: table

    required property QtObject vm
    readonly property int rowHeight: 38

    function showMenu(row, item, x, y) {
        folderClick.flush()
        const place = item.mapToItem(menu, x, y)
        if (vm.prepareMenu(row)) menu.popup(place.x, place.y)
    }

    objectName: "browse.table"
    activeFocusOnTab: true
    Keys.onPressed: {
        folderClick.flush()  // The key is for what has been clicked so far.
        event.accepted = !event.isAutoRepeat && vm.pressKey(event.key)
    }

    BrowseTableHead {
        id: head
        anchors { left: parent.left; right: parent.right; top: parent.top; margins: 1 }
        vm: table.vm
    }

    MouseArea {
        id: pointer

        property point pressedAt
        property string pressedPath
        property bool moved: false

        function rowAt(y) { return Math.floor((list.contentY - list.originY + y) / table.rowHeight) }
        function tap(mouse) {
            const row = rowAt(mouse.y), shift = Boolean(mouse.modifiers & Qt.ShiftModifier)
            folderClick.flush()
            if (table.vm.isFolderAt(row)) folderClick.hold(table.vm.pathAt(row), shift)
            else table.vm.tap(table.vm.pathAt(row), shift)
        }

        anchors.fill: list
        acceptedButtons: Qt.LeftButton | Qt.RightButton
        preventStealing: true

        onPressed: {
            table.forceActiveFocus()
            moved = false
            pressedAt = Qt.point(mouse.x, mouse.y)
            pressedPath = mouse.button === Qt.LeftButton ? table.vm.pathAt(rowAt(mouse.y)) : ""
            if (mouse.button === Qt.RightButton) table.showMenu(rowAt(mouse.y), pointer, mouse.x, mouse.y)
        }
        onPositionChanged: {
            const place = mapToItem(pill.parent, mouse.x, mouse.y)
            pill.x = place.x - pill.Drag.hotSpot.x
            pill.y = place.y - pill.Drag.hotSpot.y
            const distance = Math.hypot(mouse.x - pressedAt.x, mouse.y - pressedAt.y)
            if (moved || !pressedPath || distance < Qt.styleHints.startDragDistance) return
            moved = true
            folderClick.flush()
            pill.count = table.vm.beginDrag(pressedPath)
            pill.Drag.active = pill.count > 0
        }
        onReleased: if (pill.Drag.active) pill.Drag.drop()
        onCanceled: pill.Drag.cancel()
        onClicked: if (mouse.button === Qt.LeftButton && !moved) tap(mouse)
        onDoubleClicked: {
            const row = rowAt(mouse.y)
            if (mouse.button !== Qt.LeftButton) return
            if (!table.vm.isFolderAt(row)) return tap(mouse)
            folderClick.stop()
            table.vm.open(row)
        }
    }

    // A click on a folder counts once it has turned out not to be the first of two.
    Timer {
        id: folderClick

        property string path
        property bool shift

        function hold(clicked, shifted) {
            path = clicked
            shift = shifted
            restart()
        }
        function flush() {
            if (!running) return
            stop()
            triggered()
        }

        interval: Qt.styleHints.mouseDoubleClickInterval
        onTriggered: table.vm.tap(path, shift)
    }

    TsListView {
        id: list

        property bool restored: false

        objectName: "browse.table.list"
        anchors { fill: parent; margins: 1; topMargin: head.height + 1; bottomMargin: 6 }
        interactive: false  // It would take the drags.
        model: table.vm.rows
        onContentYChanged: if (restored) table.vm.scrollOffset = contentY - originY
        Component.onCompleted: {
            forceLayout()
            contentY = originY + table.vm.scrollOffset
            restored = true
        }
        // Not being interactive, it doesn't come back by itself when the listing gets shorter.
        onContentHeightChanged: Qt.callLater(keepInBounds)
        onHeightChanged: Qt.callLater(keepInBounds)

        function keepInBounds() {
            contentY = Math.max(originY, Math.min(contentY, originY + contentHeight - height))
        }

        delegate: BrowseRow {
            width: list.width
            vm: table.vm
            opacity: pill.Drag.active && row.path === pointer.pressedPath ? 0.4 : 1
            onMenuWanted: table.showMenu(index, button, 0, button.height)
        }
    }

    EmptyState {
        objectName: "browse.emptyFolder"
        anchors.fill: list
        visible: table.vm.view.empty
        framed: false
        iconName: "folder_open"
        title: l10n.browseEmptyFolder
        text: l10n.browseEmptyFolderHint
    }

    TsMenuAnchor {
        id: menu
        menuKey: "browse.menu"
        modal: false
        entries: table.vm.menu
        onChosen: table.vm.run(entry.value)
        onClosed: table.vm.menuClosed()
    }
    Connections {
        target: table.vm
        function onMenuOutdated() { menu.close() }
    }
    // A click beside the open menu only closes it, but a right one on the list opens it anew there.
    MouseArea {
        parent: table.Window.contentItem
        anchors.fill: parent
        z: 1
        visible: menu.opened
        acceptedButtons: Qt.AllButtons
        onPressed: {
            const place = mapToItem(pointer, mouse.x, mouse.y)
            menu.close()
            if (mouse.button === Qt.RightButton && pointer.contains(place))
                table.showMenu(pointer.rowAt(place.y), pointer, place.x, place.y)
        }
        onWheel: {}
    }

    Rectangle {
        id: pill

        property int count: 0

        objectName: "browse.drag.feedback"
        visible: Drag.active
        width: Math.ceil(dragLabel.implicitWidth) + 24
        height: 28
        radius: 14
        color: theme.surface
        border.color: theme.brand
        Drag.keys: ["browse.entries"]
        Drag.hotSpot: Qt.point(-12, -8)

        TsText {
            id: dragLabel
            anchors.centerIn: parent
            text: l10n.browseDragCount(pill.count)
            textStyle: theme.labelMedium
            color: theme.textPrimary
        }
    }
}
