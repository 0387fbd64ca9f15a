import QtQuick 2.15

// What a right click in a text field offers.
TsMenu {
    id: menu

    property Item editor
    readonly property bool copyable: editor.selectedText !== "" && editor.echoMode === TextInput.Normal

    TsMenuItem {
        objectName: "field.cut"
        text: toolkit.texts.cut
        enabled: menu.copyable && !menu.editor.readOnly
        onTriggered: menu.editor.cut()
    }
    TsMenuItem {
        objectName: "field.copy"
        text: toolkit.texts.copy
        enabled: menu.copyable
        onTriggered: menu.editor.copy()
    }
    TsMenuItem {
        objectName: "field.paste"
        text: toolkit.texts.paste
        enabled: menu.editor.canPaste
        onTriggered: menu.editor.paste()
    }
}
