import QtQuick 2.15

// The theme's shadows under the Rectangle that it stands in. Without shaders, the blur is a stack of
// faint boxes.
Item {
    id: shadow

    readonly property var near: theme.shadows[0]
    readonly property var far: theme.shadows[1]

    anchors.fill: parent
    z: -1

    Repeater {
        model: 8

        Rectangle {
            readonly property real spread: Math.round(shadow.far.blur * (index - 2) / 10)

            x: -spread
            y: shadow.far.y - spread
            width: shadow.width + 2 * spread
            height: shadow.height + 2 * spread
            radius: Math.max(0, shadow.parent.radius + spread)
            color: theme.alpha(shadow.far.color, (10 - index) / 52)
        }
    }
    Rectangle {
        y: shadow.near.y
        width: shadow.width
        height: shadow.height
        radius: shadow.parent.radius
        color: shadow.near.color
    }
}
