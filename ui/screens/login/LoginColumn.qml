import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// From the logo down to the outside identity providers.
TsColumn {
    id: column

    required property QtObject vm
    readonly property var view: vm.view

    RowLayout {
        Layout.alignment: Qt.AlignHCenter
        Layout.bottomMargin: 22
        spacing: 10

        Logo { size: 32; productName: column.vm.product }
        TsText { text: column.vm.product; textStyle: theme.headlineSmall }
    }
    // The form is made anew after a card, with its password hidden again.
    Loader {
        Layout.fillWidth: true
        active: column.view.card.key === ""
        visible: active
        focus: true
        sourceComponent: LoginForm { vm: column.vm; focus: true }
    }
    LoginCard { Layout.fillWidth: true; visible: card.key !== ""; vm: column.vm }
    TsNodeTooltip {
        objectName: "login.statusLine"
        Layout.fillWidth: true
        Layout.preferredHeight: 24
        Layout.topMargin: 6
        tooltip: column.view.status.tooltip

        RowLayout {
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.min(Math.ceil(implicitWidth), parent.width)
            height: parent.height
            spacing: 8

            ProgressRing { visible: column.view.status.busy; size: 12 }
            TsText {
                objectName: "login.statusText"
                Layout.fillWidth: true
                text: column.view.status.text
                tooltip: toolkit.labelWithTooltip(truncated ? text : "", column.view.status.tooltip)
                textStyle: theme.bodySmall
                color: theme[column.view.status.tone]
            }
            TsButton {
                objectName: "login.cancelBoot"
                Layout.preferredHeight: 24
                visible: column.view.status.cancellable
                kind: "text"
                compact: true
                text: l10n.commonCancel
                onClicked: column.vm.cancelNetworkCheck()
            }
        }
    }
    TsText {
        objectName: "login.reason"
        Layout.fillWidth: true
        Layout.bottomMargin: 6
        visible: text !== ""
        text: column.view.status.reason
        textStyle: theme.bodySmall
        horizontalAlignment: Text.AlignHCenter
        lines: 0
    }
    RowLayout {
        Layout.topMargin: 2
        Layout.bottomMargin: 12
        spacing: 12

        Divider { Layout.fillWidth: true }
        TsText { text: l10n.loginOr; textStyle: theme.bodySmall }
        Divider { Layout.fillWidth: true }
    }
    Item {
        Layout.fillWidth: true
        implicitHeight: social.implicitHeight
        enabled: column.view.socialEnabled

        RowLayout {
            id: social
            width: parent.width
            spacing: 8

            SocialButton {
                objectName: "login.social.apple"
                fill: theme.appleButton
                outline: theme.appleButton
                foreground: theme.onAppleButton
                text: l10n.loginContinueWithApple
                onClicked: column.vm.signInWithApple()

                Icon { name: "account_circle"; size: 16; color: theme.onAppleButton }
            }
            SocialButton {
                objectName: "login.social.google"
                text: l10n.loginContinueWithGoogle
                onClicked: column.vm.signInWithGoogle()

                TsText {
                    text: "G"
                    textStyle: theme.titleMedium
                    font.weight: Font.Bold
                    Accessible.ignored: true
                }
            }
        }
        // Leaves 35 %. An `opacity` would let each button's fill shine through its label.
        Rectangle {
            anchors.fill: parent
            visible: !enabled
            color: theme.alpha(theme.canvas, 0.65)
        }
    }
}
