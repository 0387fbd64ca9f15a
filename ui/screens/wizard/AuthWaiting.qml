import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// Shown while the user signs in to the storage in the web browser.
Item {
    objectName: "driveAdd.authWait"

    TsColumn {
        anchors.centerIn: parent
        width: Math.min(420, parent.width - 48)
        spacing: 16

        ProgressRing { Layout.alignment: Qt.AlignHCenter }

        TsText {
            Layout.fillWidth: true
            text: l10n.driveAddWaitAuthBody
            color: theme.textSecondary
            horizontalAlignment: Text.AlignHCenter
            lines: 0
        }
    }
}
