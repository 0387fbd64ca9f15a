import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Title and drive chip; then the launcher's search or the toolbar, which gets a line of its own where
// it doesn't fit.
Item {
    id: header

    required property QtObject vm
    readonly property real room: width - 48
    readonly property bool wrapped: title.width + 12 + Math.min(chip.implicitWidth, 150) + 12
                                    + tools.width > room

    implicitHeight: wrapped ? 108 : 68

    TsText {
        id: title
        anchors { left: parent.left; leftMargin: 24; verticalCenter: chip.verticalCenter }
        width: Math.min(Math.ceil(implicitWidth), 160)
        text: l10n.navBrowse
        textStyle: theme.titleLarge
        Accessible.role: Accessible.Heading
    }
    BrowseDriveChip {
        id: chip
        anchors { left: title.right; leftMargin: 12; top: parent.top; topMargin: 20 }
        width: Math.min(implicitWidth, header.room - title.width - 12
                                       - (header.wrapped ? 0 : tools.width + 12))
        vm: header.vm
    }
    Loader {
        id: tools
        anchors { right: parent.right; rightMargin: 24; bottom: parent.bottom; bottomMargin: 12 }
        sourceComponent: header.vm.view.launcher ? search : toolbar
    }

    Component {
        id: search

        TsTextField {
            objectName: "browse.launcher.search"
            iconName: "search"
            hint: l10n.browseSearchDrivesHint
            value: header.vm.launcherQuery
            onEdited: header.vm.launcherQuery = text
            onAccepted: if (header.vm.allCards.length === 1) header.vm.pick(header.vm.allCards[0].guid)
        }
    }
    Component {
        id: toolbar
        BrowseToolbar { vm: header.vm; compact: header.room < 820 }
    }
}
