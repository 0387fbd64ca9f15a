import QtQuick 2.15

// The box of a check row or, when `round`, the mark of a radio row. Only a picture.
Rectangle {
    id: mark

    property bool value: false
    property bool partial: false
    property bool round: false
    property bool focused: false
    readonly property bool lit: value || partial
    readonly property color tint: enabled ? (lit ? theme.brand : theme.textMuted) : theme.borderStrong

    implicitWidth: 16
    implicitHeight: 16
    radius: round ? 8 : 4
    color: lit && !round ? tint : "transparent"
    border.width: lit && !round ? 0 : 2
    border.color: tint

    Rectangle {
        anchors { fill: parent; margins: -3 }
        visible: mark.focused
        radius: mark.radius + 3
        color: "transparent"
        border.width: 2
        border.color: theme.focusRing
    }
    Rectangle {
        anchors { fill: parent; margins: 4 }
        visible: mark.round && mark.value
        radius: 4
        color: mark.enabled ? theme.brand : theme.textMuted
    }
    Icon {
        anchors.centerIn: parent
        visible: !mark.round && mark.lit
        name: mark.partial ? "remove" : "check"
        size: 14
        color: mark.enabled ? theme.onBrand : theme.textMuted
    }
}
