import QtQuick 2.15
import "../common"

// How full a drive is; `quota` is a QuotaView.
Column {
    id: gauge

    required property var quota

    width: 104
    topPadding: 4
    spacing: 4

    TsProgressBar {
        width: parent.width
        fraction: gauge.quota.fraction
        fill.objectName: gauge.objectName + ".fill"
        fill.color: theme[gauge.quota.tone || "brand"]
    }
    TsText {
        width: parent.width
        horizontalAlignment: Text.AlignRight
        text: gauge.quota.text
        textStyle: theme.labelSmall
        font.letterSpacing: 0
    }
}
