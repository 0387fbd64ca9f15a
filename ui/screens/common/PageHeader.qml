import QtQuick 2.15
import QtQuick.Layouts 1.15

// The head of a page: its title, after a back arrow when it has a `backKey`. Children follow it.
Item {
    id: header

    property alias title: label.text
    property alias subtitle: summary.text
    property alias subtitleKey: summary.objectName
    property alias backKey: arrow.objectName
    readonly property int titleWidth: Math.ceil(Math.max(label.implicitWidth, summary.implicitWidth))
    default property alias actions: row.data

    signal back()

    Layout.fillWidth: true
    implicitHeight: 68

    RowLayout {
        id: row
        anchors { fill: parent; leftMargin: 24; rightMargin: 24; topMargin: 20; bottomMargin: 12 }
        spacing: 0

        IconButton {
            id: arrow
            Layout.leftMargin: -6
            Layout.rightMargin: 6
            visible: objectName !== ""
            iconName: "arrow_back"
            tooltip: l10n.commonBack
            onClicked: header.back()
        }
        Item {
            id: titles

            // The summary moves below the title when there is no room beside it.
            readonly property bool stacked: summary.visible
                                            && label.width + 12 + summary.implicitWidth > width

            Layout.fillWidth: true
            Layout.fillHeight: true

            TsText {
                id: label
                anchors.left: parent.left
                y: titles.stacked ? -4 : Math.round((titles.height - height) / 2)
                width: Math.min(Math.ceil(implicitWidth), parent.width)
                textStyle: theme.titleLarge
                Accessible.role: Accessible.Heading
            }
            TsText {
                id: summary
                anchors { left: parent.left; right: parent.right; baseline: label.baseline }
                anchors.leftMargin: titles.stacked ? 0 : label.width + 12
                anchors.baselineOffset: titles.stacked ? 18 : 0
                visible: text !== ""
                textStyle: theme.bodySmall
            }
        }
    }
}
