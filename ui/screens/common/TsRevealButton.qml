import QtQuick 2.15

// Shows or hides a field's secret. Tab passes it by; screen readers find it beside the field.
IconButton {
    property bool revealed: false

    size: 28
    iconSize: 16
    iconName: revealed ? "visibility_off" : "visibility"
    tooltip: revealed ? l10n.fieldHideSecret : l10n.fieldShowSecret
    focusPolicy: Qt.NoFocus
}
