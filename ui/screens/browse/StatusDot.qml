import QtQuick 2.15

// Whether a drive is mounted. `card` is a DriveCardView.
Rectangle {
    required property var card
    readonly property string tooltip: card.stateLabel

    implicitWidth: 7
    implicitHeight: 7
    radius: 3.5
    color: theme[card.stateTone || "textMuted"]
    Accessible.role: Accessible.Indicator
    Accessible.name: tooltip
}
