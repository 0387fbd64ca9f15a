import QtQuick 2.15
import QtQuick.Window 2.15
import Tessara 1.0

// Turns until it is given a `fraction` from 0 to 1, and only while someone can see it.
Arc {
    id: ring

    property int size: 32
    property real fraction: -1
    readonly property bool seen: visible && Window.visibility !== Window.Hidden
                                 && Window.visibility !== Window.Minimized

    implicitWidth: size
    implicitHeight: size
    stroke: size > 20 ? 3 : 2
    color: theme.brand
    track: theme.surfaceHover
    part: fraction < 0 ? 0.3 : fraction
    Accessible.role: Accessible.ProgressBar

    NumberAnimation on turn {
        running: ring.fraction < 0 && ring.seen
        from: 0
        to: 360
        duration: 1000
        loops: Animation.Infinite
        onStopped: ring.turn = 0
    }
}
