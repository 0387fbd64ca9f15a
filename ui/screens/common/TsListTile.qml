import QtQuick 2.15
import QtQuick.Layouts 1.15

// A line of a list that is clicked: icon, title (`text`), subtitle. Children stand at its end.
Pressable {
    id: tile

    property string iconName
    property string subtitle
    property bool selected: false
    default property alias trailing: row.data

    horizontalPadding: 12
    verticalPadding: 8
    Accessible.role: Accessible.ListItem
    Accessible.selected: selected

    background: Rectangle {
        radius: 9
        color: tile.selected ? theme.brandSoft
             : tile.enabled && (tile.hovered || tile.down) ? theme.surfaceHover : "transparent"
        border.width: tile.visualFocus ? 2 : 0
        border.color: theme.focusRing
    }

    contentItem: RowLayout {
        id: row
        spacing: 10

        Icon {
            visible: name !== ""
            name: tile.iconName
            color: tile.selected ? theme.brand : theme.textSecondary
        }
        ColumnLayout {
            spacing: 0

            TsText {
                Layout.fillWidth: true
                text: tile.text
                color: !enabled ? theme.textMuted : tile.selected ? theme.brand : theme.textPrimary
                Accessible.ignored: true
            }
            TsText {
                Layout.fillWidth: true
                visible: text !== ""
                text: tile.subtitle
                textStyle: theme.bodySmall
            }
        }
    }
}
