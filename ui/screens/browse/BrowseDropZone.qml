import QtQuick 2.15

// Takes the entries that are dragged within the browser, for the folder `path`.
DropArea {
    id: zone

    required property QtObject vm
    property string path

    keys: ["browse.entries"]
    onEntered: drag.accepted = vm.canDropInto(path)
    onDropped: vm.dropInto(path)

    Rectangle {
        anchors.fill: parent
        visible: zone.containsDrag
        radius: 6
        color: theme.brandSoft
        border.width: 1.5
        border.color: theme.brand
    }
}
