import QtQuick 2.15
import QtQuick.Layouts 1.15

// A check box with its label in `text`, or without one.
Toggle {
    id: row

    property alias partial: mark.partial
    property alias textStyle: label.textStyle

    verticalPadding: 6

    contentItem: RowLayout {
        spacing: 10

        ChoiceMark { id: mark; value: row.value; focused: row.visualFocus }
        TsText {
            id: label
            Layout.fillWidth: true
            visible: text !== ""
            text: row.text
            lines: 2
            color: row.enabled ? theme[textStyle.tone] : theme.textMuted
            Accessible.ignored: true
        }
    }
}
