import QtQuick 2.15

// A button (its child, which calls toggle()) with a menu made from a list of MenuEntry
// (menu_entry.h). The menu exists only while it is open, so a row can afford one.
Item {
    id: anchor

    property var entries: []
    property string menuKey
    property bool atEnd: true
    property real maximumMenuHeight: Infinity
    property int startIndex: -1  // The entry that is in sight and marked at first.
    property bool modal: true  // Else whoever has this takes the clicks beside the open menu.
    readonly property bool opened: loader.item !== null && loader.item.visible
    default property alias content: holder.data

    signal chosen(var entry)
    signal closed()

    function toggle() {
        loader.active = true
        loader.item.toggle(atEnd)
    }
    // At a place of this item, as for a right click.
    function popup(x, y) {
        loader.active = true
        loader.item.popup(x, y)
    }
    function close() { if (loader.item) loader.item.close() }

    implicitWidth: holder.children.length ? holder.children[0].implicitWidth : 0
    implicitHeight: holder.children.length ? holder.children[0].implicitHeight : 0
    Accessible.role: Accessible.Grouping

    Item { id: holder; anchors.fill: parent }

    Loader {
        id: loader
        active: false

        sourceComponent: TsMenu {
            objectName: anchor.menuKey
            parent: anchor
            maximumHeight: anchor.maximumMenuHeight
            modal: anchor.modal
            onOpened: currentIndex = anchor.startIndex
            onClosed: {
                anchor.closed()
                release.start()
            }

            // By number, so that a new list doesn't replace the entry under the pointer.
            Repeater {
                model: anchor.entries.length

                TsMenuItem {
                    required property int index
                    readonly property var entry: anchor.entries[index] || {}

                    objectName: entry.key || ""
                    text: entry.label || ""
                    iconName: entry.icon || ""
                    iconColor: entry.radio ? (entry.selected ? theme.brand : "transparent")
                             : !enabled || danger ? foreground : theme.textSecondary
                    danger: Boolean(entry.danger)
                    startsGroup: index > 0 && Boolean(entry.startsGroup)
                    enabled: !entry.disabled
                    tooltip: entry.tooltip || ""
                    Accessible.checked: Boolean(entry.selected)
                    onTriggered: {
                        // Closed first: a choice may take its own entry away, and the menu would stay.
                        const choice = entry
                        anchor.close()
                        anchor.chosen(choice)
                    }
                }
            }
        }
    }

    // Not at once: the menu is still delivering the click.
    Timer {
        id: release
        interval: 0
        onTriggered: loader.active = anchor.opened
    }
}
