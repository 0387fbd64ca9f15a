import QtQuick 2.15
import QtQuick.Window 2.15
import Tessara 1.0

// The product's logo; its initial when the picture can't be loaded.
Item {
    id: logo

    property int size: 24
    property url source: "qrc:/ui/assets/logo_tessara.png"
    property string productName: "Tessara"

    implicitWidth: size
    implicitHeight: size

    Image {
        id: picture
        anchors.fill: parent
        source: logo.source
        sourceSize: Qt.size(logo.size * Screen.devicePixelRatio, logo.size * Screen.devicePixelRatio)
    }
    GradientBox {
        anchors.fill: parent
        visible: picture.status !== Image.Ready
        radius: logo.size / 4
        from: theme.brand
        to: theme.brandSecondary

        TsText {
            anchors.centerIn: parent
            text: logo.productName.charAt(0)
            textStyle: theme.titleSmall
            color: theme.onBrand
        }
    }
}
