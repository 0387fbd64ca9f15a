import QtQuick 2.15
import QtQuick.Layouts 1.15

// Rows under a small title, if it has one.
ColumnLayout {
    id: section

    property string title
    default property alias content: rows.data

    Layout.fillWidth: true
    spacing: 0

    TsText {
        Layout.fillWidth: true
        Layout.bottomMargin: 12
        visible: text !== ""
        text: section.title
        textStyle: theme.labelSmall
        font.letterSpacing: 1
        Accessible.role: Accessible.Heading
    }
    ColumnLayout {
        id: rows
        Layout.fillWidth: true
        Layout.bottomMargin: 24
        spacing: 0
    }
}
