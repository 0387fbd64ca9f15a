import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

FocusScope {
    id: form

    required property QtObject vm
    readonly property bool usable: vm.view.formEnabled

    implicitHeight: column.implicitHeight
    Component.onCompleted: (vm.email === "" ? email : password).focus = true

    ColumnLayout {
        id: column
        width: parent.width
        spacing: 8

        TsTextField {
            id: email
            objectName: "login.email"
            Layout.fillWidth: true
            enabled: form.usable
            hint: l10n.loginEmail
            leftToRight: true
            input.inputMethodHints: Qt.ImhEmailCharactersOnly
            value: form.vm.email
            onEdited: form.vm.email = text
            onAccepted: password.forceActiveFocus(Qt.TabFocusReason)
        }
        TsTextField {
            id: password
            objectName: "login.password"
            Layout.fillWidth: true
            input.enabled: form.usable  // Its reveal button always works.
            hint: l10n.loginPassword
            secret: true
            value: form.vm.password
            onEdited: form.vm.password = text
            onAccepted: form.vm.submit()
        }
        TsCheckRow {
            objectName: "login.remember"
            Layout.fillWidth: true
            enabled: form.usable
            text: l10n.loginRemember
            value: form.vm.remember
            onEdited: form.vm.remember = value
        }
        TsButton {
            objectName: "login.submit"
            Layout.fillWidth: true
            Layout.preferredHeight: 38
            enabled: form.usable
            kind: "filled"
            text: l10n.loginSubmit
            onClicked: form.vm.submit()
        }
    }
}
