import QtQuick 2.15
import QtQuick.Layouts 1.15
import QtQuick.Templates 2.15 as T

// An entry that doesn't apply is left out of the menu's model, not hidden.
T.MenuItem {
    id: item

    property string iconName
    property bool danger: false
    property bool startsGroup: false  // A line stands above it.
    property color iconColor: !enabled || danger ? foreground : theme.textSecondary
    property string tooltip  // Also shown while it is disabled.
    readonly property color foreground: !enabled ? theme.textMuted
                                      : danger ? theme.danger : theme.textPrimary

    implicitWidth: (iconName ? 26 : 0) + Math.ceil(whole.advanceWidth) + 9 + leftPadding + rightPadding
    implicitHeight: 34 + topInset
    topInset: startsGroup ? 8 : 0
    topPadding: topInset
    horizontalPadding: 10
    hoverEnabled: true
    Accessible.name: toolkit.labelWithTooltip(text, tooltip)

    TextMetrics { id: whole; font: label.font; text: item.text }
    Divider { y: 4; width: item.width; visible: item.startsGroup }

    background: Rectangle {
        radius: 6
        color: theme.overlay(theme.textPrimary, item.enabled && item.highlighted, false, item.down)
    }

    contentItem: RowLayout {
        spacing: 10

        Icon { visible: name !== ""; name: item.iconName; size: 16; color: item.iconColor }
        TsText {
            id: label
            Layout.fillWidth: true
            Layout.rightMargin: 8
            text: item.text
            color: item.foreground
            Accessible.ignored: true
        }
    }
}
