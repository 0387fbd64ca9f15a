import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The storage type with its buttons and failures, and the remote path. Its `vm` is a MainFormModel.
TsFormSection {
    id: section

    required property QtObject vm
    readonly property var view: vm.view.storage
    readonly property string lockMessage: view.mounted ? l10n.driveEditMountLocked : ""

    title: l10n.driveAddSectionStorage

    TsFormRow {
        id: typeRow

        label: l10n.driveAddStorageType
        lockMessage: section.lockMessage

        GridLayout {
            // By the row's width, which doesn't depend on this.
            columns: typeRow.width - 174 >= Math.max(360, buttons.implicitWidth + 200) ? 2 : 1
            columnSpacing: 8
            rowSpacing: 8

            ProtocolPicker {
                Layout.fillWidth: true
                visible: !section.view.connected
                enabled: section.view.canChoose
                choices: section.vm.choices
                chosen: section.view.chosen
                onEdited: section.vm.selectProtocol(type)
            }

            ReadonlyBox {
                objectName: "driveAdd.account"
                Layout.fillWidth: true
                visible: section.view.connected
                text: section.view.account
                after: TsText {
                    text: l10n.driveAddConnectedStatus
                    textStyle: theme.labelMedium
                    color: theme.success
                }

                ProtocolIcon { choice: section.view.chosen }
            }

            Row {
                id: buttons
                spacing: 8

                TsButton {
                    objectName: "driveAdd.connect"
                    height: 36
                    visible: !section.view.connected
                    enabled: section.view.canConnect
                    kind: "filled"
                    text: l10n.driveAddConnect
                    contentItem.opacity: section.view.connecting ? 0 : 1
                    onClicked: section.vm.connectStorage()

                    ProgressRing {
                        objectName: "driveAdd.connecting"
                        anchors.centerIn: parent
                        visible: section.view.connecting
                        size: 16
                    }
                }

                TsButton {
                    objectName: "driveAdd.disconnect"
                    height: 36
                    visible: section.view.connected
                    enabled: !section.view.mounted
                    text: l10n.driveAddDisconnect
                    onClicked: section.vm.disconnectStorage()
                }

                TsButton {
                    objectName: "driveAdd.options"
                    height: 36
                    enabled: section.view.hasOptions && !section.view.mounted
                    text: l10n.driveAddOptions
                    onClicked: section.vm.openOptions()
                }
            }
        }

        TsCheckRow {
            objectName: "driveAdd.saveAuth"
            Layout.fillWidth: true
            Layout.topMargin: 4
            visible: section.view.showsSaveAuth
            text: l10n.driveAddSaveAuth
            value: section.view.saveAuth
            onEdited: section.vm.setSaveAuth(value)
        }

        Banner {
            objectName: "driveAdd.error"
            Layout.topMargin: 8
            visible: text !== ""
            kind: "error"
            text: section.view.failure
            actionKey: "driveAdd.restartService"
            actionLabel: section.view.offersRestart ? l10n.settingsRestartServicesButton : ""
            onAction: section.vm.restartServices()
        }

        Banner {
            objectName: "driveAdd.connectFirst"
            Layout.topMargin: 8
            visible: section.view.connectRequired
            kind: "warning"
            text: l10n.driveAddConnectFirst(l10n.driveAddConnect)
        }
    }

    TsFormRow {
        label: l10n.driveAddRemotePath
        lockMessage: section.lockMessage

        RowLayout {
            spacing: 8

            ReadonlyBox {
                objectName: "driveAdd.remotePath"
                Layout.fillWidth: true
                text: section.view.remotePath
            }

            TsButton {
                objectName: "driveAdd.browse"
                Layout.preferredHeight: 36
                enabled: section.view.canBrowse
                text: l10n.driveAddBrowseFolder
                onClicked: section.vm.openFolders()
            }
        }

        Banner {
            objectName: "driveAdd.remotePathRequired"
            Layout.topMargin: 8
            visible: section.view.remotePathRequired
            kind: "warning"
            text: l10n.driveAddLocalDiskPickFolder(l10n.driveAddBrowseFolder)
        }
    }
}
