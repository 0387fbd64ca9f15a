import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The drive's own proxy. Its `vm` is a ProxyFormModel.
TsScrollView {
    id: form

    required property QtObject vm
    readonly property var view: vm.view

    padding: 24
    maximumContentWidth: 720

    TsCheckRow {
        objectName: "driveAdd.proxy.system"
        Layout.fillWidth: true
        Layout.bottomMargin: 20
        text: l10n.driveAddProxyUseSystem
        value: form.view.system
        onEdited: form.vm.choose(value ? "system" : "none")
    }

    TsFormSection {
        title: l10n.driveAddProxyType

        Repeater {
            model: [{ key: "none", label: l10n.driveAddProxyNone },
                    { key: "http", label: l10n.driveAddProxyHttp },
                    { key: "socks5", label: l10n.driveAddProxySocks5 }]

            TsRadioRow {
                required property var modelData

                objectName: "driveAdd.proxy." + modelData.key
                Layout.fillWidth: true
                enabled: !form.view.system
                text: modelData.label
                value: form.view.choice === modelData.key
                onClicked: form.vm.choose(modelData.key)
            }
        }
    }

    TsFormSection {
        Repeater {
            model: [{ key: "host", label: l10n.driveAddProxyHost },
                    { key: "port", label: l10n.driveAddProxyPort },
                    { key: "user", label: l10n.driveAddProxyUser },
                    { key: "password", label: l10n.driveAddProxyPassword }]

            TsFormRow {
                id: row

                required property var modelData

                label: modelData.label

                FormTextBox {
                    key: "driveAdd.proxy." + row.modelData.key
                    Layout.fillWidth: true
                    Layout.maximumWidth: row.modelData.key === "port" ? 100 : Infinity
                    name: row.label
                    editable: form.view.editable
                    secret: row.modelData.key === "password"
                    shown: form.view[row.modelData.key]
                    onEdited: form.vm.setText(row.modelData.key, text)
                }
            }
        }
    }
}
