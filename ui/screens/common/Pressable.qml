import QtQuick 2.15
import QtQuick.Templates 2.15 as T

// The base of all that is clicked. Tab reaches it, Space and Enter press it, and a click leaves the
// focus where it was.
T.AbstractButton {
    property string tooltip

    implicitWidth: Math.max(implicitBackgroundWidth,
                            Math.ceil(implicitContentWidth) + leftPadding + rightPadding)
    implicitHeight: Math.max(implicitBackgroundHeight,
                             implicitContentHeight + topPadding + bottomPadding)
    hoverEnabled: true
    focusPolicy: Qt.TabFocus

    Keys.onReturnPressed: clicked()
    Keys.onEnterPressed: clicked()
    Accessible.role: Accessible.Button
    Accessible.name: toolkit.labelWithTooltip(text, tooltip)
    Accessible.description: tooltip
    Accessible.onPressAction: clicked()
}
