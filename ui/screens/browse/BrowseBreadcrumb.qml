import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

RowLayout {
    id: breadcrumb

    required property QtObject vm

    height: 28
    spacing: 2

    IconButton {
        objectName: "browse.breadcrumb.home"
        size: 28
        iconSize: 16
        iconName: "grid_view"
        tooltip: l10n.browseBreadcrumbHome
        onClicked: breadcrumb.vm.run("home")
    }
    Repeater {
        model: breadcrumb.vm.crumbs

        RowLayout {
            id: step

            required property var modelData
            readonly property bool tappable: modelData.depth >= 0 && !modelData.current

            Layout.maximumWidth: implicitWidth
            spacing: 2

            Icon { name: "chevron_right"; size: 12; color: theme.textMuted }
            Pressable {
                id: crumb
                objectName: step.modelData.key
                Layout.fillWidth: true
                horizontalPadding: 6
                text: step.modelData.text
                focusPolicy: step.tappable ? Qt.TabFocus : Qt.NoFocus
                Accessible.role: step.tappable ? Accessible.Link : Accessible.StaticText
                onClicked: if (step.tappable) breadcrumb.vm.navigateTo(step.modelData.depth)

                background: Rectangle {
                    implicitHeight: 26
                    radius: 6
                    color: step.tappable && crumb.hovered ? theme.surfaceHover : "transparent"
                    border.width: crumb.visualFocus ? 1.5 : 0
                    border.color: theme.focusRing

                    BrowseDropZone {
                        objectName: "browse.drop.crumb." + step.modelData.depth
                        anchors.fill: parent
                        visible: step.modelData.depth >= 0
                        vm: breadcrumb.vm
                        path: step.modelData.path
                    }
                }
                contentItem: TsText {
                    text: crumb.text
                    font.weight: step.modelData.current ? Font.DemiBold : Font.Medium
                    color: step.modelData.current ? theme.textPrimary : theme.textSecondary
                    Accessible.ignored: true
                }
            }
        }
    }
    Item { Layout.fillWidth: true }
}
