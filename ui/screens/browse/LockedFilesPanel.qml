import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Every lock of the open drive.
Rectangle {
    id: panel

    required property QtObject vm

    component Detail: TsText {
        Layout.fillWidth: true
        textStyle: theme.bodySmall
        color: theme.textMuted
    }

    objectName: "browse.lockPanel"
    color: theme.surface

    RowLayout {
        id: header
        anchors { left: parent.left; right: parent.right; margins: 16 }
        height: 68
        spacing: 4

        Icon { Layout.rightMargin: 6; name: "lock_outline" }
        ColumnLayout {
            spacing: 0

            TsText { Layout.fillWidth: true; text: l10n.browseLockedFiles; textStyle: theme.titleSmall }
            Detail { text: l10n.browseLockPanelCount(panel.vm.drive.name, list.count) }
        }
        IconButton {
            objectName: "browse.lockPanel.refresh"
            size: 24
            iconSize: 16
            iconName: "refresh"
            tooltip: l10n.browseRefresh
            onClicked: panel.vm.run("refreshLockPanel")
        }
        IconButton {
            objectName: "browse.lockPanel.close"
            size: 24
            iconSize: 16
            iconName: "close"
            tooltip: l10n.commonClose
            onClicked: panel.vm.run("toggleLockPanel")
        }
    }
    Divider { anchors { left: parent.left; right: parent.right; top: header.bottom } }

    ProgressRing {
        objectName: "browse.lockPanel.loading"
        anchors.centerIn: list
        visible: list.count === 0 && panel.vm.view.locksLoading
        size: 24
    }
    EmptyState {
        objectName: "browse.lockPanel.empty"
        anchors.fill: list
        visible: list.count === 0 && !panel.vm.view.locksLoading
        framed: false
        iconName: "lock_open"
        title: l10n.browseLockPanelEmpty
        text: l10n.browseLockPanelEmptyHint
    }
    TsListView {
        id: list
        anchors { fill: parent; topMargin: header.height + 1 }
        model: panel.vm.lockRows

        delegate: Rectangle {
            id: line

            required property var row

            objectName: "browse.lockPanel.row." + row.key
            width: list.width
            height: lines.implicitHeight + 20
            color: hover.hovered ? theme.surfaceHover : "transparent"
            Accessible.role: Accessible.ListItem
            Accessible.name: row.name

            HoverHandler { id: hover }
            ColumnLayout {
                id: lines
                anchors { left: parent.left; right: parent.right; top: parent.top; margins: 16; topMargin: 10 }
                spacing: 2

                RowLayout {
                    spacing: 8

                    TsText {
                        Layout.fillWidth: true
                        Layout.maximumWidth: Math.ceil(implicitWidth)
                        text: line.row.name
                        font.weight: Font.DemiBold
                        color: theme.textPrimary
                    }
                    TsBadge {
                        readonly property string tooltip: l10n.browseLockPanelMissingHint

                        objectName: "browse.lockPanel.missing." + line.row.key
                        implicitHeight: 20
                        visible: line.row.missing
                        color: "transparent"
                        border.color: theme.warning
                        label.color: theme.warning
                        text: l10n.browseLockPanelMissing
                    }
                    Item { Layout.fillWidth: true }
                }
                Detail { text: line.row.key; textStyle: theme.mono(theme.bodySmall) }
                RowLayout {
                    spacing: 8

                    Detail {
                        Layout.maximumWidth: Math.ceil(implicitWidth)
                        text: line.row.owner
                        font.weight: line.row.ownAccount ? Font.DemiBold : Font.Normal
                        color: line.row.ownAccount ? theme.brand : theme.textSecondary
                    }
                    Detail { text: line.row.device }
                }
            }
            Rectangle {
                anchors { fill: buttons; leftMargin: -4; rightMargin: -4 }
                visible: buttons.opacity > 0
                color: line.color
            }
            // Long labels stand one below the other.
            Grid {
                id: buttons
                columns: goTo.implicitWidth + release.implicitWidth + 24 <= line.width ? 2 : 1
                horizontalItemAlignment: Grid.AlignRight
                anchors { right: parent.right; top: parent.top; rightMargin: 12; topMargin: 6 }
                opacity: hover.hovered || goTo.activeFocus || release.activeFocus ? 1 : 0
                columnSpacing: 6
                rowSpacing: 2

                TsButton {
                    id: goTo
                    objectName: "browse.lockPanel.goto." + line.row.key
                    visible: line.row.canGoTo
                    compact: true
                    text: l10n.browseLockPanelGoTo
                    onClicked: panel.vm.goToLock(line.row.key)
                }
                TsButton {
                    id: release
                    objectName: (line.row.mine ? "browse.lockPanel.unlock." : "browse.lockPanel.forceUnlock.")
                                + line.row.key
                    compact: true
                    kind: line.row.mine ? "outlined" : "text"
                    accent: theme.danger
                    text: line.row.mine ? l10n.browseUnlock : l10n.browseForceUnlock
                    onClicked: panel.vm.releaseLock(line.row.key)

                    Rectangle {
                        anchors.fill: parent
                        visible: !line.row.mine
                        radius: 6
                        color: "transparent"
                        border.color: theme.danger
                    }
                }
            }
            Divider { anchors { left: parent.left; right: parent.right; bottom: parent.bottom } }
        }
    }
    Divider { anchors { left: parent.left; top: parent.top; bottom: parent.bottom } }
}
