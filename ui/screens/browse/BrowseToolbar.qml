import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

RowLayout {
    id: toolbar

    required property QtObject vm
    property bool compact: false
    readonly property var view: vm.view
    property bool filterOpened: false

    component Action: IconButton {
        required property QtObject vm
        property string command
        property string label

        objectName: "browse.toolbar." + command
        iconSize: 20
        text: vm.tooltipLabel(label)
        tooltip: text
        color: enabled ? theme.textSecondary : theme.alpha(theme.textMuted, 0.5)
        onClicked: vm.run(command)
    }
    component Separator: Divider {
        Layout.leftMargin: 4
        Layout.rightMargin: 4
        implicitHeight: 20
        color: theme.borderStrong
    }

    objectName: "browse.toolbar"
    height: 36
    spacing: 2
    Component.onCompleted: filterOpened = vm.filterText !== ""

    TsMenuAnchor {
        id: uploadMenu
        Layout.rightMargin: toolbar.compact ? 4 : 8
        atEnd: false
        enabled: toolbar.view.folderReady
        entries: [{ key: "browse.toolbar.upload.files", label: l10n.browseUploadFiles,
                    icon: "upload_file", value: "uploadFiles", disabled: !enabled },
                  { key: "browse.toolbar.upload.folder", label: l10n.browseUploadFolder,
                    icon: "drive_folder_upload", value: "uploadFolder", disabled: !enabled }]
        onChosen: toolbar.vm.run(entry.value)

        TsButton {
            id: upload

            readonly property int arrowRoom: toolbar.compact ? 0 : 14

            objectName: "browse.toolbar.upload"
            kind: "filled"
            iconName: "upload"
            text: toolbar.compact ? "" : l10n.browseUpload
            tooltip: toolbar.compact ? l10n.browseUpload : ""
            spacing: toolbar.compact ? 0 : 6
            horizontalPadding: toolbar.compact ? 8 : 12
            leftPadding: horizontalPadding + (mirrored ? arrowRoom : 0)
            rightPadding: horizontalPadding + (mirrored ? 0 : arrowRoom)
            onClicked: uploadMenu.toggle()

            Icon {
                anchors { right: parent.right; rightMargin: 6; verticalCenter: parent.verticalCenter }
                visible: !toolbar.compact
                name: "arrow_drop_down"
                color: upload.foreground
            }
        }
    }
    TsButton {
        objectName: "browse.toolbar.newFolder"
        Layout.rightMargin: 6
        visible: !toolbar.compact
        enabled: toolbar.view.folderReady
        iconName: "create_new_folder"
        text: l10n.browseNewFolder
        onClicked: toolbar.vm.run("newFolder")
    }
    Action {
        vm: toolbar.vm
        visible: toolbar.compact
        enabled: toolbar.view.folderReady
        command: "newFolder"
        iconName: "create_new_folder"
        label: l10n.browseNewFolder
    }
    Action {
        vm: toolbar.vm
        objectName: "browse.toolbar.refresh"
        enabled: toolbar.view.folderReady
        command: "refreshWithLocks"
        iconName: "refresh"
        label: l10n.browseRefresh
    }
    Action {
        vm: toolbar.vm
        objectName: "browse.toolbar.lock"
        visible: toolbar.view.showLockButton
        enabled: toolbar.view.locksReady
        command: "toggleLockPanel"
        iconName: "lock_outline"
        label: l10n.browseLockedFiles
        tooltip: enabled ? text : l10n.browseLockSessionFailed
        color: toolbar.view.showLockPanel ? theme.brand
             : enabled ? theme.textSecondary : theme.alpha(theme.textMuted, 0.5)

        Rectangle {
            anchors { right: parent.right; top: parent.top }
            visible: lockCount.text !== ""
            width: Math.max(height, Math.ceil(lockCount.implicitWidth) + 6)
            height: 14
            radius: 7
            color: theme.brand

            TsText {
                id: lockCount
                objectName: "browse.toolbar.lock.count"
                anchors.centerIn: parent
                text: toolbar.view.lockBadge
                textStyle: theme.labelSmall
                font.pixelSize: 9
                color: theme.onBrand
            }
        }
    }
    Separator {}
    Action {
        vm: toolbar.vm
        enabled: toolbar.view.canDownload
        command: "download"
        iconName: "download"
        label: l10n.browseDownload
    }
    Action {
        vm: toolbar.vm
        enabled: toolbar.view.canRename
        command: "rename"
        iconName: "drive_file_rename_outline"
        label: l10n.browseRename
        tooltip: toolbar.view.renameTooltip
    }
    Action {
        vm: toolbar.vm
        enabled: toolbar.view.canMove
        command: "move"
        iconName: "drive_file_move"
        label: l10n.browseMove
        tooltip: toolbar.view.moveTooltip
    }
    Action {
        vm: toolbar.vm
        enabled: toolbar.view.canDelete
        command: "delete"
        iconName: "delete_outline"
        label: l10n.browseDelete
        tooltip: toolbar.view.deleteTooltip
        color: enabled ? theme.danger : theme.alpha(theme.textMuted, 0.5)
    }
    Separator {}
    IconButton {
        objectName: "browse.toolbar.filter.toggle"
        visible: !filter.visible
        enabled: toolbar.view.folderReady
        iconName: "search"
        iconSize: 20
        tooltip: l10n.browseFilterTooltip
        onClicked: {
            toolbar.filterOpened = true
            filter.forceActiveFocus()
        }
    }
    TsTextField {
        id: filter
        objectName: "browse.toolbar.filter"
        Layout.leftMargin: 4
        implicitWidth: toolbar.compact ? 142 : 190
        visible: !toolbar.compact || toolbar.filterOpened || text !== ""
        enabled: toolbar.view.folderReady
        iconName: "search"
        hint: l10n.browseFilterHint
        value: toolbar.vm.filterText
        onEdited: {
            toolbar.filterOpened = toolbar.compact  // Emptying it must not take it away.
            toolbar.vm.filterText = text
        }
    }
}
