import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

Rectangle {
    property alias text: label.text

    Layout.fillWidth: true
    implicitHeight: 32
    radius: 6
    color: theme.canvas
    border.color: theme.border

    TsText {
        id: label
        anchors { fill: parent; leftMargin: 10; rightMargin: 10 }
        textStyle: theme.mono(theme.bodySmall)
        color: enabled ? theme.textSecondary : theme.textMuted
        elide: Text.ElideMiddle
    }
}
