import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsScrollView {
    id: form

    required property QtObject vm
    readonly property var view: vm.view

    objectName: "settings.form"
    padding: 24
    maximumContentWidth: 760

    SettingsSection {
        objectName: "settings.section.general"
        title: l10n.settingsSectionGeneral

        SettingsSwitch {
            key: "settings.launchAtStartup"
            label: l10n.settingsLaunchAtStartup
            value: form.view.launchAtStartup
            onEdited: form.vm.setLaunchAtStartup(value)
        }
        SettingsNote {
            objectName: "settings.note.startupFailed"
            Layout.bottomMargin: 12
            visible: form.view.startupFailed
            tone: theme.danger
            text: l10n.settingsLaunchAtStartupFailed
        }
    }

    SettingsSection {
        objectName: "settings.section.appearance"
        title: l10n.settingsSectionAppearance

        SettingsRow {
            label: l10n.settingsThemeMode

            SettingsChoice {
                key: "settings.themeMode"
                items: form.view.themeModes
                value: form.view.themeMode
                onEdited: form.vm.setThemeMode(value)
            }
        }
        SettingsRow {
            label: l10n.settingsLanguage

            SettingsChoice {
                key: "settings.language"
                items: form.view.languages
                value: form.view.language
                onEdited: form.vm.selectLanguage(value)
            }
        }
    }

    SettingsSection {
        objectName: "settings.section.drive"
        title: l10n.settingsSectionDrive

        SettingsSwitch {
            key: "settings.openExplorer"
            enabled: form.view.editable
            label: form.view.openExplorerLabel
            value: form.view.openExplorer
            onEdited: form.vm.setOpenExplorer(value)
        }
        SettingsNote {
            objectName: "settings.uploadProgressFskitNote"
            Layout.bottomMargin: 12
            visible: form.view.popupBlocked
            text: l10n.settingsUploadProgressFskit
        }
        SettingsSwitch {
            key: "settings.showUploadProgress"
            visible: !form.view.popupBlocked
            enabled: form.view.editable
            label: l10n.settingsShowUploadProgress
            value: form.view.showUploadProgress
            onEdited: form.vm.setShowUploadProgress(value)
        }
        SettingsSwitch {
            key: "settings.driveUnlock"
            enabled: form.view.editable
            label: l10n.settingsDriveUnlock
            value: form.view.driveUnlock
            onEdited: form.vm.setDriveUnlock(value)
        }
    }

    SettingsSection {
        objectName: "settings.section.browse"
        title: l10n.settingsSectionBrowse

        SettingsRow {
            label: l10n.settingsBrowseDownloadDir
            hint: l10n.settingsBrowseDownloadDirHint
            below: RowLayout {
                spacing: 8

                ReadonlyPath {
                    objectName: "settings.browseDownloadDir"
                    text: form.view.downloadDir
                }
                TsButton {
                    objectName: "settings.browseDownloadDir.browse"
                    text: l10n.settingsBrowseFolder
                    onClicked: form.vm.browseDownloadDir()
                }
                TsButton {
                    objectName: "settings.browseDownloadDir.reset"
                    kind: "text"
                    text: l10n.settingsBrowseDownloadDirReset
                    onClicked: form.vm.resetDownloadDir()
                }
            }
        }
        SettingsSwitch {
            key: "settings.browseResume"
            label: l10n.settingsBrowseResume
            hint: l10n.settingsBrowseResumeHint
            value: form.view.browseResume
            onEdited: form.vm.setBrowseResume(value)
        }
        SettingsSwitch {
            key: "settings.showFilePath"
            enabled: form.view.editable
            label: l10n.settingsShowFilePath
            value: form.view.showFilePath
            onEdited: form.vm.setShowFilePath(value)
        }
    }

    SettingsSection {
        objectName: "settings.section.update"
        enabled: form.view.editable
        title: l10n.settingsSectionUpdate

        SettingsSwitch {
            key: "settings.autoUpdate"
            label: l10n.settingsAutoUpdate
            value: form.view.autoUpdate
            onEdited: form.vm.setAutoUpdate(value)
        }
        SettingsSwitch {
            key: "settings.betaUpdate"
            label: l10n.settingsBetaUpdate
            hint: l10n.settingsBetaUpdateHint
            value: form.view.betaUpdate
            onEdited: form.vm.setBetaUpdate(value)
        }
    }

    SettingsSection {
        objectName: "settings.section.cache"
        enabled: form.view.editable
        title: l10n.settingsSectionCache
        description: l10n.settingsCacheDescription(form.vm.product)

        SettingsNote {
            objectName: "settings.cacheFskitNote"
            Layout.bottomMargin: 12
            visible: form.view.fskitManagesCache
            text: l10n.settingsCacheFskitManaged("4 GB")
        }
        SettingsRow {
            enabled: !form.view.fskitManagesCache
            label: l10n.settingsCachePath
            below: [
                RowLayout {
                    spacing: 8

                    ReadonlyPath { objectName: "settings.cachePath"; text: form.view.cachePath }
                    TsButton {
                        objectName: "settings.cacheBrowse"
                        text: l10n.settingsBrowseFolder
                        onClicked: form.vm.browseCachePath()
                    }
                },
                TsText {
                    objectName: "settings.cacheFree"
                    Layout.fillWidth: true
                    visible: text !== ""
                    text: form.view.cacheFree
                    textStyle: theme.bodySmall
                }
            ]
        }
        SettingsRow {
            label: l10n.settingsNotifySize
            hint: l10n.settingsNotifySizeHint

            SettingsChoice {
                key: "settings.notifySize"
                suffix: "GB"
                items: form.view.notifySizes
                value: form.view.notifySize
                onEdited: form.vm.setNotifySize(value)
            }
        }
        SettingsRow {
            enabled: !form.view.fskitManagesCache
            label: l10n.settingsCacheSize

            SettingsChoice {
                key: "settings.cacheSize"
                suffix: "GB"
                items: form.view.cacheSizes
                value: form.view.cacheSize
                onEdited: form.vm.setCacheSize(value)
            }
        }
    }

    SettingsSection {
        objectName: "settings.section.log"
        title: l10n.settingsSectionLog

        SettingsRow {
            label: l10n.settingsLogLevel

            SettingsChoice {
                key: "settings.logLevel"
                enabled: form.view.editable
                items: form.view.logLevels
                value: form.view.logLevel
                onEdited: form.vm.setLogLevel(value)
            }
            TsButton {
                objectName: "settings.openLogFolder"
                enabled: form.view.hasLogFolder
                text: l10n.settingsOpenLogFolder
                onClicked: form.vm.openLogFolder()
            }
        }
    }

    SettingsSection {
        objectName: "settings.section.network"
        title: l10n.settingsSectionNetwork

        SettingsRow {
            label: l10n.settingsProxyLabel
            hint: l10n.settingsProxyRowHint

            TsButton {
                objectName: "settings.proxyOpen"
                text: l10n.settingsProxyOpen
                onClicked: form.vm.openProxy()
            }
        }
    }

    SettingsSection {
        objectName: "settings.section.trouble"
        title: l10n.settingsSectionTrouble
        note: SettingsNote {
            objectName: "settings.note.restartFailed"
            Layout.topMargin: 8
            visible: text !== ""
            tone: theme.danger
            text: form.view.restartFailure
        }

        SettingsRow {
            label: l10n.settingsRestartServices
            hint: l10n.settingsRestartServicesHint

            TsButton {
                objectName: "settings.restart"
                text: l10n.settingsRestartServicesButton
                onClicked: form.vm.restartServices()
            }
        }
    }
}
