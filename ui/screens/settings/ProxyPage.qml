import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

FocusScope {
    id: page

    required property QtObject vm
    readonly property var view: vm.view

    objectName: "proxy.page"

    PageHeader {
        id: header
        width: parent.width
        title: l10n.proxyTitle
        backKey: "proxy.back"
        onBack: page.vm.back()
    }
    Divider { id: divider; anchors.top: header.bottom; width: parent.width }

    TsScrollView {
        anchors { fill: parent; topMargin: header.height + divider.height }
        padding: 24
        maximumContentWidth: 760

        SettingsNote {
            objectName: page.view.loadFailed ? "proxy.note.loadFailed" : "proxy.note.saveFailed"
            Layout.bottomMargin: 16
            visible: page.view.loadFailed || page.view.saveFailed
            text: page.view.loadFailed ? l10n.proxyLoadFailed : l10n.proxySaveFailed
        }
        SettingsSection {
            objectName: "proxy.section.system"

            TsCheckRow {
                objectName: "proxy.useSystem"
                Layout.fillWidth: true
                verticalPadding: 13
                enabled: page.view.loaded
                text: l10n.proxyUseSystem
                value: page.view.useSystem
                onEdited: page.vm.setUseSystem(value)
            }
        }
        SettingsSection {
            objectName: "proxy.section.type"
            enabled: page.view.typesEnabled
            title: l10n.proxyTypeLabel

            Repeater {
                model: [2, 3, 1]

                TsRadioRow {
                    required property int modelData
                    required property int index

                    objectName: "proxy.type." + modelData
                    Layout.fillWidth: true
                    Layout.topMargin: index === 0 ? 7 : 0
                    Layout.bottomMargin: index === 2 ? 7 : 0
                    text: [l10n.proxyTypeNone, l10n.proxyTypeHttp, l10n.proxyTypeSocks5][index]
                    value: page.view.type === modelData
                    onClicked: page.vm.setType(modelData)
                }
            }
        }
        SettingsSection {
            objectName: "proxy.section.fields"
            enabled: page.view.fieldsEnabled

            ProxyField {
                key: "proxy.address"
                Layout.topMargin: 7
                label: l10n.proxyAddress
                value: page.view.address
                onTyped: page.vm.typeAddress(text)
                onCommitted: page.vm.commit()
            }
            ProxyField {
                key: "proxy.port"
                label: l10n.proxyPort
                value: page.view.port
                onTyped: page.vm.typePort(text)
                onCommitted: page.vm.commit()
            }
            ProxyField {
                key: "proxy.user"
                label: l10n.proxyUser
                value: page.view.user
                onTyped: page.vm.typeUser(text)
                onCommitted: page.vm.commit()
            }
            ProxyField {
                key: "proxy.password"
                Layout.bottomMargin: 7
                label: l10n.proxyPassword
                secret: true
                placeholder: page.view.passwordSaved ? l10n.proxyPasswordSaved : ""
                value: page.view.password
                onTyped: page.vm.typePassword(text)
                onCommitted: page.vm.commit()
                actions: IconButton {
                    objectName: "proxy.password.clear"
                    visible: page.view.passwordSaved && page.view.fieldsEnabled
                    size: 28
                    iconSize: 16
                    iconName: "backspace"
                    tooltip: l10n.proxyPasswordClear
                    onClicked: page.vm.clearPassword()
                }
            }
        }
    }
}
