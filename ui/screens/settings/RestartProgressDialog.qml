import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    objectName: "settings.restart.progress"
    contentWidth: 280
    Accessible.name: l10n.settingsRestartProgress

    RowLayout {
        spacing: 16

        ProgressRing { size: 20 }
        TsText { Layout.fillWidth: true; text: l10n.settingsRestartProgress; lines: 0 }
    }
}
