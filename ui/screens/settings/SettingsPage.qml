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
        SettingsForm {
            anchors { fill: parent; topMargin: header.height + divider.height }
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
