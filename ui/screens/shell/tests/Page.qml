import QtQuick 2.15
import QtQuick.Layouts 1.15
import "../../common"

ColumnLayout {
    required property QtObject vm

    objectName: "page." + vm.objectName

    PageHeader {
        title: vm.objectName

        TsTextField { objectName: "field" }
    }
    EmptyState { Layout.fillWidth: true; Layout.fillHeight: true; iconName: "storage" }
}
