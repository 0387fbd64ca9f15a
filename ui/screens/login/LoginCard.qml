import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Stands in the form's place: the service is down, the browser is waited for, or that took too long.
TsCard {
    id: box

    required property QtObject vm
    readonly property var card: vm.view.card

    component Action: TsButton { Layout.fillWidth: true }

    objectName: card.key
    implicitHeight: column.implicitHeight + 36

    TsColumn {
        id: column
        anchors { left: parent.left; right: parent.right; top: parent.top; margins: 18 }
        spacing: 8

        Rectangle {
            Layout.alignment: Qt.AlignHCenter
            implicitWidth: 38
            implicitHeight: 38
            radius: 9
            color: theme.alpha(theme[box.card.tone], 0.12)

            Icon {
                anchors.centerIn: parent
                name: box.card.icon
                size: 20
                color: theme[box.card.tone]
            }
        }
        TsText {
            objectName: "login.cardTitle"
            Layout.fillWidth: true
            horizontalAlignment: Text.AlignHCenter
            text: box.card.title
            textStyle: theme.titleSmall
            lines: 0
        }
        TsText {
            Layout.fillWidth: true
            Layout.topMargin: -4
            Layout.bottomMargin: 4
            horizontalAlignment: Text.AlignHCenter
            text: box.card.body
            textStyle: theme.bodySmall
            lines: 0
        }
        RowLayout {
            Layout.alignment: Qt.AlignHCenter
            Layout.fillWidth: false
            Layout.maximumWidth: column.width
            Layout.bottomMargin: 4
            visible: box.card.waiting !== ""
            spacing: 8

            ProgressRing { size: 12 }
            TsText {
                objectName: "login.waitRemaining"
                Layout.fillWidth: true
                text: box.card.waiting
                textStyle: theme.labelMedium
            }
        }
        // Long labels stand one below the other.
        GridLayout {
            readonly property real needed: Array.from(visibleChildren).reduce(
                (sum, button) => sum + button.implicitWidth + columnSpacing, -columnSpacing)

            columns: needed <= column.width ? 2 : 1
            columnSpacing: 8
            rowSpacing: 8

            Action {
                objectName: "login.retry"
                visible: box.card.retry
                kind: "filled"
                text: l10n.serviceDownRetry
                onClicked: box.vm.retry()
            }
            Action {
                objectName: "login.openLogs"
                visible: box.card.openLogs
                enabled: box.vm.hasLogFolder
                text: l10n.serviceDownOpenLogs
                onClicked: box.vm.openLogs()
            }
            Action {
                objectName: "login.reopenBrowser"
                visible: box.card.waiting !== ""
                text: l10n.authWaitReopenBrowser
                onClicked: box.vm.reopenBrowser()
            }
            Action {
                objectName: "login.cancelWait"
                visible: box.card.waiting !== ""
                text: l10n.commonCancel
                onClicked: box.vm.cancelWait()
            }
            Action {
                objectName: "login.tfaRetry"
                visible: box.card.signInAgain
                kind: "filled"
                text: l10n.tfaExpiredRetry
                onClicked: box.vm.cancelWait()
            }
        }
        Action {
            objectName: "login.restartServices"
            visible: box.card.restart
            horizontalPadding: 6
            text: l10n.settingsRestartServices
            onClicked: box.vm.restartServices()
        }
    }
}
