import QtQuick 2.15
import "../common"

// A storage type's picture, or its initials. `choice` is a ProtocolChoice.
Rectangle {
    id: icon

    required property var choice

    implicitWidth: 20
    implicitHeight: 20
    radius: 6
    color: choice.icon ? "transparent" : theme.brandSoft

    Image {
        anchors.fill: parent
        source: icon.choice.icon
        sourceSize: Qt.size(40, 40)
    }

    TsText {
        anchors.centerIn: parent
        visible: icon.choice.icon === ""
        text: icon.choice.initials
        textStyle: theme.labelSmall
        font { pixelSize: 9; letterSpacing: 0; weight: Font.Bold }
        color: theme.brand
        Accessible.ignored: true
    }
}
