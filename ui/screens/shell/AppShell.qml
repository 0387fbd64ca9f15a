import QtQuick 2.15
import Tessara 1.0

// What a signed-in user sees: the rail, the page beside it, and the hosts over both.
FocusScope {
    id: shell

    required property QtObject vm

    objectName: "shell"

    NavRail {
        id: rail
        anchors { left: parent.left; top: parent.top; bottom: parent.bottom }
        vm: shell.vm
    }

    ScreenLoader {
        id: page
        anchors { left: rail.right; right: parent.right; top: parent.top; bottom: parent.bottom }
        focus: true
        screen: shell.vm.page
        // While nothing on the page has the focus. Else Tab would begin with the rail.
        Keys.onTabPressed: page.nextItemInFocusChain().forceActiveFocus(Qt.TabFocusReason)
    }

    Repeater {
        model: shell.vm.hostCount

        ScreenLoader {
            required property int index

            anchors.fill: parent
            z: shell.vm.hostCount - index
            screen: shell.vm.host(index)
        }
    }
}
