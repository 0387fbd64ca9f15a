import QtQuick 2.15
import "../common"

// The eight colours that a drive may have.
Flow {
    id: swatches

    property string value

    signal edited(string value)

    spacing: 4

    Repeater {
        model: [
            { name: "blue", label: l10n.driveColorBlue, color: "#0079BF" },
            { name: "yellow", label: l10n.driveColorYellow, color: "#D29034" },
            { name: "green", label: l10n.driveColorGreen, color: "#519839" },
            { name: "brown", label: l10n.driveColorBrown, color: "#B04632" },
            { name: "purple", label: l10n.driveColorPurple, color: "#89609E" },
            { name: "pink", label: l10n.driveColorPink, color: "#CD5A91" },
            { name: "lightgreen", label: l10n.driveColorLightGreen, color: "#4BBF6B" },
            { name: "lightblue", label: l10n.driveColorLightBlue, color: "#00AECC" }
        ]

        Toggle {
            id: swatch

            required property var modelData

            objectName: "driveAdd.color." + modelData.name
            value: swatches.value === modelData.name
            tooltip: modelData.label
            opacity: enabled ? 1 : 0.4
            Accessible.role: Accessible.RadioButton
            onClicked: swatches.edited(modelData.name)

            HoverHandler { enabled: swatch.enabled; cursorShape: Qt.PointingHandCursor }

            background: Rectangle {
                implicitWidth: 32
                implicitHeight: 32
                radius: 16
                color: swatch.visualFocus ? theme.focusRing : "transparent"
                border.width: 2
                border.color: swatch.value ? swatch.modelData.color
                            : theme.alpha(theme.borderStrong, swatch.enabled && swatch.hovered ? 1 : 0)

                Behavior on border.color { ColorAnimation { duration: 140 } }

                Rectangle {
                    anchors { fill: parent; margins: 5 }
                    radius: width / 2
                    color: swatch.modelData.color
                }
            }
        }
    }
}
