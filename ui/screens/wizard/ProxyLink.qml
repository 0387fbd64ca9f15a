import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Leads to the drive's proxy form.
TsButton {
    objectName: "driveAdd.proxyLink"
    Layout.leftMargin: -horizontalPadding
    kind: "text"
    text: l10n.driveAddProxySettings + (l10n.rightToLeft ? " ←" : " →")
}
