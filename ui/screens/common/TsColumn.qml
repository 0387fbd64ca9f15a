import QtQuick 2.15
import QtQuick.Layouts 1.15

// A ColumnLayout that is as high as its content. A plain one that is in no other layout warns of a
// "recursive rearrange" when a text in it wraps: it starts anew while it is still laying out.
ColumnLayout {
    id: column

    height: 1
    spacing: 0

    Binding { target: column; property: "height"; value: column.implicitHeight; delayed: true }
}
