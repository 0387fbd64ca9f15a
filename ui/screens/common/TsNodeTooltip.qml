import QtQuick 2.15

// Gives its child a tooltip. Texts, icons and buttons have a `tooltip` of their own.
Item {
    property string tooltip
    property real verticalOffset: 0  // From the middle to the tooltip; 0 for just outside.

    implicitWidth: children.length ? children[0].implicitWidth : 0
    implicitHeight: children.length ? children[0].implicitHeight : 0
    Accessible.role: Accessible.Grouping
    Accessible.name: tooltip
}
