import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The wizard's main view. Its `vm` is a MainFormModel.
TsScrollView {
    id: form

    required property QtObject vm
    readonly property var view: vm.view

    objectName: "driveAdd.main"
    padding: 24
    maximumContentWidth: 720

    Banner {
        objectName: "driveEdit.lockBanner"
        Layout.bottomMargin: 24
        visible: form.view.storage.mounted
        kind: "warning"
        iconName: "lock_outline"
        text: l10n.driveEditMountLocked
        detail: form.view.nameLocked ? l10n.driveEditMountLockedHintSettingsOnly
                                     : l10n.driveEditMountLockedHint
        actionKey: "driveEdit.disconnect"
        actionLabel: l10n.driveActionDisconnect
        onAction: form.vm.unmount()
    }

    TsFormSection {
        title: l10n.driveAddSectionName

        TsFormRow {
            label: l10n.driveAddName

            RowLayout {
                spacing: 6

                TsText { visible: text !== ""; text: form.view.namePrefix; color: theme.textSecondary }

                TsTextField {
                    objectName: "driveAdd.name"
                    Layout.fillWidth: true
                    enabled: !form.view.nameLocked
                    value: form.view.name
                    hint: l10n.driveAddNamePlaceholder
                    invalid: form.view.nameError !== ""
                    onEdited: form.vm.setName(text)
                    onInvalidChanged: if (invalid) form.contentY = 0
                }
            }

            TsText {
                objectName: form.view.nameError !== "" ? "driveAdd.name.error" : ""
                Layout.fillWidth: true
                Layout.topMargin: 4
                text: form.view.nameError || l10n.driveAddNameHint
                textStyle: theme.bodySmall
                color: form.view.nameError ? theme.danger : theme[textStyle.tone]
                lines: 0
            }
        }

        TsFormRow {
            label: l10n.driveAddColor

            ColorSwatches {
                Layout.fillWidth: true
                Layout.topMargin: 2
                enabled: !form.view.colorLocked
                value: form.view.color
                onEdited: form.vm.setColor(value)
            }
        }
    }

    StorageSection { vm: form.vm }

    TsFormSection {
        title: l10n.driveAddSectionLocation

        TsFormRow {
            visible: form.view.showsLocation
            label: l10n.driveAddSaveDrive

            TsDropdown {
                objectName: "driveAdd.location"
                Layout.fillWidth: true
                framed: true
                value: form.view.localItem
                items: [{ value: false, label: l10n.driveAddLocationAccount },
                        { value: true, label: l10n.driveAddLocationDevice }]
                onEdited: form.vm.setLocalItem(value)
            }
        }

        TsFormRow {
            label: l10n.driveAddMountAs

            TsDropdown {
                objectName: "driveAdd.mountType"
                Layout.fillWidth: true
                framed: true
                value: form.view.mountType
                items: [{ value: "network drive", label: l10n.driveAddMountNetwork }]
                onEdited: form.vm.setMountType(value)
            }
        }
    }

    TsFormSection {
        objectName: "driveAdd.teamLogin"
        visible: form.view.showsTeamLogin
        title: l10n.driveAddTeamLoginMethod

        TsRadioRow {
            objectName: "driveAdd.teamLogin.individual"
            Layout.fillWidth: true
            text: l10n.driveAddTeamIndividualLogin
            value: !form.view.useTeamAdminCredentials
            onClicked: form.vm.setUseTeamAdminCredentials(false)
        }

        TsRadioRow {
            objectName: "driveAdd.teamLogin.admin"
            Layout.fillWidth: true
            text: l10n.driveAddTeamAdminCredentials
            value: form.view.useTeamAdminCredentials
            onClicked: form.vm.setUseTeamAdminCredentials(true)
        }
    }

    MountSections { vm: form.vm }

    TsFormSection {
        title: l10n.driveAddSectionNetwork

        ProxyLink { onClicked: form.vm.openProxy() }
    }

    InfoNote {
        objectName: "driveEdit.applyLater"
        Layout.bottomMargin: 12
        visible: form.view.storage.mounted
        text: l10n.driveEditAppliesNextConnect
    }

    Banner {
        objectName: "driveAdd.saveError"
        visible: text !== ""
        kind: "error"
        text: form.view.saveError
    }

    // That banner is the last thing in the form, and makes it longer when it comes.
    onContentHeightChanged: if (view.saveError) contentY = Math.max(0, contentHeight - height)
}
