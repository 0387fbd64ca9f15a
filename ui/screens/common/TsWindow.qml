import QtQuick 2.15
import QtQuick.Window 2.15
import Tessara 1.0

// The root of every window: page colour, mirroring for right-to-left languages, and the tooltip.
Window {
    id: window

    default property alias content: scope.data

    color: theme.canvas
    LayoutMirroring.enabled: l10n.rightToLeft
    LayoutMirroring.childrenInherit: true

    // A pop-up that closes leaves the focus nowhere; the scope remembers where it was.
    onActiveFocusItemChanged: Qt.callLater(takeLooseFocus)

    function takeLooseFocus() {
        if (active && (!activeFocusItem || activeFocusItem === contentItem)) {
            scope.forceActiveFocus(Qt.PopupFocusReason)
        }
    }

    data: [
        FocusScope { id: scope; anchors.fill: parent; focus: true },
        TooltipWatch { id: watch },
        Rectangle {
            readonly property real below: watch.target.y + watch.target.height + 6

            visible: watch.text !== ""
            x: Math.round(Math.max(8, Math.min(watch.target.x + (watch.target.width - width) / 2,
                                               window.width - width - 8)))
            y: Math.round(below + height + 8 <= window.height ? below
                                                              : Math.max(8, watch.target.y - height - 6))
            z: 2000000  // Above the pop-ups.
            width: label.width + 16
            height: label.height + 10
            radius: 6
            color: theme.surfaceRaised
            border.color: theme.borderStrong

            TsText {
                id: label
                objectName: "tooltip"
                x: 8
                y: 5
                width: Math.min(Math.ceil(implicitWidth), 360, window.width - 32)
                text: watch.text
                textStyle: theme.labelMedium
                color: theme.textPrimary
                lines: 0
                Accessible.role: Accessible.ToolTip
            }
        }
    ]
}
