import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Its columns are those of BrowseRow.
Item {
    id: head

    required property QtObject vm

    component Cell: Pressable {
        id: cell

        required property QtObject vm
        property string field
        property bool atEnd: true
        readonly property bool sorted: vm.view.sortField === field

        objectName: "browse.table.head." + field
        Layout.fillHeight: true
        Accessible.role: Accessible.ColumnHeader
        onClicked: vm.sortBy(field)

        contentItem: RowLayout {
            spacing: 4

            Item { Layout.fillWidth: true; visible: cell.atEnd }
            TsText {
                id: label
                Layout.fillWidth: true
                Layout.maximumWidth: Math.ceil(implicitWidth)
                text: cell.text
                textStyle: theme.labelSmall
                font.weight: Font.DemiBold
                font.underline: cell.visualFocus
                color: cell.sorted || cell.hovered ? theme.textPrimary : theme.textMuted
                Accessible.ignored: true
            }
            Icon {
                visible: cell.sorted
                name: cell.vm.view.ascending ? "arrow_upward" : "arrow_downward"
                size: 12
                color: label.color
            }
            Item { Layout.fillWidth: true; visible: !cell.atEnd }
        }
    }

    implicitHeight: 36

    RowLayout {
        anchors { fill: parent; leftMargin: 16; rightMargin: 46 }
        spacing: 0

        TsCheckRow {
            objectName: "browse.table.selectAll"
            Layout.preferredWidth: 16
            Layout.rightMargin: 12
            enabled: !head.vm.view.empty
            value: head.vm.view.allSelected
            partial: head.vm.view.someSelected
            tooltip: value ? l10n.browseClearSelectionTooltip : l10n.browseSelectAllTooltip
            onEdited: head.vm.run("toggleAll")
        }
        Cell { Layout.fillWidth: true; vm: head.vm; field: "name"; text: l10n.browseColumnName; atEnd: false }
        Cell { Layout.preferredWidth: 110; vm: head.vm; field: "size"; text: l10n.browseColumnSize }
        Cell {
            Layout.preferredWidth: 150
            visible: head.width >= 480
            vm: head.vm
            field: "modified"
            text: l10n.browseColumnModified
        }
    }
    Divider { anchors { left: parent.left; right: parent.right; bottom: parent.bottom } }
}
