import QtQuick 2.15
import "../common"

// Shows an UploadLine.
TsText {
    required property var line

    objectName: line.key
    visible: text !== ""
    text: line.text
    tooltip: line.tooltip || (truncated ? text : "")
    textStyle: theme.bodySmall
    color: theme[line.tone || textStyle.tone]
}
