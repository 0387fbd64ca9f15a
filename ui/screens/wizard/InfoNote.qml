import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A remark in small type, after an information symbol.
RowLayout {
    property alias text: label.text

    Layout.fillWidth: true
    spacing: 8

    Icon {
        Layout.alignment: Qt.AlignTop
        Layout.preferredHeight: label.lineHeight
        name: "info_outline"
        size: 15
        color: theme.textMuted
    }

    TsText { id: label; Layout.fillWidth: true; textStyle: theme.bodySmall; lines: 0 }
}
