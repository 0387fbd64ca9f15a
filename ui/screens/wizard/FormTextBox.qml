import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A text box for a value that the form may write in another way than it was typed. It keeps the
// user's text while it has the focus, and takes `shown` when that goes.
Item {
    id: box

    property alias key: field.objectName
    property string name  // For screen readers.
    property string shown
    property alias editable: field.enabled
    property alias hint: field.hint
    property alias error: field.error
    property alias secret: field.secret
    property bool revealable: secret
    property alias leftToRight: field.leftToRight
    property alias input: field.input

    signal edited(string text)
    signal completed(string text)

    function show() { if (input.text !== shown) input.text = shown }
    function takeFocus() {
        input.forceActiveFocus()
        input.selectAll()
    }

    implicitWidth: field.implicitWidth
    implicitHeight: field.implicitHeight
    onShownChanged: if (!input.activeFocus) show()

    TsTextField {
        id: field
        width: parent.width
        revealable: box.revealable && enabled
        Accessible.name: box.name
        onEdited: box.edited(text)
        onActiveFocusChanged: if (!activeFocus) {
            box.completed(text)
            box.show()
        }
    }

    // A secret that can't be changed may still be read.
    TsRevealButton {
        objectName: box.key + ".reveal"
        anchors { right: parent.right; rightMargin: 4 }
        y: 4
        visible: box.revealable && !field.enabled
        revealed: field.revealed
        Accessible.ignored: true
        onClicked: field.revealed = !field.revealed
    }
}
