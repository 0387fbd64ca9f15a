import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The storage's folders as a tree. Its `vm` is a FolderPickerModel.
Item {
    id: picker

    required property QtObject vm

    ProgressRing {
        objectName: "driveAdd.folder.loading"
        anchors.centerIn: parent
        visible: picker.vm.loading
    }

    TsText {
        objectName: "driveAdd.folder.error"
        anchors { fill: parent; margins: 24 }
        visible: picker.vm.failed
        text: l10n.driveAddSchemaFailed
        color: theme.textSecondary
        horizontalAlignment: Text.AlignHCenter
        lines: 0
    }

    TsListView {
        id: tree

        objectName: "driveAdd.folder.tree"
        anchors.fill: parent
        visible: !picker.vm.loading && !picker.vm.failed
        topMargin: 12
        bottomMargin: 12
        model: picker.vm.rows

        delegate: Pressable {
            id: line

            required property var row

            objectName: "driveAdd.folder.row." + row.id
            width: tree.width
            height: 34
            leftInset: 16
            rightInset: 16
            horizontalPadding: 20
            text: row.name
            Accessible.role: Accessible.TreeItem
            Accessible.selected: row.selected
            onClicked: picker.vm.select(row.key)

            background: Rectangle {
                radius: 6
                color: line.row.selected ? theme.brandSoft : line.hovered ? theme.surfaceHover : "transparent"
                border.width: line.visualFocus ? 2 : 0
                border.color: theme.focusRing
            }

            contentItem: RowLayout {
                spacing: 6

                Item {
                    Layout.leftMargin: 20 * line.row.depth
                    implicitWidth: 26
                    implicitHeight: 26

                    ProgressRing {
                        objectName: "driveAdd.folder.spinner." + line.row.id
                        anchors.centerIn: parent
                        visible: line.row.loading
                        size: 14
                    }

                    IconButton {
                        objectName: "driveAdd.folder.toggle." + line.row.id
                        visible: !line.row.loading && !line.row.childless
                        size: 26
                        iconName: line.row.expanded ? "expand_more" : "chevron_right"
                        Accessible.name: line.row.name
                        Accessible.checkable: true
                        Accessible.checked: line.row.expanded
                        onClicked: picker.vm.toggle(line.row.key)
                    }
                }

                Icon { name: "folder"; color: line.row.selected ? theme.brand : theme.textMuted }

                TsText {
                    Layout.fillWidth: true
                    Layout.leftMargin: 2
                    text: line.row.name
                    color: line.row.selected ? theme.brand : theme.textPrimary
                    Accessible.ignored: true
                }
            }
        }
    }
}
