import QtQuick 2.15
import QtQml 2.15
import Tessara 1.0
import "../common"

TsWindow {
    id: window

    required property QtObject vm

    title: vm.productName
    width: 1200
    height: 800
    minimumWidth: 900
    minimumHeight: 600

    // The title bar is the desktop's, so the pill gets a strip below it.
    Rectangle {
        id: strip
        width: parent.width
        height: visible ? 28 : 0
        visible: window.vm.pill !== undefined
        color: theme.surface

        UpdatePill {
            anchors { right: parent.right; rightMargin: 8; verticalCenter: parent.verticalCenter }
            text: window.vm.pill || ""
            onClicked: window.vm.pressPill()
        }
        Divider { anchors.bottom: parent.bottom; width: parent.width }
    }

    ScreenLoader {
        anchors { fill: parent; topMargin: strip.height }
        focus: true
        screen: window.vm.rootScreen
    }

    NoticeBar {
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 20 }
        width: Math.min(Math.max(320, implicitWidth), 640, parent.width - 48)
        notice: window.vm.notice
        onActed: window.vm.runNoticeAction()
        onClosed: window.vm.closeNotice()
    }

    Instantiator {
        model: window.vm.dialogs
        delegate: DialogFrame { parent: window.contentItem }
        onObjectAdded: object.open()
        onObjectRemoved: object.close()
    }
}
