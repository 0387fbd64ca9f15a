import QtQuick 2.15

// The base of switches, check boxes and radio marks. It never changes `value` itself: it asks
// through `edited`, so that it always shows the real state.
Pressable {
    property bool value: false

    signal edited(bool value)

    onClicked: edited(!value)
    Accessible.role: Accessible.CheckBox
    Accessible.checkable: true
    Accessible.checked: value
    Accessible.onToggleAction: clicked()
}
