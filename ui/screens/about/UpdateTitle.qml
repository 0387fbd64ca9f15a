import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// "Update Available", with the badge of a beta.
RowLayout {
    property alias beta: badge.visible
    property alias betaKey: badge.objectName
    property alias textStyle: label.textStyle

    spacing: 8

    TsText {
        id: label
        Layout.fillWidth: true
        Layout.maximumWidth: Math.ceil(implicitWidth)
        text: l10n.updateOfferTitle
        Accessible.role: Accessible.Heading
    }
    TsBadge { id: badge; text: l10n.aboutReleaseBeta }
    Item { Layout.fillWidth: true }
}
