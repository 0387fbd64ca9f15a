import QtQuick 2.15

// `text` is not drawn; it is the name for screen readers.
Toggle {
    id: control

    implicitWidth: 38
    implicitHeight: 22
    opacity: enabled ? 1 : 0.45

    Rectangle {
        anchors { fill: parent; margins: -3 }
        radius: height / 2
        color: control.visualFocus ? theme.focusRing
             : theme.overlay(theme.brand, control.hovered && control.enabled, false, control.down)
    }
    Rectangle {
        anchors.fill: parent
        radius: height / 2
        color: control.value ? theme.brand : theme.surfaceHover
        border.color: control.value ? theme.brand : theme.borderStrong

        Rectangle {
            x: control.value !== control.mirrored ? parent.width - width - y : y
            y: (parent.height - height) / 2
            width: control.value ? 16 : 14
            height: width
            radius: width / 2
            color: control.value ? "white" : theme.textMuted

            Behavior on x {
                enabled: control.hovered || control.activeFocus
                NumberAnimation { duration: 120; easing.type: Easing.OutCubic }
            }
        }
    }
}
