import QtQuick 2.15
import QtQuick.Window 2.15
import "../common"

Row {
    id: chip

    property alias text: label.text
    property alias color: label.color
    property bool pulsing: false
    readonly property bool seen: visible && Window.visibility !== Window.Hidden
                                 && Window.visibility !== Window.Minimized

    spacing: 8
    leftPadding: 8
    rightPadding: 8

    Rectangle {
        id: dot
        anchors.verticalCenter: parent.verticalCenter
        width: 7
        height: 7
        radius: 3.5
        color: label.color

        SequentialAnimation on opacity {
            running: chip.pulsing && chip.seen
            loops: Animation.Infinite
            onStopped: dot.opacity = 1

            NumberAnimation { from: 1; to: 0.3; duration: 1100 }
            NumberAnimation { from: 0.3; to: 1; duration: 1100 }
        }
    }
    TsText { id: label; textStyle: theme.bodySmall; font.weight: Font.DemiBold }
}
