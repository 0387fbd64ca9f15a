#include "connectors/microsoft365/tests/storages.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"

namespace {

template <class Storage>
test::ConformanceRow Row(const char* name) {
  return {.name = name,
          .start = test::Starts<Storage>,
          .forbidden_in_names = test::kForbiddenInMicrosoft365};
}

TEST(FakeGraph, ServesAnIndependentClient) {
  for (const std::string type : {"personal", "business", "documentLibrary"}) {
    SCOPED_TRACE(type);
    fake::Running<fake::Graph> graph(type);
    graph.TolerateTokenOnPieces();
    const std::string drive = fake::Graph::kMain;
    fake::Rclone(graph, "type = onedrive\ndrive_id = " + drive + "\ndrive_type = " + type)
        .ExpectEverydayWork();
  }
}

template <class Storage>
class MountedMicrosoft365 : public testing::Test {};
using Storages =
    testing::Types<test::SharePointStorage, test::OneDriveStorage, test::OneDriveBusinessStorage,
                   test::OlderOneDriveStorage, test::OlderOneDriveBusinessStorage>;
TYPED_TEST_SUITE(MountedMicrosoft365, Storages);

TYPED_TEST(MountedMicrosoft365, FollowsWorkOnBothSides) {
  TypeParam storage;
  fake::ExpectMountedDriveFollows(storage, storage.service(), /*tree_folder=*/"");
}

}  // namespace

CONNECTOR_CONFORMANCE(Row<SharePointStorage>("SharePoint"), Row<OneDriveStorage>("OneDrive"),
                      Row<OneDriveBusinessStorage>("OneDriveBusiness"),
                      Row<OlderOneDriveStorage>("OlderOneDrive"),
                      Row<OlderOneDriveBusinessStorage>("OlderOneDriveBusiness"));
