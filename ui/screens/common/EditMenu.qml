import QtQuick 2.15

// What a right click in a text field offers.
TsMenu {
    id: menu

    property Item editor
    readonly property bool copyable: editor.selectedText !== "" && editor.echoMode === TextInput.Normal

    TsMenuItem {
        objectName: "field.cut"
        text: l10n.fieldCut
        enabled: menu.copyable && !menu.editor.readOnly
        onTriggered: menu.editor.cut()
    }
    TsMenuItem {
        objectName: "field.copy"
        text: l10n.fieldCopy
        enabled: menu.copyable
        onTriggered: menu.editor.copy()
    }
    TsMenuItem {
        objectName: "field.paste"
        text: l10n.fieldPaste
        enabled: menu.editor.canPaste
        onTriggered: menu.editor.paste()
    }
}
