import QtQuick 2.15
import QtQuick.Templates 2.15 as T

// A list for a ListModel; its delegate has `required property var row`.
ListView {
    id: list

    clip: true
    pixelAligned: true
    boundsBehavior: Flickable.StopAtBounds
    currentIndex: -1
    highlightMoveDuration: 0
    T.ScrollBar.vertical: TsScrollBar {}
    Accessible.role: Accessible.List

    WheelScroll { view: list }

    // While rows come, go and grow above it, what somebody reads stays in its place.
    onContentHeightChanged: {
        const growth = reader.landmark ? reader.landmark.y - reader.place : 0
        reader.place += growth  // First: this is called anew.
        if (growth) list.contentY += growth
    }
    Connections {
        id: reader

        property Item landmark
        property real place  // Its y.
        property string key
        property real distance  // From the top of the view.

        target: list.model && list.model.landmarkAmong ? list.model : null
        function onRowsAboutToChange() {
            const rowAt = y => Math.max(list.indexAt(1, y), list.indexAt(1, y + list.spacing))
            const last = rowAt(list.contentY + list.height)
            reader.key = list.atYBeginning ? ""
                : list.model.landmarkAmong(rowAt(list.contentY), last < 0 ? list.count - 1 : last)
            const row = list.itemAtIndex(list.model.indexOf(reader.key))
            reader.distance = row ? row.y - list.contentY : 0
        }
        function onRowsHaveChanged() {
            reader.landmark = null
            const index = list.model.indexOf(reader.key)
            if (index < 0) return
            list.positionViewAtIndex(index, ListView.Beginning)
            const row = list.itemAtIndex(index)
            if (!row) return
            reader.place = row.y
            list.contentY = row.y - reader.distance
            reader.landmark = row
            list.returnToBounds()
        }
    }
}
