import QtQuick 2.15
import Tessara 1.0
import "../common"

// The settings, or the proxy page in their place.
FocusScope {
    id: page

    required property QtObject vm

    FocusScope {
        objectName: "settings.page"
        anchors.fill: parent
        visible: !page.vm.showsProxy
        focus: visible

        PageHeader {
            id: header
            width: parent.width
            title: l10n.settingsTitle
            backKey: page.vm.hasBack ? "settings.back" : ""
            onBack: page.vm.back()
        }
        Divider { id: divider; anchors.top: header.bottom; width: parent.width }
        // Not in the form: what fails there may be far down.
        TsColumn {
            id: notes

            readonly property var view: page.vm.view

            anchors { left: parent.left; leftMargin: 24; top: divider.bottom; topMargin: 16 }
            width: Math.min(parent.width - 48, 760)
            visible: view.notReady || view.loadFailed || view.saveFailure !== ""

            SettingsNote {
                objectName: "settings.note.notReady"
                visible: notes.view.notReady
                text: l10n.settingsAgentNotReady
            }
            SettingsNote {
                objectName: notes.view.loadFailed ? "settings.note.loadFailed" : "settings.note.saveFailed"
                visible: notes.view.loadFailed || notes.view.saveFailure !== ""
                tone: theme.danger
                text: notes.view.loadFailed ? l10n.settingsLoadFailed : notes.view.saveFailure
                actionKey: "settings.note.retry"
                actionLabel: l10n.settingsRetry
                onAction: page.vm.reload()
            }
        }
        SettingsForm {
            anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
            anchors.top: notes.visible ? notes.bottom : divider.bottom
            vm: page.vm
        }
    }
    ScreenLoader {
        anchors.fill: parent
        visible: page.vm.showsProxy
        focus: visible
        screen: page.vm.proxyPage
    }
}
