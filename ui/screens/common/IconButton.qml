import QtQuick 2.15

// A button that is only an icon. Give it a `tooltip`: that is its name too.
Pressable {
    id: button

    property string iconName
    property int iconSize: 18
    property int size: 32
    property bool busy: false  // A ring takes the icon's place.
    property color color: !enabled ? theme.alpha(theme.textMuted, 0.5)
                        : hovered || down ? theme.textPrimary : theme.textMuted

    implicitWidth: size
    implicitHeight: size

    background: Rectangle {
        radius: 6
        color: button.enabled && (button.hovered || button.down) ? theme.surfaceHover : "transparent"
        border.width: button.visualFocus ? 2 : 0
        border.color: theme.focusRing
    }

    Icon {
        anchors.centerIn: parent
        visible: !button.busy
        name: button.iconName
        size: button.iconSize
        color: button.color
    }
    Loader {
        anchors.centerIn: parent
        active: button.busy
        sourceComponent: ProgressRing { size: 16 }
    }
}
