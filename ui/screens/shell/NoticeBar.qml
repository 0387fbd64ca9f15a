import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

Rectangle {
    id: bar

    required property var notice  // A NoticeView.

    signal acted()
    signal closed()

    objectName: notice.key
    visible: notice.shown
    implicitWidth: Math.ceil(row.implicitWidth) + 28
    implicitHeight: row.implicitHeight + 24
    radius: 9
    color: theme.surfaceRaised
    border.color: theme.borderStrong
    Accessible.role: Accessible.AlertMessage
    Accessible.name: notice.text

    MouseArea { anchors.fill: parent; acceptedButtons: Qt.AllButtons }  // Not for what lies below.

    RowLayout {
        id: row
        x: 14
        y: 12
        width: bar.width - 28
        spacing: 8

        Icon {
            Layout.alignment: Qt.AlignTop
            Layout.preferredHeight: message.lineHeight
            name: bar.notice.icon
            size: 16
            color: theme[bar.notice.tone || "textSecondary"]
        }
        TsText {
            id: message
            objectName: "shell.notice.text"
            Layout.fillWidth: true
            text: bar.notice.text
            lines: 0
        }
        TsButton {
            objectName: bar.notice.actionKey || "shell.notice.action"
            Layout.topMargin: -6
            Layout.bottomMargin: -6
            visible: text !== ""
            kind: "text"
            text: bar.notice.actionLabel
            onClicked: bar.acted()
        }
        IconButton {
            objectName: "shell.notice.close"
            Layout.margins: -4
            visible: bar.notice.closable
            size: 28
            iconSize: 16
            iconName: "close"
            color: theme.textSecondary
            tooltip: l10n.commonClose
            onClicked: bar.closed()
        }
    }
}
