import QtQuick 2.15
import QtQuick.Templates 2.15 as T
import QtQuick.Window 2.15

// A column of its children (a ColumnLayout) that scrolls, and brings the focused one into sight.
Flickable {
    id: scroller

    property real padding: 0
    property real horizontalPadding: padding
    property real maximumContentWidth: Infinity
    property alias spacing: column.spacing
    default property alias content: column.data
    readonly property Item focused: Window.activeFocusItem

    function reveal(item) {
        const top = item.mapToItem(contentItem, 0, 0).y - 8
        const wanted = Math.min(top, Math.max(contentY, top + item.height + 16 - height))
        contentY = Math.max(0, Math.min(wanted, contentHeight - height))
    }

    implicitWidth: column.implicitWidth + 2 * horizontalPadding
    implicitHeight: contentHeight
    contentHeight: column.implicitHeight + 2 * padding
    clip: true
    pixelAligned: true
    boundsBehavior: Flickable.StopAtBounds
    flickableDirection: Flickable.VerticalFlick
    T.ScrollBar.vertical: TsScrollBar {}

    onFocusedChanged: {
        let inside = focused
        while (inside && inside !== column) inside = inside.parent
        if (inside) reveal(focused)
    }

    flickableData: [
        WheelScroll { view: scroller },
        TsColumn {
            id: column
            anchors { left: parent.left; leftMargin: scroller.horizontalPadding }
            y: scroller.padding
            width: Math.min(scroller.width - 2 * scroller.horizontalPadding, scroller.maximumContentWidth)
        }
    ]
}
