import QtQuick 2.15
import "../common"

// A small button of the uploads page. Without a text it is not there.
TsButton {
    property bool danger: false

    visible: text !== ""
    compact: true
    kind: danger ? "text" : "outlined"
    accent: danger ? theme.danger : theme.brand
}
