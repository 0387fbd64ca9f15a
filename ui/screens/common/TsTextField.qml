import QtQuick 2.15
import QtQuick.Templates 2.15 as T

// A line of input. Bind `value` and pass `edited` on; or leave both, and read `text`.
// Children, such as IconButtons, stand at its end.
FocusScope {
    id: field

    property string value
    readonly property alias text: input.text
    property string label  // Above the box.
    property string hint   // In the empty box.
    property string error  // Below the box, which turns red.
    property bool invalid: error !== ""
    property string iconName
    property bool secret: false
    property bool revealed: false
    property bool revealable: secret  // Its button has the field's key and ".reveal".
    property bool leftToRight: secret  // For paths and addresses too.
    property alias readOnly: input.readOnly
    property alias maximumLength: input.maximumLength
    property alias validator: input.validator
    property alias input: input
    property alias revealButton: reveal
    property alias errorLabel: errorLabel
    default property alias actions: own.data

    signal edited(string text)
    signal accepted()
    signal editingFinished()

    function selectAll() { input.selectAll() }
    // Undo would bring back a text that may not be shown. Only a new text clears what it knows.
    function forget() {
        input.text = " "
        input.text = ""
    }

    implicitWidth: 240
    implicitHeight: column.implicitHeight
    // Only a real difference: setting the text moves the cursor.
    onValueChanged: if (input.text !== value) input.text = value

    Column {
        id: column
        width: parent.width
        spacing: 4

        TsText {
            visible: field.label !== ""
            width: parent.width
            text: field.label
            textStyle: theme.labelMedium
            color: input.activeFocus ? theme.brand : theme.textMuted
            Accessible.ignored: true
        }

        T.TextField {
            id: input

            readonly property bool mirrored: field.LayoutMirroring.enabled
            readonly property int before: field.iconName ? 34 : 12
            readonly property int after: Math.max(12, actions.width + 6)

            width: parent.width
            height: 36
            focus: true
            leftPadding: mirrored ? after : before
            rightPadding: mirrored ? before : after
            LayoutMirroring.enabled: false  // Qt would not lay the text out anew when that changes.
            horizontalAlignment: mirrored && !field.leftToRight ? TextInput.AlignRight
                                                                : TextInput.AlignLeft
            verticalAlignment: TextInput.AlignVCenter
            hoverEnabled: true
            selectByMouse: true
            persistentSelection: editMenu.active
            echoMode: field.secret && !field.revealed ? TextInput.Password : TextInput.Normal
            passwordCharacter: "•"
            inputMethodHints: field.secret ? Qt.ImhSensitiveData | Qt.ImhNoPredictiveText : 0
            font.family: theme.bodyMedium.family
            font.pixelSize: theme.bodyMedium.size
            color: enabled ? theme.textPrimary : theme.textMuted
            selectionColor: theme.focusRing
            selectedTextColor: theme.textPrimary
            Accessible.name: field.label || field.hint || field.Accessible.name
            Accessible.description: field.error

            onTextEdited: {
                if (text === "" && field.secret && !field.revealable) forget()
                field.edited(text)
            }
            onAccepted: field.accepted()
            onEditingFinished: field.editingFinished()
            onReleased: if (event.button === Qt.RightButton) {
                editMenu.active = true
                editMenu.item.popup(event.x, event.y)
            }

            background: Rectangle {
                radius: 9
                color: input.hovered && input.enabled && !input.activeFocus ? theme.surfaceHover
                                                                            : theme.surface
                border.width: input.activeFocus ? 2 : 1
                border.color: field.invalid && input.enabled ? theme.danger
                            : input.activeFocus ? theme.focusRing : theme.border
            }

            Icon {
                anchors { left: parent.left; leftMargin: 11; verticalCenter: parent.verticalCenter }
                visible: field.iconName !== ""
                name: field.iconName
                size: 16
                color: theme.textMuted
            }
            TsText {
                anchors { fill: parent; leftMargin: input.before; rightMargin: input.after }
                visible: input.length === 0 && input.preeditText === ""
                text: field.hint
                color: theme.textMuted
                Accessible.ignored: true
            }
            Loader {
                id: editMenu
                active: false
                sourceComponent: EditMenu {
                    editor: input
                    onClosed: Qt.callLater(() => editMenu.active = false)
                }
            }
        }

        TsText {
            id: errorLabel
            visible: field.error !== ""
            width: parent.width
            text: field.error
            textStyle: theme.labelMedium
            color: theme.danger
            lines: 3
        }
    }

    // Beside the input and not in it: screen readers don't look into a text field.
    Row {
        id: actions
        anchors { right: parent.right; rightMargin: 4 }
        y: input.y + (input.height - height) / 2

        Row { id: own; anchors.verticalCenter: parent.verticalCenter }
        TsRevealButton {
            id: reveal
            objectName: field.objectName + ".reveal"
            visible: field.revealable
            revealed: field.revealed
            onClicked: field.revealed = !field.revealed
        }
    }
}
