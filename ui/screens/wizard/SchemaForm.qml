import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The sub-view with a connector's sign-in form or options. Its `vm` is the page's.
Item {
    id: view

    required property QtObject vm
    required property QtObject form
    property string notice

    Keys.onReturnPressed: vm.submit()
    Keys.onEnterPressed: vm.submit()

    TsScrollView {
        anchors.fill: parent
        visible: view.form !== null
        padding: 24
        maximumContentWidth: 720

        InfoNote {
            objectName: "driveAdd.protocolNotice"
            Layout.bottomMargin: 20
            visible: text !== ""
            text: view.notice
        }

        DynamicForm { form: view.form }

        ProxyLink { Layout.topMargin: 12; onClicked: view.vm.openProxy() }
    }

    TsText {
        anchors { fill: parent; margins: 24 }
        visible: view.form === null
        text: l10n.driveAddSchemaFailed
        color: theme.textSecondary
        horizontalAlignment: Text.AlignHCenter
        lines: 0
    }
}
