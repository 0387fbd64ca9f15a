import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A note in the column of a page or of a section.
NoticeBox {
    Layout.fillWidth: true
    Layout.bottomMargin: 8
    label.textStyle: theme.bodySmall
    label.color: theme.textPrimary
}
