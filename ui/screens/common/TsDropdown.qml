import QtQuick 2.15
import QtQuick.Layouts 1.15

// One value out of `items`, each with a `value` and a `label`. It never changes `value` itself.
// An item's control key is its `key`, or else the drop-down's, a dot and the value.
TsMenuAnchor {
    id: dropdown

    property var value
    property var items: []
    readonly property string text: {
        const item = items.find(item => item.value === value)
        return item ? item.label : ""
    }

    signal edited(var value)

    atEnd: false
    maximumMenuHeight: 303  // Half an entry shows that there are more.
    startIndex: entries.findIndex(entry => entry.selected)
    entries: items.map(item => ({
        key: item.key || objectName + "." + item.value, label: item.label, value: item.value,
        icon: "check", radio: true, selected: item.value === value
    }))
    onChosen: edited(entry.value)
    onEnabledChanged: if (!enabled) close()

    Pressable {
        id: button

        anchors { left: parent.left; verticalCenter: parent.verticalCenter }
        width: Math.min(implicitWidth, parent.width)
        horizontalPadding: 10
        text: dropdown.text
        Accessible.role: Accessible.ComboBox
        onClicked: dropdown.toggle()

        background: Rectangle {
            implicitHeight: 32
            radius: 6
            color: theme.overlay(theme.brand, button.enabled && button.hovered || dropdown.opened,
                                 button.visualFocus, button.down)
            border.width: button.visualFocus ? 2 : 0
            border.color: theme.focusRing
        }

        contentItem: RowLayout {
            spacing: 4

            TsText {
                Layout.fillWidth: true
                text: dropdown.text
                textStyle: theme.labelLarge
                color: enabled ? theme.textPrimary : theme.textMuted
                Accessible.ignored: true
            }
            Icon {
                name: "expand_more"
                size: 16
                color: enabled ? theme.textSecondary : theme.textMuted
            }
        }
    }
}
