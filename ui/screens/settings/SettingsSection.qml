import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A box of SettingsRows under a small title. `note` stands directly below the box.
TsFormSection {
    id: section

    property alias description: description.text
    property alias note: below.data
    default property alias rows: column.data

    content: [
        TsCard {
            Layout.fillWidth: true
            implicitHeight: column.implicitHeight
            radius: 9

            TsColumn {
                id: column
                anchors { left: parent.left; right: parent.right; leftMargin: 14; rightMargin: 14 }

                TsText {
                    id: description
                    Layout.fillWidth: true
                    Layout.topMargin: 12
                    Layout.bottomMargin: 12
                    visible: text !== ""
                    textStyle: theme.bodySmall
                    lines: 0
                }
            }
        },
        ColumnLayout { id: below; spacing: 0 }
    ]
}
