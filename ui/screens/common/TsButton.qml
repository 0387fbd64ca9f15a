import QtQuick 2.15

// A button with a label. It grows with its text, which is cut only when it is given less room.
Pressable {
    id: button

    property string kind: "outlined"  // Or "filled", "danger", "text".
    property string iconName
    property bool compact: false
    property bool busy: false  // A ring takes the icon's place.
    property color accent: kind === "danger" ? theme.danger : theme.brand
    property color accentText: theme.onBrand

    readonly property bool filled: kind === "filled" || kind === "danger"
    readonly property color foreground: !enabled ? theme.textMuted
                                      : filled ? accentText
                                      : kind === "text" ? accent
                                      : hovered || down ? theme.textPrimary : theme.textSecondary

    horizontalPadding: (kind === "text" ? 10 : 14) - (compact ? 3 : 0)
    spacing: 6

    background: Rectangle {
        implicitHeight: button.compact ? 28 : 32
        radius: button.filled ? 9 : 6
        color: !button.enabled ? (button.filled ? theme.borderStrong : "transparent")
             : button.filled ? theme.filled(button.accent, button.accentText, button.hovered,
                                            button.visualFocus, button.down)
             : button.kind === "text" ? theme.overlay(button.accent, button.hovered,
                                                      button.visualFocus, button.down)
             : button.hovered || button.down ? theme.surfaceHover : "transparent"
        border.width: button.visualFocus ? 2 : button.kind === "outlined" ? 1 : 0
        border.color: !button.enabled ? theme.border
                    : button.visualFocus ? (button.filled ? Qt.tint(color, theme.alpha(button.accentText, 0.55))
                                                          : theme.focusRing)
                    : button.hovered ? theme.textMuted : theme.borderStrong
    }

    contentItem: Item {
        implicitWidth: (mark.active ? mark.width + button.spacing : 0) + label.implicitWidth
        implicitHeight: label.implicitHeight

        Row {
            anchors.centerIn: parent
            spacing: button.spacing

            Loader {
                id: mark
                anchors.verticalCenter: parent.verticalCenter
                active: button.busy || button.iconName !== ""
                visible: active
                sourceComponent: button.busy ? ring : picture
            }
            TsText {
                id: label
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(Math.ceil(implicitWidth), button.availableWidth
                                - (mark.active ? mark.width + button.spacing : 0))
                text: button.text
                textStyle: button.compact ? theme.labelMedium : theme.labelLarge
                font.weight: button.filled ? Font.Bold : textStyle.weight
                color: button.foreground
                Accessible.ignored: true
            }
        }
    }

    Component {
        id: picture
        Icon { name: button.iconName; size: 16; color: button.foreground }
    }
    Component {
        id: ring
        ProgressRing { size: 16; color: button.foreground; track: "transparent" }
    }
}
