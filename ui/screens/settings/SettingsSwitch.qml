import QtQuick 2.15
import "../common"

SettingsRow {
    id: row

    property alias key: toggle.objectName
    property alias value: toggle.value

    signal edited(bool value)

    TsSwitch { id: toggle; text: row.label; onEdited: row.edited(value) }
}
