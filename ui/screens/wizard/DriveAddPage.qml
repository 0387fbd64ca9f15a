import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Adds or edits one drive: a header, one of six sub-views, and the footer.
FocusScope {
    id: page

    required property QtObject vm
    readonly property var frame: vm.frame

    objectName: "driveAdd.page"

    // Exists while it is the current one, and while it fades.
    component SubView: Loader {
        property bool current: false

        anchors.fill: parent
        z: current ? 1 : 0
        active: current || opacity > 0
        visible: current || opacity > 0
        enabled: current
        opacity: current ? 1 : 0

        Behavior on opacity { NumberAnimation { duration: 140 } }
    }

    ColumnLayout {
        anchors.fill: parent
        spacing: 0

        PageHeader {
            objectName: "driveAdd.header"
            title: page.frame.title
            subtitle: page.frame.badge
            backKey: "driveAdd.back"
            onBack: page.vm.back()
        }

        Divider { Layout.fillWidth: true }

        Item {
            objectName: "driveAdd.views"
            Layout.fillWidth: true
            Layout.fillHeight: true

            SubView {
                current: page.frame.view === "main"
                active: true  // It keeps its scroll position.
                sourceComponent: MainForm { vm: page.vm.main }
            }

            SubView {
                current: page.frame.view === "auth"
                sourceComponent: SchemaForm { vm: page.vm; form: vm.authForm; notice: page.frame.notice }
            }

            SubView {
                current: page.frame.view === "options"
                sourceComponent: SchemaForm { vm: page.vm; form: vm.optionsForm }
            }

            SubView {
                current: page.frame.view === "folder"
                sourceComponent: RemoteFolderPicker { vm: page.vm.folders }
            }

            SubView {
                current: page.frame.view === "proxy"
                sourceComponent: ProxyForm { vm: page.vm.proxy }
            }

            SubView {
                current: page.frame.view === "wait"
                sourceComponent: AuthWaiting {}
            }
        }

        Divider { Layout.fillWidth: true }

        Row {
            Layout.alignment: Qt.AlignRight
            Layout.margins: 24
            Layout.topMargin: 14
            Layout.bottomMargin: 14
            spacing: 8

            TsButton {
                objectName: "driveAdd.cancel"
                width: Math.max(84, implicitWidth)
                text: l10n.commonCancel
                onClicked: page.vm.cancel()
            }

            TsButton {
                objectName: "driveAdd.submit"
                width: Math.max(84, implicitWidth)
                visible: text !== ""
                enabled: page.frame.canSubmit
                kind: "filled"
                busy: page.frame.saving
                text: page.frame.submitLabel
                onClicked: page.vm.submit()
            }
        }
    }
}
