import QtQuick 2.15
import QtQuick.Layouts 1.15
import Tessara 1.0
import "../common"

FocusScope {
    id: login

    required property QtObject vm

    component Link: TsButton {
        height: 24
        kind: "text"
        compact: true
    }

    FocusScope {
        objectName: "login"
        anchors.fill: parent
        visible: !login.vm.showsPage
        focus: visible

        Rectangle {
            id: header
            width: parent.width
            height: 52
            color: theme.surface

            TsText {
                anchors { fill: parent; leftMargin: 24; rightMargin: 24 }
                text: l10n.loginHeader
                textStyle: theme.titleMedium
                Accessible.role: Accessible.Heading
            }
            Divider { anchors.bottom: parent.bottom; width: parent.width }
        }
        TsScrollView {
            id: scroller
            anchors { left: parent.left; right: parent.right; top: header.bottom; bottom: footer.top }
            interactive: contentHeight > height

            Item {
                Layout.fillWidth: true
                implicitHeight: Math.max(scroller.height, column.height + 32)

                LoginColumn { id: column; anchors.centerIn: parent; width: 340; vm: login.vm }
            }
        }
        Rectangle {
            id: footer
            anchors.bottom: parent.bottom
            width: parent.width
            height: 64
            color: theme.surface

            Divider { width: parent.width }
            Column {
                anchors { left: parent.left; leftMargin: 17; verticalCenter: parent.verticalCenter }

                Link {
                    objectName: "login.createAccount"
                    anchors.left: parent.left
                    text: l10n.loginCreateAccount
                    onClicked: login.vm.createAccount()
                }
                Link {
                    objectName: "login.cannotSignIn"
                    anchors.left: parent.left
                    text: l10n.loginCannotSignIn
                    onClicked: login.vm.cannotSignIn()
                }
            }
            Column {
                anchors { right: parent.right; rightMargin: 17; verticalCenter: parent.verticalCenter }

                Link {
                    objectName: "login.proxySettings"
                    anchors.right: parent.right
                    text: l10n.loginProxySettings
                    onClicked: login.vm.openProxy()
                }
                Link {
                    objectName: "login.settings"
                    anchors.right: parent.right
                    text: l10n.loginSettings
                    onClicked: login.vm.openSettings()
                }
            }
        }
    }
    ScreenLoader {
        anchors.fill: parent
        visible: login.vm.showsPage
        focus: visible
        screen: login.vm.page
    }
}
