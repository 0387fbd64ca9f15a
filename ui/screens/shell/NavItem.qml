import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

Pressable {
    id: control

    required property var item  // A RailItem.
    readonly property color foreground: item.selected ? theme.brand : theme.textSecondary

    objectName: item.key
    text: item.label
    implicitHeight: 36
    horizontalPadding: 11
    Accessible.role: Accessible.PageTab
    Accessible.selected: item.selected

    background: Rectangle {
        radius: 9
        color: control.item.selected ? theme.brandSoft
             : control.hovered || control.down ? theme.surfaceHover : "transparent"
        border.width: control.visualFocus ? 2 : 0
        border.color: theme.focusRing
    }

    contentItem: RowLayout {
        spacing: 11

        Icon { name: control.item.icon; color: control.foreground }
        TsText {
            Layout.fillWidth: true
            text: control.text
            fontSizeMode: Text.HorizontalFit
            minimumPixelSize: 11
            font.weight: control.item.selected ? Font.DemiBold : Font.Medium
            color: control.foreground
            Accessible.ignored: true
        }
        TsText {
            objectName: control.item.key + ".badge"
            visible: text !== ""
            text: control.item.badge
            textStyle: theme.labelSmall
            font.letterSpacing: 0
            color: control.item.selected ? theme.brand : theme.textMuted
        }
    }
}
