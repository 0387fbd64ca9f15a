#include "connectors/tests/fake/mounted_cloud.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "tests/system/service.h"

namespace fake {
namespace {

// Files by their paths below the folder; folders end in "/".
using Files = std::map<std::string, std::string>;

class MountedCloud {
 public:
  MountedCloud(test::Storage& storage, Service& cloud,
               const std::optional<std::string>& tree_folder)
      : cloud_(cloud), tree_(cloud.tree()) {
    ActAsBroker(cloud);
    // For connectors that report no changes. The others' folders are never listed again by age.
    for (const char* age : {"fetch_list_async", "fetch_list_sync"}) {
      test::SetSetting("FILESYSTEM", age, "500", "tsfs.ini");
    }
    std::string folder;
    for (const std::string& name : storage.WritableFolder()) folder += "/" + name;
    remote_ = tree_folder.value_or(folder) + "/work/";
    tree_.Put(remote_ + "report.txt", "first");
    tree_.Put(remote_ + "old/kept.txt", "kept");
    drive_ = service_.Mount(test::Drive("Cloud", storage.Drive()));
    local_ = drive_->path() + folder + "/work/";
  }
  ~MountedCloud() { service_.Unmount(*drive_); }

  void WorkHere() {
    ExpectBothSides({{"report.txt", "first"}, {"old/", ""}, {"old/kept.txt", "kept"}});
    cloud_.ExpireToken();
    Run("mkdir new; printf made > new/made.txt; printf ' more' >> old/kept.txt");
    ExpectBothSides({{"report.txt", "first"},
                     {"old/", ""},
                     {"old/kept.txt", "kept more"},
                     {"new/", ""},
                     {"new/made.txt", "made"}});
    // A safe save, then an edit in a folder that has just been renamed.
    Run("printf second > report.part; mv report.part report.txt");
    Run("mv old older; printf edited > older/kept.txt; rm -r new");
    ExpectBothSides({{"report.txt", "second"}, {"older/", ""}, {"older/kept.txt", "edited"}});
  }

  void WorkElsewhere() {
    tree_.Put(remote_ + "theirs.txt", "theirs");
    tree_.Put(remote_ + "older/kept.txt", "edited elsewhere");
    tree_.Put(remote_ + "saving", "the third one");
    tree_.MovePath(remote_ + "report.txt", remote_ + "backup");
    tree_.MovePath(remote_ + "saving", remote_ + "report.txt");
    tree_.RemovePath(remote_ + "backup");
    ExpectBothSides({{"report.txt", "the third one"},
                     {"theirs.txt", "theirs"},
                     {"older/", ""},
                     {"older/kept.txt", "edited elsewhere"}});
    tree_.MovePath(remote_ + "theirs.txt", remote_ + "older/theirs.txt");
    tree_.MovePath(remote_ + "older", remote_ + "oldest");
    tree_.RemovePath(remote_ + "report.txt");
    ExpectBothSides({{"oldest/", ""},
                     {"oldest/kept.txt", "edited elsewhere"},
                     {"oldest/theirs.txt", "theirs"}});
  }

  void MoveWithBadAnswers(const char* method) {
    cloud_.Script({.method = method, .times = 3}, Fault::Status(403));  // It is asked again.
    Run("! mv report.txt old/");
    cloud_.Script({method}, Fault::Rewrite([](Response& response) { response = {502}; }));
    Run("mv report.txt old/");
    ExpectBothSides({{"old/", ""}, {"old/kept.txt", "kept"}, {"old/report.txt", "first"}});
  }

  void SaveByRename() {
    const std::string id = tree_.IdOf(remote_ + "report.txt");
    for (const std::string version : {"second", "third"}) {
      Run("printf " + version + " > report.part; mv report.part report.txt");
      ExpectBothSides({{"report.txt", version}, {"old/", ""}, {"old/kept.txt", "kept"}});
    }
    EXPECT_EQ(tree_.IdOf(remote_ + "report.txt"), id);
  }

 private:
  void Run(const std::string& command) {
    const platform::ToolResult result = test::Shell("cd '" + local_ + "'; " + command);
    EXPECT_EQ(result.status, 0) << command << "\n" << result.output;
  }

  Files OnDrive() const {
    Files files;
    std::error_code changed_meanwhile;
    for (std::filesystem::recursive_directory_iterator entry(local_, changed_meanwhile), end;
         entry != end; entry.increment(changed_meanwhile)) {
      const bool folder = entry->is_directory(changed_meanwhile);
      std::ostringstream content;
      if (!folder) content << std::ifstream(entry->path()).rdbuf();
      files[entry->path().string().substr(local_.size()) + (folder ? "/" : "")] = content.str();
    }
    return files;
  }

  Files OnService() const {
    const auto lock = tree_.Lock();
    Files files;
    for (const std::string& path : tree_.Paths()) {
      if (path == remote_ || !path.starts_with(remote_)) continue;
      files[path.substr(remote_.size())] = tree_.ContentOf(path).value_or("");
    }
    return files;
  }

  void ExpectBothSides(const Files& files) const {
    if (testing::Test::HasFailure()) return;
    const auto agree = [&] { return OnService() == files && OnDrive() == files; };
    if (test::Eventually(agree)) return;
    EXPECT_EQ(OnService(), files);
    EXPECT_EQ(OnDrive(), files);
  }

  Service& cloud_;
  Tree& tree_;
  test::Service service_;
  std::optional<test::Drive> drive_;
  std::string remote_;
  std::string local_;
};

}  // namespace

void ActAsBroker(Service& cloud) {
  cloud.OpenRoute("POST", "/token/", [&cloud](const Request&) {
    return Response::Json(Parse(cloud.SignInText())["results"]);
  });
  test::SetSetting("AUTH", "URL", cloud.url());
}

void ExpectMountedDriveFollows(test::Storage& storage, Service& cloud,
                               const std::optional<std::string>& tree_folder) {
  MountedCloud mounted(storage, cloud, tree_folder);
  mounted.WorkHere();
  mounted.WorkElsewhere();
}

void ExpectMovesAreJudgedByTheirEffect(test::Storage& storage, Service& cloud, const char* method,
                                       const std::optional<std::string>& tree_folder) {
  MountedCloud(storage, cloud, tree_folder).MoveWithBadAnswers(method);
}

void ExpectSavesKeepTheItem(test::Storage& storage, Service& cloud,
                            const std::optional<std::string>& tree_folder) {
  MountedCloud(storage, cloud, tree_folder).SaveByRename();
}

}  // namespace fake
