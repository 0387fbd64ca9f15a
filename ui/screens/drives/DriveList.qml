import QtQuick 2.15
import "../common"

TsListView {
    id: list

    required property QtObject vm
    readonly property alias gliding: glide.running
    // The row that the list goes to by itself, or "" for the first, and where it comes to rest.
    property string goal
    property real goalTop
    property real away  // What is left of the way.
    property var oldPlace: ({})  // The same of the row to return to.

    // By the row itself: as rows differ in height, where one out of sight lies is a guess.
    function placeOfGoal() {
        const index = goal ? vm.rows.indexOf(goal) : 0
        if (!itemAtIndex(index)) positionViewAtIndex(index, ListView.Contain)
        const row = itemAtIndex(index)
        if (!row) return contentY
        const top = Math.max(0, Math.min(goalTop, height - bottomMargin - row.height))
        return within(row.y - top)
    }
    function glideTo(key, top) {
        const start = contentY
        glide.stop()
        goal = key
        goalTop = top
        contentY = placeOfGoal()
        glide.from = Math.max(-cacheBuffer, Math.min(start - contentY, cacheBuffer))  // The row is kept.
        glide.start()
    }

    objectName: "drives.list"
    model: vm.rows
    bottomMargin: 16

    delegate: Loader {
        id: line

        required property var row

        width: list.width
        sourceComponent: row.header ? header : drive

        Component {
            id: header

            SectionHeader {
                objectName: line.row.key
                leftPadding: 24
                rightPadding: 24
                text: line.row.header
            }
        }
        Component {
            id: drive

            Item {
                implicitHeight: card.height + 8

                DriveRow { id: card; x: 24; width: parent.width - 48; row: line.row; vm: list.vm }
            }
        }
    }

    NumberAnimation {
        id: glide
        target: list
        property: "away"
        to: 0
        duration: 220
        easing.type: Easing.OutCubic
    }
    onAwayChanged: contentY = placeOfGoal() + away
    Connections {
        target: list.vm
        enabled: !list.moving  // The user's own scrolling comes first.

        function onMountStarted(key) {
            const row = list.itemAtIndex(list.vm.rows.indexOf(key))
            const scrolled = list.contentY > list.originY
            list.oldPlace = scrolled ? {key, top: row ? row.y - list.contentY : 0} : {}
            if (scrolled) list.glideTo("", 0)
        }
        function onMountFailed(key) {
            if (list.oldPlace.key === key) list.glideTo(key, list.oldPlace.top)
        }
    }
}
