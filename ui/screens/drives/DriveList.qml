import QtQuick 2.15
import "../common"

TsListView {
    id: list

    required property QtObject vm
    readonly property real offset: contentY - originY  // The origin shifts as rows come and go.
    property real savedOffset: -1
    readonly property alias gliding: glide.running

    function scrollTo(wanted) {
        glide.stop()
        glide.from = offset
        glide.to = Math.max(0, Math.min(wanted, contentHeight + bottomMargin - height))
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

    QtObject {
        id: glider

        property real offset
        onOffsetChanged: list.contentY = list.originY + offset
    }
    NumberAnimation {
        id: glide
        target: glider
        property: "offset"
        duration: 220
        easing.type: Easing.OutCubic
        onFinished: list.returnToBounds()
    }
    Connections {
        target: list.vm
        enabled: !list.moving  // The user's own scrolling comes first.

        function onRevealTop() {
            list.savedOffset = list.offset > 0 ? list.offset : -1
            if (list.savedOffset > 0) list.scrollTo(0)
        }
        function onRestoreScroll() {
            if (list.savedOffset > 0) list.scrollTo(list.savedOffset)
            list.savedOffset = -1
        }
    }
}
