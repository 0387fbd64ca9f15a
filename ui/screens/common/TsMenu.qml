import QtQuick 2.15
import QtQuick.Templates 2.15 as T
import QtQuick.Window 2.15

// A pop-up menu of TsMenuItems. Escape closes the one opened last.
// A Repeater can fill it. popup(x, y) opens it at a place, toggle() under its parent.
T.Menu {
    id: menu

    property real maximumHeight: Infinity

    // Lines up with the parent's end, or with its start.
    function toggle(atEnd) {
        if (visible) return close()
        const right = Boolean(atEnd) !== parent.LayoutMirroring.enabled
        x = Qt.binding(() => right ? parent.width - width : 0)
        const room = parent.Window.height - parent.mapToItem(null, 0, parent.height).y
        y = Qt.binding(() => room >= height + 12 ? parent.height + 4 : -height - 4)
        currentIndex = -1
        open()
    }

    implicitWidth: {
        let widest = 0
        for (let i = 0; i < count; ++i) {
            const item = itemAt(i)
            if (item) widest = Math.max(widest, item.implicitWidth)
        }
        return Math.max(140, Math.min(widest, 420) + leftPadding + rightPadding)
    }
    implicitHeight: Math.min(maximumHeight, list.implicitHeight + topPadding + bottomPadding)
    margins: 8
    padding: 4
    focus: true
    // Takes the click that closes it, so that the button that opened it doesn't open it again.
    modal: true
    dim: false
    closePolicy: modal ? T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside : T.Popup.CloseOnEscape

    onCurrentIndexChanged: if (currentIndex >= 0) list.positionViewAtIndex(currentIndex, ListView.Contain)

    background: Rectangle {
        radius: 9
        color: theme.surfaceRaised
        border.color: theme.borderStrong

        Shadow {}
    }

    contentItem: ListView {
        id: list

        implicitHeight: {
            let sum = 0
            for (let i = 0; i < menu.count; ++i) sum += menu.itemAt(i) ? menu.itemAt(i).height : 0
            return sum
        }
        model: menu.contentModel
        currentIndex: -1
        cacheBuffer: 10000  // All entries, so that the keys find them.
        keyNavigationEnabled: false
        interactive: contentHeight > height
        boundsBehavior: Flickable.StopAtBounds
        clip: true
        T.ScrollBar.vertical: TsScrollBar {}
    }
}
