import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// A connector's sign-in or option form; `form` is a DynamicForm (wizard/dynamic_form.h), or null.
ColumnLayout {
    id: groups

    required property QtObject form

    Layout.fillWidth: true
    spacing: 16

    Repeater {
        model: groups.form ? groups.form.groups : []

        ColumnLayout {
            id: group

            required property var modelData

            objectName: modelData.key
            spacing: 0

            RowLayout {
                Layout.bottomMargin: 10
                visible: group.modelData.text !== ""
                spacing: 4

                TsText {
                    Layout.fillWidth: true
                    Layout.maximumWidth: Math.ceil(implicitWidth)
                    text: group.modelData.text
                    textStyle: theme.labelSmall
                    font.letterSpacing: 1
                    Accessible.role: Accessible.Heading
                }

                FormLockIcon {
                    objectName: group.objectName + ".lock"
                    visible: group.modelData.locked
                    tooltip: l10n.driveFormTeamMemberLocked
                }

                Item { Layout.fillWidth: true }
            }

            // By number: a model of objects warns when they end before their rows.
            Repeater {
                model: group.modelData.fields.length

                FormFieldRow {
                    required property int index

                    field: group.modelData.fields[index]
                }
            }
        }
    }
}
