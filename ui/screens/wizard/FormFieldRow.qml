import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

// One field of a connector's form; `field` is a FormField (wizard/dynamic_form.h).
Item {
    id: row

    required property QtObject field
    readonly property var view: field.view
    readonly property bool choice: view.kind === "checkbox" || view.kind === "radio"

    Layout.fillWidth: true
    implicitHeight: Math.max(label.y + label.height, body.y + body.height) + (choice ? 4 : 10)

    TsText {
        id: heading
        width: parent.width
        height: text ? implicitHeight + 8 : 0
        text: row.view.heading
        textStyle: theme.labelMedium
    }

    TsText {
        id: label
        anchors.left: parent.left
        y: heading.height + (row.choice ? 6 : 8)
        width: 158
        text: row.view.label
        color: row.view.enabled ? theme.textPrimary : theme.textSecondary
        lines: 3
    }

    Column {
        id: body
        anchors { left: label.right; leftMargin: 16; right: parent.right }
        y: heading.height
        spacing: 4

        Loader {
            width: parent.width
            sourceComponent: ({ text: textBox, url: address, checkbox: checkBox, radio: radio,
                                browse: fileBox, offset: offset })[row.view.kind]
        }

        TsText {
            width: parent.width
            visible: text !== ""
            text: row.view.help
            textStyle: theme.bodySmall
            lines: 0
        }
    }

    Component {
        id: textBox

        FormTextBox {
            key: row.view.key
            name: row.view.label
            editable: row.view.enabled
            shown: row.view.text
            hint: row.view.hint
            error: row.view.error
            secret: row.view.secret
            revealable: row.view.revealable
            onEdited: row.field.setText(text)
            Component.onCompleted: if (row.field.takesFocus) Qt.callLater(takeFocus)
        }
    }

    Component {
        id: address

        RowLayout {
            LayoutMirroring.enabled: false  // An address reads from the left in every language.
            LayoutMirroring.childrenInherit: true
            spacing: 6

            ReadonlyBox {
                objectName: row.view.key + ".scheme"
                Layout.alignment: Qt.AlignTop
                enabled: row.view.enabled
                text: row.view.scheme
            }

            FormTextBox {
                key: row.view.key + ".host"
                Layout.alignment: Qt.AlignTop
                Layout.fillWidth: true
                name: row.view.label || l10n.driveAddProxyHost
                editable: row.view.enabled
                shown: row.view.text
                hint: row.view.hint
                onEdited: row.field.typeHost(text)
                onCompleted: row.field.completeHost(text)
                Component.onCompleted: if (row.field.takesFocus) Qt.callLater(takeFocus)
            }

            Column {
                spacing: 2

                FormTextBox {
                    key: row.view.key + ".port"
                    width: 100
                    name: l10n.driveFormPort
                    editable: row.view.enabled
                    shown: row.view.port
                    onEdited: row.field.typePort(text)
                }

                TsText { leftPadding: 12; text: l10n.driveFormPort; textStyle: theme.bodySmall }
            }
        }
    }

    // A click takes the focus, so that a text box is complete before a rule changes its value.
    Component {
        id: checkBox

        TsCheckRow {
            objectName: row.view.key
            enabled: row.view.enabled
            focusPolicy: Qt.StrongFocus
            text: row.view.caption
            value: row.view.checked
            onClicked: row.field.press()
        }
    }

    Component {
        id: radio

        TsRadioRow {
            objectName: row.view.key
            enabled: row.view.enabled
            focusPolicy: Qt.StrongFocus
            text: row.view.caption
            value: row.view.checked
            onClicked: row.field.press()
        }
    }

    Component {
        id: fileBox

        RowLayout {
            spacing: 8

            FormTextBox {
                key: row.view.key
                Layout.fillWidth: true
                name: row.view.label
                editable: row.view.enabled
                leftToRight: true
                shown: row.view.text
                hint: row.view.hint
                onEdited: row.field.setText(text)
            }

            TsButton {
                objectName: row.view.key + ".browse"
                Layout.preferredHeight: 36
                enabled: row.view.enabled
                focusPolicy: Qt.StrongFocus
                text: l10n.driveFormBrowse
                onClicked: row.field.browse()
            }
        }
    }

    Component {
        id: offset

        RowLayout {
            spacing: 8

            FormTextBox {
                key: row.view.key + ".hours"
                Layout.preferredWidth: 72
                name: row.view.hoursLabel
                editable: row.view.enabled
                shown: row.view.hours
                input.horizontalAlignment: TextInput.AlignRight
                input.validator: RegularExpressionValidator { regularExpression: /-?\d{0,3}/ }
                onEdited: row.field.typeHours(text)
            }

            TsText { text: row.view.hoursLabel; color: theme.textSecondary }

            FormTextBox {
                key: row.view.key + ".mins"
                Layout.preferredWidth: 72
                name: row.view.minutesLabel
                editable: row.view.enabled
                shown: row.view.minutes
                input.horizontalAlignment: TextInput.AlignRight
                input.validator: RegularExpressionValidator { regularExpression: /-?[0-5]?\d?/ }
                onEdited: row.field.typeMinutes(text)
            }

            TsText { Layout.fillWidth: true; text: row.view.minutesLabel; color: theme.textSecondary }
        }
    }
}
