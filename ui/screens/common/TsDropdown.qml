import QtQuick 2.15
import QtQuick.Layouts 1.15

// One value out of `items`, each with a `value` and a `label`. It never changes `value` itself.
// An item's control key is its `key`, or else the drop-down's, a dot and the value.
TsMenuAnchor {
    id: dropdown

    property var value
    property var items: []
    property bool framed: false  // As wide as it may be, and drawn like a text field.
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
        width: dropdown.framed ? parent.width : Math.min(implicitWidth, parent.width)
        horizontalPadding: dropdown.framed ? 12 : 10
        text: dropdown.text
        Accessible.role: Accessible.ComboBox
        onClicked: dropdown.toggle()

        background: Rectangle {
            implicitHeight: dropdown.framed ? 36 : 32
            radius: dropdown.framed ? 9 : 6
            color: dropdown.framed ? (button.enabled && button.hovered ? theme.surfaceHover : theme.surface)
                 : theme.overlay(theme.brand, button.enabled && button.hovered || dropdown.opened,
                                 button.visualFocus, button.down)
            border.width: button.visualFocus ? 2 : dropdown.framed ? 1 : 0
            border.color: button.visualFocus ? theme.focusRing : theme.border
        }

        contentItem: RowLayout {
            spacing: 4

            TsText {
                Layout.fillWidth: true
                text: dropdown.text
                textStyle: dropdown.framed ? theme.bodyMedium : theme.labelLarge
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
