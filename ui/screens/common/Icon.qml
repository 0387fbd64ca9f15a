import QtQuick 2.15

// A picture of the Material icon font, by its name there. Screen readers skip it, unless it has a
// tooltip.
Item {
    id: icon

    property string name
    property int size: 18
    property alias color: glyph.color
    property string tooltip
    // Turns round in a right-to-left layout.
    property bool directional: /_(left|right|back|forward)$/.test(name)

    implicitWidth: size
    implicitHeight: size
    Accessible.ignored: tooltip === ""
    Accessible.role: Accessible.Graphic
    Accessible.name: tooltip

    Text {
        id: glyph
        anchors.centerIn: parent
        text: icon.name
        textFormat: Text.PlainText
        color: theme.textSecondary
        font.family: theme.iconFamily
        font.pixelSize: icon.size
        font.hintingPreference: Font.PreferNoHinting
        transform: Scale {
            origin.x: glyph.width / 2
            xScale: icon.directional && icon.LayoutMirroring.enabled ? -1 : 1
        }
        Accessible.ignored: true
    }
}
