import QtQuick 2.15
import QtQuick.Layouts 1.15
import Tessara 1.0
import "../common"

Rectangle {
    id: rail

    required property QtObject vm

    width: 196
    color: theme.surface

    Divider { anchors.right: parent.right; height: parent.height }

    ColumnLayout {
        anchors { fill: parent; leftMargin: 10; rightMargin: 11; bottomMargin: 10 }
        spacing: 2

        RowLayout {
            Layout.leftMargin: 8
            Layout.topMargin: 26
            Layout.bottomMargin: 18
            spacing: 9

            Logo { source: rail.vm.logo; productName: rail.vm.productName }
            TsText {
                Layout.fillWidth: true
                text: rail.vm.productName
                textStyle: theme.titleMedium
            }
        }

        Repeater {
            model: rail.vm.railItems

            ColumnLayout {
                required property var row

                spacing: 0

                Divider {
                    Layout.fillWidth: true
                    Layout.margins: 8
                    Layout.topMargin: 6
                    visible: row.separated
                }
                NavItem {
                    Layout.fillWidth: true
                    item: row
                    onClicked: rail.vm.go(row.destination)
                }
            }
        }

        Item { Layout.fillHeight: true }

        ScreenLoader {
            Layout.fillWidth: true
            screen: rail.vm.accountTile
        }
    }
}
