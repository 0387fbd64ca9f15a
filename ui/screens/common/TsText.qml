import QtQuick 2.15

// The only way to show a text. It never reads markup: names and messages come from elsewhere.
// What is cut off is whole in the tooltip.
Text {
    property var textStyle: theme.bodyMedium
    property int lines: 1  // At most; 0 for as many as it takes.
    property string tooltip: truncated ? text : ""

    textFormat: Text.PlainText
    color: theme[textStyle.tone]
    font.family: textStyle.family
    font.pixelSize: textStyle.size
    font.weight: textStyle.weight
    font.letterSpacing: textStyle.letterSpacing
    lineHeightMode: Text.FixedHeight
    lineHeight: textStyle.lineHeight
    horizontalAlignment: Text.AlignLeft  // Spelled out, it follows the layout and not the text.
    verticalAlignment: Text.AlignVCenter
    wrapMode: lines === 1 ? Text.NoWrap : Text.Wrap
    maximumLineCount: lines || 100000
    elide: lines ? Text.ElideRight : Text.ElideNone

    Accessible.role: Accessible.StaticText
    Accessible.name: tooltip ? toolkit.labelWithTooltip(text, tooltip) : text
}
