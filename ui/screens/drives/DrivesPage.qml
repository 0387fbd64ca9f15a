import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

FocusScope {
    id: page

    required property QtObject vm
    readonly property var view: vm.view

    objectName: "drives.page"

    Column {
        id: head
        width: parent.width

        PageHeader {
            id: header
            width: parent.width
            title: l10n.drivesTitle
            subtitle: page.view.subtitle
            subtitleKey: "drives.subtitle"

            IconButton {
                objectName: "drives.refresh"
                Layout.leftMargin: 12
                iconName: "refresh"
                iconSize: 20
                tooltip: l10n.drivesRefresh
                busy: page.view.refreshing
                enabled: !busy
                onClicked: page.vm.refresh()
            }
            TsTextField {
                objectName: "drives.search"
                Layout.leftMargin: 8
                // In a narrow window it gives way to a long summary.
                Layout.preferredWidth: Math.max(130, Math.min(
                    240, header.width - header.titleWidth - add.implicitWidth - 116))
                iconName: "search"
                hint: l10n.drivesSearchHint
                value: page.view.query
                onEdited: page.vm.search(text)
            }
            TsButton {
                id: add
                objectName: "drives.add"
                Layout.leftMargin: 12
                Layout.preferredHeight: 36
                kind: "filled"
                iconName: "add"
                text: l10n.drivesAdd
                onClicked: page.vm.addDrive()
            }
        }
        TsText {
            objectName: "drives.installSettling"
            visible: page.view.settling
            width: parent.width
            leftPadding: 24
            rightPadding: 24
            bottomPadding: 12
            text: l10n.driveInstallSettling
            textStyle: theme.bodySmall
        }
        NoticeBox {
            objectName: "drives.refreshBanner"
            visible: page.view.refreshFailed
            x: 24
            width: parent.width - 48
            text: l10n.drivesRefreshFailed
            label.textStyle: theme.bodySmall
            label.color: theme.textSecondary
            actionLabel: l10n.drivesRetry
            actionKey: "drives.refreshBanner.retry"
            onAction: page.vm.refresh()
        }
    }

    Item {
        anchors { fill: parent; topMargin: head.height }

        DriveList {
            anchors.fill: parent
            visible: page.view.body === "list"
            vm: page.vm
        }
        ProgressRing {
            objectName: "drives.loading"
            anchors.centerIn: parent
            visible: page.view.body === "loading"
        }
        EmptyState {
            objectName: "drives.error"
            anchors.fill: parent
            visible: page.view.body === "error"
            iconName: "cloud_off"
            framed: false
            text: l10n.drivesLoadFailed
            textColor: theme.textSecondary

            TsButton {
                objectName: "drives.retry"
                Layout.alignment: Qt.AlignHCenter
                kind: "filled"
                text: l10n.drivesRetry
                onClicked: page.vm.refresh()
            }
        }
        EmptyState {
            objectName: "drives.empty"
            anchors.fill: parent
            visible: page.view.body === "empty"
            iconName: "storage"
            title: l10n.drivesEmptyTitle
            text: l10n.drivesEmptyBody

            TsButton {
                objectName: "drives.empty.add"
                Layout.alignment: Qt.AlignHCenter
                kind: "filled"
                iconName: "add"
                text: l10n.drivesEmptyAdd
                onClicked: page.vm.addDrive()
            }
        }
        EmptyState {
            objectName: "drives.searchNoResult"
            anchors.fill: parent
            visible: page.view.body === "noMatch"
            text: l10n.drivesSearchNoResult
        }
    }
}
