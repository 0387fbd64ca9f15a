import QtQuick 2.15
import QtQuick.Templates 2.15 as T

// There whenever there is something to scroll.
T.ScrollBar {
    id: bar

    implicitWidth: 12
    implicitHeight: 12
    padding: 2
    minimumSize: Math.min(1, 32 / Math.max(1, horizontal ? width : height))
    visible: size < 1
    hoverEnabled: true

    contentItem: Rectangle {
        radius: 6
        color: bar.pressed ? theme.textSecondary : bar.hovered ? theme.textMuted : theme.borderStrong
    }
}
