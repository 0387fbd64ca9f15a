import QtQuick 2.15
import QtQuick.Layouts 1.15

// One of several choices: `value` says whether it is the chosen one, `clicked` asks for it.
Toggle {
    id: row

    property string hint

    verticalPadding: 6
    Accessible.role: Accessible.RadioButton
    Accessible.description: hint

    contentItem: RowLayout {
        spacing: 0

        ChoiceMark { round: true; value: row.value; focused: row.visualFocus }
        TsText {
            Layout.leftMargin: 10
            Layout.fillWidth: true
            Layout.maximumWidth: Math.ceil(implicitWidth)
            text: row.text
            color: row.enabled ? theme.textPrimary : theme.textMuted
            Accessible.ignored: true
        }
        TsText {
            Layout.leftMargin: 8
            Layout.fillWidth: true
            text: row.hint ? "— " + row.hint : ""
            textStyle: theme.bodySmall
            Accessible.ignored: true
        }
    }
}
