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
}
