import QtQuick 2.15

// Marks a setting that is locked; `tooltip` says why.
Icon {
    name: "lock_outline"
    size: 14
    color: theme.textMuted
}
