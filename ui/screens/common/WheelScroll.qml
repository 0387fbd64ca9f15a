import QtQuick 2.15

// Inside a Flickable: the wheel moves it by steps and at once, as on a desktop, not by a throw.
WheelHandler {
    required property Flickable view

    onWheel: {
        const top = view.originY - view.topMargin
        const bottom = view.originY + view.contentHeight + view.bottomMargin - view.height
        const step = event.pixelDelta.y || event.angleDelta.y * 0.6
        view.cancelFlick()
        view.contentY = Math.round(Math.max(top, Math.min(bottom, view.contentY - step)))
    }
}
