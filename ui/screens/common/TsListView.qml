import QtQuick 2.15
import QtQuick.Templates 2.15 as T
import QtQuick.Window 2.15

// A list for a ListModel; its delegate has `required property var row`. Brings the row with the focus
// into sight.
ListView {
    id: list

    readonly property Item focused: Window.activeFocusItem

    // The nearest place to `y` that the view can have.
    function within(y) {
        return Math.max(originY, Math.min(y, originY + contentHeight + bottomMargin - height))
    }

    clip: true
    pixelAligned: true
    boundsBehavior: Flickable.StopAtBounds
    currentIndex: -1
    highlightMoveDuration: 0
    T.ScrollBar.vertical: TsScrollBar {}
    Accessible.role: Accessible.List

    onFocusedChanged: {
        let row = focused
        while (row && row.parent !== contentItem) row = row.parent
        if (row) positionViewAtIndex(indexAt(1, row.y + 1), ListView.Contain)
    }

    WheelScroll { view: list }

    // While rows come, go and grow above it, what somebody reads stays in its place.
    Connections {
        id: reader

        property string key  // Of a row that he sees, and that stays.
        property real distance  // From the top of the view.
        property bool isLost: false
        property Item landmark  // That row, when it has been found again.
        property real place  // Its y.

        function findAgain() {
            isLost = false
            const index = list.model.indexOf(key)
            if (!list.itemAtIndex(index)) list.positionViewAtIndex(index, ListView.Center)
            landmark = list.itemAtIndex(index)
            if (landmark) list.contentY = list.within(landmark.y - distance)
        }
        function follow() {
            if (isLost) findAgain()
            else if (landmark && landmark.y !== place && list.contentY > list.originY)
                list.contentY = list.within(list.contentY + landmark.y - place)
            if (landmark) place = landmark.y
        }

        target: list.model && list.model.landmarkAmong ? list.model : null
        function onRowsAboutToChange() {
            follow()
            landmark = null
            const rowAt = y => Math.max(list.indexAt(1, y), list.indexAt(1, y + list.spacing))
            const last = rowAt(list.contentY + list.height)
            key = list.atYBeginning ? ""
                : list.model.landmarkAmong(rowAt(list.contentY), last < 0 ? list.count - 1 : last)
            const row = list.itemAtIndex(list.model.indexOf(key))
            distance = row ? row.y - list.contentY : 0
        }
        function onRowsHaveChanged() { isLost = key !== "" }
    }
    // Not before the rows are laid out: a list that is moved meanwhile loses count of them, and
    // shows nothing where they belong.
    Connections {
        target: list.Window.window
        function onAfterAnimating() { reader.follow() }
    }
}
