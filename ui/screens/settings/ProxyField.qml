import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A row of the proxy page with its text field.
SettingsRow {
    id: row

    property alias key: field.objectName
    property alias value: field.value
    property alias secret: field.secret
    property alias placeholder: field.hint
    property alias actions: field.actions

    signal typed(string text)
    signal committed()

    compactLabel: true

    TsTextField {
        id: field
        Layout.fillWidth: true
        leftToRight: true
        Accessible.name: row.label
        // Later: a field also loses the focus in the midst of the change that disables it.
        onEditingFinished: Qt.callLater(row.committed)
        onEdited: {
            row.typed(text)
            // The value may have stayed as it was, as a port's does for a letter.
            if (input.text !== value) input.text = value
        }
    }
}
