import QtQuick 2.15
import QtQuick.Layouts 1.15
import ".."

// Every shared control, once at least.
TsScrollView {
    id: gallery

    property bool on: true
    property int size: 2
    property string name: "Work"
    property string chosen

    objectName: "gallery"
    horizontalPadding: 24
    spacing: 12

    PageHeader {
        Layout.leftMargin: -24
        Layout.rightMargin: -24
        title: "Controls"
        subtitle: "3 drives · 2 mounted"
        backKey: "back"

        IconButton { objectName: "refresh"; iconName: "refresh"; iconSize: 20; tooltip: "Refresh list" }
        TsTextField { objectName: "search"; Layout.leftMargin: 8; iconName: "search"; hint: "Search drives" }
    }
    Repeater {
        model: ["on", "off"]

        RowLayout {
            enabled: index === 0
            spacing: 8

            TsButton { objectName: modelData + ".filled"; kind: "filled"; text: "Add drive"; iconName: "add" }
            TsButton { objectName: modelData + ".danger"; kind: "danger"; text: "Delete" }
            TsButton { objectName: modelData + ".outlined"; text: "Browse"; tooltip: "<b>Why</b>" }
            TsButton { objectName: modelData + ".text"; kind: "text"; text: "Cancel" }
            TsButton { objectName: modelData + ".compact"; compact: true; text: "Unmount" }
            TsButton { objectName: modelData + ".busy"; kind: "filled"; compact: true; busy: true; text: "Mount" }
            TsSwitch { objectName: modelData + ".switch"; value: gallery.on; onEdited: gallery.on = value }
            TsSwitch { objectName: modelData + ".stuck" }
            TsCheckRow { objectName: modelData + ".check"; value: gallery.on; text: "Remember" }
            TsRadioRow { objectName: modelData + ".radio"; value: gallery.on; text: "Skip"; hint: "safe" }
            TsDropdown {
                objectName: modelData + ".size"
                value: gallery.size
                items: Array.from({ length: 30 }, (_, i) => ({ value: i + 1, label: i + 1 + " GB" }))
                onEdited: gallery.size = value
            }
            TsMenuAnchor {
                id: anchor
                menuKey: "menu"
                entries: [
                    { key: "menu.edit", label: "Edit", icon: "tune" },
                    { key: "menu.copy", label: "Duplicate", icon: "copy_all", disabled: true, tooltip: "Locked" },
                    { key: "menu.delete", label: "Delete", icon: "delete_outline", danger: true, startsGroup: true }
                ]
                onChosen: gallery.chosen = entry.key

                IconButton { objectName: modelData + ".more"; iconName: "more_vert"; onClicked: anchor.toggle() }
            }
        }
    }
    RowLayout {
        spacing: 24

        TsFormSection {
            Layout.preferredWidth: 3
            Layout.alignment: Qt.AlignTop
            title: "CONNECTION"

            TsFormRow {
                objectName: "row"
                label: "Name"

                TsTextField {
                    objectName: "name"
                    Layout.fillWidth: true
                    value: gallery.name
                    onEdited: gallery.name = text
                }
            }
            TsFormRow {
                label: "Password"

                TsTextField { objectName: "password"; Layout.fillWidth: true; secret: true; value: "secret" }
            }
            TsFormRow {
                label: "A label that is far too long for its column of 158 points, by far"
                lockMessage: "Set by your team"

                TsTextField { Layout.fillWidth: true; enabled: false; value: "dav.example.org" }
            }
            TsTextField {
                objectName: "wrong"
                Layout.fillWidth: true
                label: "Name"
                value: "a/b"
                error: "A name cannot contain “/”."
            }
        }
        ColumnLayout {
            Layout.preferredWidth: 2
            Layout.alignment: Qt.AlignTop
            spacing: 12

            NoticeBox {
                Layout.fillWidth: true
                text: "Could not refresh the list. Showing the drives from the last successful read."
                actionLabel: "Try again"
                actionKey: "retry"
            }
            RowLayout {
                spacing: 12

                ProgressRing { objectName: "ring" }
                ProgressRing { size: 16; fraction: 0.7 }
                TsProgressBar { Layout.fillWidth: true; fraction: 0.4 }
                TsBadge { text: "BETA" }
                TsNodeTooltip { tooltip: "No logo"; Logo { source: "" } }
            }
            TsListTile { objectName: "tile"; Layout.fillWidth: true; iconName: "folder"; text: "Photos"; subtitle: "12 items"; selected: true }
            TsText {
                objectName: "markup"
                Layout.fillWidth: true
                text: "<img src='http://127.0.0.1:1/x.png'><b>A file's name</b> that is far too long to be shown whole"
                textStyle: theme.mono(theme.bodySmall)
            }
        }
    }
    SectionHeader { text: "Not mounted 2" }
    RowLayout {
        TsListView {
            objectName: "list"
            Layout.fillWidth: true
            Layout.preferredHeight: 200
            model: 1000
            delegate: TsText { objectName: "list." + index; width: ListView.view.width; text: "Row " + index }
        }
        EmptyState {
            Layout.fillWidth: true
            Layout.preferredHeight: 200
            iconName: "storage"
            title: "No drives yet"
            text: "Add a cloud storage and use it like a drive on this computer."

            TsButton { objectName: "last"; Layout.alignment: Qt.AlignHCenter; kind: "filled"; text: "Add drive" }
        }
    }
}
