import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// The launcher, or the open drive with the panel of its locks beside it.
FocusScope {
    id: page

    required property QtObject vm

    objectName: "browse.page"

    ColumnLayout {
        anchors { left: parent.left; right: lockPanel.left; top: parent.top; bottom: parent.bottom }
        spacing: 0
        clip: true

        BrowseHeader { Layout.fillWidth: true; vm: page.vm }
        Loader {
            Layout.fillWidth: true
            Layout.fillHeight: true
            focus: true
            sourceComponent: page.vm.view.launcher ? launcher : drive
        }
    }
    Loader {
        id: lockPanel
        anchors { right: parent.right; top: parent.top; bottom: parent.bottom }
        width: active ? Math.min(400, page.width - 384) : 0  // The toolbar needs the rest.
        active: page.vm.view.showLockPanel
        sourceComponent: LockedFilesPanel { vm: page.vm }
    }

    Component {
        id: launcher
        BrowseLauncher { vm: page.vm }
    }
    Component {
        id: drive

        FocusScope {
            BrowseBreadcrumb {
                id: breadcrumb
                anchors { left: parent.left; right: parent.right; leftMargin: 20; rightMargin: 24 }
                vm: page.vm
            }
            BrowseBody {
                anchors { fill: parent; margins: 24; topMargin: breadcrumb.height + 8; bottomMargin: 12 }
                focus: true
                vm: page.vm
            }
        }
    }
}
