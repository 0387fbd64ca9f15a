import QtQuick 2.15

// A drive's picture or initials, with its marks. `avatar` is an AvatarView (drives/provider_icons.h).
Item {
    id: root

    required property var avatar
    property int size: 38
    property string actionNeeded  // What the red dot says; none without it.
    property bool showTooltips: false
    readonly property real unit: size / 38
    readonly property string key: "drives.row." + avatar.driveId

    implicitWidth: size
    implicitHeight: size

    Rectangle {
        anchors.fill: parent
        radius: root.size >= 38 ? 12 : 6
        color: root.avatar.icon ? theme.surfaceRaised : theme[root.avatar.tone || "brand"]
        border.width: root.avatar.icon && root.size >= 38 ? 1 : 0
        border.color: theme.border

        Image {
            objectName: root.key + ".icon"
            anchors { fill: parent; margins: 5 * root.unit }
            visible: root.avatar.icon !== ""
            source: root.avatar.icon
            sourceSize: Qt.size(width * 2, height * 2)
            fillMode: Image.PreserveAspectFit
        }
        TsText {
            objectName: root.key + ".initials"
            anchors.centerIn: parent
            visible: root.avatar.icon === ""
            text: root.avatar.initials
            textStyle: theme.labelSmall
            font.weight: Font.ExtraBold
            font.pixelSize: root.size < 38 ? Math.round(0.4375 * root.size) : textStyle.size
            color: theme.onBrand
            Accessible.ignored: true
        }
    }
    Rectangle {
        readonly property string tooltip: !root.showTooltips ? ""
                                        : root.avatar.isTeam ? l10n.driveBadgeTeam : l10n.driveBadgeLocal

        objectName: root.key + (root.avatar.isTeam ? ".team" : ".local")
        anchors { right: parent.right; bottom: parent.bottom; margins: -2 * root.unit }
        visible: root.avatar.isTeam || root.avatar.isLocal
        width: Math.round(18 * root.unit)
        height: width
        radius: width / 2
        color: theme.surface
        border.color: theme.border
        Accessible.role: Accessible.Graphic
        Accessible.name: tooltip

        Icon {
            anchors.centerIn: parent
            name: root.avatar.isTeam ? "group" : "computer"
            size: Math.round(12 * root.unit)
            color: theme.textMuted
        }
    }
    Rectangle {
        readonly property string tooltip: root.showTooltips ? root.actionNeeded : ""

        objectName: root.key + ".actionNeeded"
        anchors { left: parent.left; top: parent.top; margins: -2 * root.unit }
        visible: root.actionNeeded !== ""
        width: Math.round(12 * root.unit)
        height: width
        radius: width / 2
        color: theme.danger
        border.width: 2
        border.color: theme.surface
        Accessible.role: Accessible.Graphic
        Accessible.name: root.actionNeeded
    }
}
