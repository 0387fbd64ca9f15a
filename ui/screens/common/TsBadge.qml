import QtQuick 2.15
import QtQuick.Layouts 1.15

// A small pill with a word, and perhaps an icon.
Rectangle {
    property alias text: label.text
    property alias label: label
    property alias iconName: icon.name
    property alias iconColor: icon.color

    implicitWidth: Math.ceil(row.implicitWidth) + 16
    implicitHeight: row.implicitHeight + 8
    radius: 6
    color: theme.surfaceHover
    border.color: theme.border

    RowLayout {
        id: row
        anchors { fill: parent; leftMargin: 8; rightMargin: 8 }
        spacing: 4

        Icon { id: icon; visible: name !== ""; size: 12 }
        TsText { id: label; Layout.fillWidth: true; textStyle: theme.labelSmall }
    }
}
