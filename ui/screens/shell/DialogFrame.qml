import QtQuick 2.15
import QtQuick.Templates 2.15 as T
import Tessara 1.0

// Holds one dialog in the middle of the dimmed window, and keeps pointer and keyboard to it.
T.Popup {
    id: frame

    required property var row

    width: parent.width
    height: parent.height
    modal: true
    dim: false
    focus: true
    closePolicy: T.Popup.NoAutoClose  // Its model decides.

    background: Rectangle {
        color: theme.scrim

        MouseArea {
            anchors.fill: parent
            hoverEnabled: true
            onClicked: loader.vm.dismiss()
            onDoubleClicked: {}  // Its first half has opened the dialog; this keeps the second quiet.
            onWheel: wheel.accepted = true
        }
    }

    contentItem: FocusScope {
        focus: true
        Keys.onEscapePressed: loader.vm.dismiss()

        ScreenLoader {
            id: loader
            x: Math.round((parent.width - width) / 2)
            y: Math.round((parent.height - height) / 2)
            width: Math.min(implicitWidth, parent.width - 48)
            height: Math.min(implicitHeight, parent.height - 48)
            focus: true
            screen: frame.row.screen
        }
    }
}
