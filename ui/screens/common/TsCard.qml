import QtQuick 2.15

Rectangle {
    radius: 12
    color: theme.surface
    border.color: theme.border
}
