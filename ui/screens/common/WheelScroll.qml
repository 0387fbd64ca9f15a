import QtQuick 2.15

// Inside a Flickable: the wheel moves it by steps and at once, as on a desktop, not by a throw.
WheelHandler {
    required property Flickable view

    // It hears only what is over the content item. In a list that has long changed above, the rows
    // lie far below that.
    margin: Math.abs(view.originY)
    onWheel: {
        const top = view.originY - view.topMargin
        const bottom = view.originY + view.contentHeight + view.bottomMargin - view.height
        const step = event.pixelDelta.y || event.angleDelta.y * 0.6
        view.cancelFlick()
        view.contentY = Math.round(Math.max(top, Math.min(bottom, view.contentY - step)))
    }
}
