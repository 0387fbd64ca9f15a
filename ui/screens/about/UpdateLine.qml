import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The result of the check.
TsCard {
    id: box

    required property var line
    readonly property color tone: line.offer ? theme.warning : theme.success

    signal download()

    objectName: line.key
    visible: line.key !== ""
    implicitHeight: Math.max(44, row.implicitHeight + 16)
    radius: 9
    border.color: tone

    RowLayout {
        id: row
        anchors { fill: parent; leftMargin: 12; rightMargin: 8 }
        spacing: 8

        Icon { name: box.line.offer ? "arrow_upward" : "check"; size: 16; color: box.tone }
        TsText {
            Layout.fillWidth: true
            Layout.maximumWidth: Math.ceil(implicitWidth)
            text: box.line.text
            lines: 2
        }
        TsBadge { text: l10n.aboutReleaseBeta; visible: box.line.beta }
        Item { Layout.fillWidth: true }
        TsButton {
            objectName: "about.download"
            visible: box.line.offer
            kind: "filled"
            compact: true
            text: l10n.aboutDownload
            onClicked: box.download()
        }
    }
}
