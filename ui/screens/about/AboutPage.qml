import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../common"

FocusScope {
    id: page

    required property QtObject vm

    objectName: "about.page"

    PageHeader { id: header; width: parent.width; title: l10n.navAbout }
    Divider { id: divider; anchors.top: header.bottom; width: parent.width }

    TsScrollView {
        anchors { fill: parent; topMargin: header.height + divider.height }
        padding: 24
        maximumContentWidth: 760

        GridLayout {
            readonly property bool roomy: buttons.implicitWidth + 240 <= Math.min(page.width - 48, 760)

            Layout.bottomMargin: 24
            columns: roomy ? 2 : 1
            rowSpacing: 16

            RowLayout {
                spacing: 14

                Logo { size: 48; productName: page.vm.product }
                ColumnLayout {
                    spacing: 0

                    TsText {
                        Layout.fillWidth: true
                        text: page.vm.product
                        textStyle: theme.headlineSmall
                    }
                    TsText {
                        objectName: "about.version"
                        text: l10n.aboutVersion(page.vm.version)
                        color: theme.textSecondary
                    }
                    TsText { text: l10n.aboutCopyright; textStyle: theme.bodySmall }
                }
            }
            Row {
                id: buttons
                spacing: 8

                TsButton {
                    objectName: "about.checkUpdate"
                    text: l10n.aboutCheckUpdate
                    onClicked: page.vm.checkForUpdates()
                }
                TsButton {
                    objectName: "about.openSource"
                    text: l10n.aboutOpenSource
                    onClicked: page.vm.openLicenses()
                }
            }
        }
        UpdateLine {
            Layout.fillWidth: true
            Layout.bottomMargin: 24
            line: page.vm.updateLine
            onDownload: page.vm.download()
        }
        TsFormSection {
            objectName: "about.section.releaseNotes"
            visible: page.vm.notesLoading || notes.count > 0
            title: l10n.aboutReleaseNotes

            TsCard {
                Layout.fillWidth: true
                implicitHeight: column.implicitHeight + 32
                radius: 9

                TsColumn {
                    id: column
                    anchors { left: parent.left; right: parent.right; top: parent.top; margins: 16 }
                    spacing: 14

                    ProgressRing {
                        Layout.alignment: Qt.AlignHCenter
                        visible: page.vm.notesLoading
                        size: 20
                    }
                    Repeater {
                        id: notes
                        model: page.vm.notes

                        ColumnLayout {
                            required property var modelData
                            required property int index

                            spacing: 14

                            Divider { Layout.fillWidth: true; visible: index > 0 }
                            ReleaseNoteBlock { note: modelData }
                        }
                    }
                    TsButton {
                        objectName: "about.releaseNotes.all"
                        Layout.alignment: Qt.AlignRight
                        Layout.margins: -6
                        visible: page.vm.moreNotes
                        kind: "text"
                        compact: true
                        text: l10n.aboutReleaseNotesAll
                        onClicked: page.vm.openAllNotes()
                    }
                }
            }
        }
    }
}
