import QtQuick 2.15
import QtQuick.Window 2.15

// Sweeps until it is given a `fraction` from 0 to 1, and only while someone can see it.
Rectangle {
    id: bar

    property real fraction: -1
    property alias fill: fill
    property real sweep: 0
    readonly property bool seen: visible && Window.visibility !== Window.Hidden
                                 && Window.visibility !== Window.Minimized

    implicitWidth: 120
    implicitHeight: 4
    radius: 6
    color: theme.surfaceHover
    Accessible.role: Accessible.ProgressBar
    Accessible.name: fraction < 0 ? "" : Math.round(100 * fraction) + "%"

    Rectangle {
        id: fill

        readonly property real start: bar.fraction < 0 ? Math.max(0, bar.sweep - 0.35) : 0

        anchors { left: parent.left; leftMargin: start * bar.width }
        width: (Math.min(1, bar.fraction < 0 ? bar.sweep : bar.fraction) - start) * bar.width
        height: bar.height
        radius: bar.radius
        color: theme.brand
    }

    NumberAnimation on sweep {
        running: bar.fraction < 0 && bar.seen
        from: 0
        to: 1.35
        duration: 1400
        loops: Animation.Infinite
    }
}
