import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A drop-down in a frame, perhaps with its unit after it.
RowLayout {
    id: choice

    property alias key: dropdown.objectName
    property alias value: dropdown.value
    property alias items: dropdown.items
    property alias suffix: unit.text

    signal edited(var value)

    spacing: 8

    Rectangle {
        implicitWidth: dropdown.implicitWidth
        implicitHeight: dropdown.implicitHeight
        radius: 6
        color: "transparent"
        border.color: enabled ? theme.borderStrong : theme.border

        TsDropdown {
            id: dropdown
            anchors.fill: parent
            atEnd: true
            onEdited: choice.edited(value)
        }
    }
    TsText {
        id: unit
        visible: text !== ""
        color: enabled ? theme.textSecondary : theme.textMuted
    }
}
