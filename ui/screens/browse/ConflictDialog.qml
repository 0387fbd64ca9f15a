import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

TsDialog {
    id: dialog

    component Hint: TsText {
        textStyle: theme.bodySmall
        color: theme.textMuted
        Accessible.ignored: true
    }
    component Choice: Toggle {
        id: choice

        required property QtObject vm
        property int number  // Of its BrowseConflictChoice.
        property string hint
        property var example: []

        Layout.fillWidth: true
        verticalPadding: 6
        value: vm.choice === number
        Accessible.role: Accessible.RadioButton
        Accessible.description: hint + " " + example.join("")
        onClicked: vm.select(number)

        contentItem: GridLayout {
            columns: 2
            columnSpacing: 10
            rowSpacing: 0

            ChoiceMark { round: true; value: choice.value; focused: choice.visualFocus }
            TsText {
                Layout.fillWidth: true
                text: choice.text
                color: enabled ? theme.textPrimary : theme.textMuted
                Accessible.ignored: true
            }
            Hint { Layout.row: 1; Layout.column: 1; Layout.fillWidth: true; text: choice.hint; lines: 0 }
            RowLayout {
                Layout.row: 2
                Layout.column: 1
                Layout.topMargin: 2
                visible: choice.example.length > 0
                spacing: 2

                Hint {
                    Layout.fillWidth: true
                    Layout.maximumWidth: Math.ceil(implicitWidth)
                    text: choice.example[0] || ""
                    color: theme.textSecondary
                }
                Rectangle {
                    visible: figure.text !== ""
                    implicitWidth: Math.ceil(figure.implicitWidth) + 6
                    implicitHeight: figure.implicitHeight
                    radius: 6
                    color: theme.brandSoft

                    Hint { id: figure; anchors.centerIn: parent; text: choice.example[1] || ""; color: theme.brand }
                }
                Hint { Layout.fillWidth: true; text: choice.example[2] || ""; color: theme.textSecondary }
            }
        }
    }

    objectName: "browse.conflict.dialog"
    title: l10n.browseConflictTitle(vm.count)
    contentWidth: 420

    TsText { Layout.fillWidth: true; text: l10n.browseConflictBody; lines: 0 }
    Hint {
        objectName: "browse.conflict.sample"
        Layout.fillWidth: true
        Layout.topMargin: 4
        Layout.bottomMargin: 8
        text: dialog.vm.sample
        lines: 2
        Accessible.ignored: false
    }
    Choice {
        objectName: "browse.conflict.skip"
        vm: dialog.vm
        number: 0
        text: l10n.browseConflictSkip
        hint: l10n.browseConflictSkipHint
    }
    Choice {
        objectName: "browse.conflict.overwrite"
        vm: dialog.vm
        number: 1
        enabled: vm.canOverwrite
        text: l10n.browseConflictOverwrite
        hint: vm.overwriteHint
    }
    Choice {
        objectName: "browse.conflict.keepBoth"
        vm: dialog.vm
        number: 2
        text: l10n.browseConflictKeepBoth
        hint: l10n.browseConflictKeepBothHint
        example: vm.suggestion
    }

    buttons: [
        TsButton {
            objectName: "browse.conflict.cancel"
            kind: "text"
            text: l10n.commonCancel
            onClicked: dialog.vm.close()
        },
        TsButton {
            objectName: "browse.conflict.apply"
            kind: "filled"
            text: l10n.browseConflictApply
            onClicked: dialog.vm.apply()
        }
    ]
}
