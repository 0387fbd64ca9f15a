import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// How the drive is mounted. Nothing here is ever locked. Its `vm` is a MainFormModel.
ColumnLayout {
    id: sections

    required property QtObject vm
    readonly property var view: vm.view

    spacing: 0

    TsFormSection {
        title: l10n.driveAddSectionConnection

        TsFormRow {
            label: l10n.driveAddAutoConnect

            Repeater {
                model: [l10n.driveAddAutoConnectNone, l10n.driveAddAutoConnectBoot,
                        l10n.driveAddAutoConnectLogin]

                TsRadioRow {
                    required property string modelData
                    required property int index

                    objectName: "driveAdd.autoConnect." + index
                    Layout.fillWidth: true
                    verticalPadding: 8
                    enabled: index !== 1
                    text: modelData
                    hint: index === 1 ? l10n.driveAddWindowsOnly : ""
                    value: sections.view.autoConnect === index
                    onClicked: sections.vm.setAutoConnect(index)
                }
            }
        }

        TsFormRow {
            label: l10n.driveAddAccess

            TsRadioRow {
                objectName: "driveAdd.access.writable"
                Layout.fillWidth: true
                verticalPadding: 8
                text: l10n.driveAddWritable
                value: sections.view.writable
                onClicked: sections.vm.setWritable(true)
            }

            TsRadioRow {
                objectName: "driveAdd.access.readonly"
                Layout.fillWidth: true
                verticalPadding: 8
                text: l10n.driveAddReadOnly
                value: !sections.view.writable
                onClicked: sections.vm.setWritable(false)
            }
        }

        TsFormRow {
            label: l10n.driveAddUpload

            TsCheckRow {
                objectName: "driveAdd.upload.background"
                Layout.fillWidth: true
                verticalPadding: 8
                text: l10n.driveAddBackgroundUpload
                value: sections.view.backgroundUpload
                onEdited: sections.vm.setBackgroundUpload(value)
            }
        }
    }

    TsFormSection {
        title: l10n.driveAddSectionAdvanced

        Repeater {
            model: [
                { key: "no_delayed_listing", label: l10n.driveAddNoDelayedListing },
                { key: "as_hidden", label: l10n.driveAddAsHidden },
                { key: "prevent_office_temp", label: l10n.driveAddPreventOfficeTemp },
                { key: "prevent_hwp_temp", label: l10n.driveAddPreventHwpTemp },
                { key: "allow_upload_tmp", label: l10n.driveAddAllowUploadTmp },
                { key: "support_desktop_ini", label: l10n.driveAddSupportDesktopIni },
                { key: "global", label: l10n.driveAddGlobal }
            ]

            TsCheckRow {
                required property var modelData

                objectName: "driveAdd.advanced." + modelData.key
                Layout.fillWidth: true
                visible: modelData.key !== "global" || sections.view.showsGlobal
                text: modelData.label
                value: sections.view.flags[modelData.key]
                onEdited: sections.vm.setFlag(modelData.key, value)
            }
        }
    }
}
