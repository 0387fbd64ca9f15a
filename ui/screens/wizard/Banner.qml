import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A tinted box with a symbol, a text, perhaps a second one below it, and perhaps a button.
Rectangle {
    id: banner

    property string kind: "info"  // Or "success", "warning", "error".
    property string text
    property string detail
    property alias iconName: icon.name
    property alias actionLabel: button.text
    property alias actionKey: button.objectName
    readonly property color tone: ({ info: theme.brand, success: theme.success,
                                     warning: theme.warning, error: theme.danger })[kind]

    signal action()

    Layout.fillWidth: true
    implicitHeight: Math.max(texts.height, button.visible ? button.height : 0) + 20
    radius: 9
    color: theme.alpha(tone, 0.08)
    border.color: theme.alpha(tone, 0.45)
    Accessible.role: Accessible.AlertMessage
    Accessible.name: text

    Icon {
        id: icon
        anchors { left: parent.left; leftMargin: 12; top: texts.top }
        height: label.lineHeight
        name: ({ info: "info_outline", success: "check_circle_outline", warning: "warning_amber",
                 error: "error_outline" })[banner.kind]
        size: 16
        color: banner.tone
    }

    Column {
        id: texts
        anchors { left: icon.right; leftMargin: 8; right: parent.right; verticalCenter: parent.verticalCenter }
        anchors.rightMargin: 12 + (button.visible ? button.width + 12 : 0)
        spacing: 2

        TsText { id: label; width: parent.width; text: banner.text; lines: 0 }

        TsText {
            width: parent.width
            visible: text !== ""
            text: banner.detail
            textStyle: theme.bodySmall
            lines: 0
        }
    }

    TsButton {
        id: button
        anchors { right: parent.right; rightMargin: 12; verticalCenter: parent.verticalCenter }
        visible: text !== ""
        onClicked: banner.action()
    }
}
