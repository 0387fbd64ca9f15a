import QtQuick 2.15

// The small line above a group of a list.
TsText {
    topPadding: 12
    bottomPadding: 4
    textStyle: theme.labelSmall
    Accessible.role: Accessible.Heading
}
