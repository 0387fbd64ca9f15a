// Stands in for the MEGA SDK in the tests' build of the plug-in. Its account is a fake::Mega. Like
// the SDK it answers on threads of its own, and reads an upload through our file access.
#include <atomic>
#include <fstream>
#include <functional>
#include <future>
#include <list>
#include <mutex>

#include "common/http/query.h"
#include "connectors/common/endpoints.h"
#include "connectors/mega/client.h"
#include "connectors/mega/sdk/file_access.h"

namespace mega {
namespace {

using namespace MEGANZ;
using Arguments = CURLImpl::Arguments;

constexpr int kIncomplete = -13;
constexpr int kWarning = 2;
constexpr int64_t kChunk = 128 * 1024;

int ErrorOf(const _CURLRTN& answer) {
  if (answer.Succeeded()) return kSdkOk;
  const std::optional<JsonObject> json = JsonObject::Parse(answer.Body());
  return json ? static_cast<int>(json->NumberAt("error", kIncomplete)) : kIncomplete;
}

MegaNode NodeOf(const JsonObject& json) {
  return {json.TextAt("handle"), json.TextAt("name"),      json.BoolAt("file"),
          json.NumberAt("size"), json.NumberAt("created"), json.NumberAt("modified")};
}

class FakeClient final : public MegaApi {
 public:
  explicit FakeClient(std::string folder) : folder_(std::move(folder)) {
    std::ofstream(folder_ + "account.db") << "names";
  }
  ~FakeClient() override { ending_ = true; }  // `jobs_` then waits for its threads

  void setLogLevel(int level) override { log_level_ = level; }
  void addLoggerObject(MegaLogger* logger) override { logger_ = logger; }
  void removeLoggerObject(MegaLogger*) override { logger_ = nullptr; }
  void setProxySettings(MegaProxy* settings) override { proxy_ = *settings; }

  void login(const char* user, const char* password, Listener* listener) override {
    if (logger_ && log_level_ >= kWarning) logger_->log("", kWarning, "client", "100% fake");
    Ask("login",
        {{"user", user},
         {"password", password},
         {"folder", folder_},
         {"proxy", std::to_string(proxy_.type) + " " + proxy_.url + " " + proxy_.user}},
        listener);
  }
  void multiFactorAuthLogin(const char* user, const char* password, const char* code,
                            Listener* listener) override {
    Ask("login", {{"user", user}, {"password", password}, {"code", code}}, listener);
  }
  void fetchNodes(Listener* listener) override { Ask("fetch", {}, listener); }
  void getAccountDetails(Listener* listener) override { Ask("account", {}, listener); }
  void getUserData(Listener* listener) override { Ask("user", {}, listener); }
  bool isOnline() override { return Post("online", {}).Succeeded(); }

  MegaNode* getRootNode() override { return Look("root", {}); }
  MegaNode* getChildNode(MegaNode* parent, const char* name) override {
    return Look("child", {{"node", parent->handle}, {"name", name}});
  }
  MegaNodeList* getChildren(MegaNode* parent, int /*order*/) override {
    const _CURLRTN answer = Post("children", {{"node", parent->handle}});
    if (!answer.Succeeded()) return nullptr;
    auto* list = new MegaNodeList;
    const JsonObject json = answer.Json();
    for (const JsonObject& node : json.ItemsAt("nodes")) list->nodes.push_back(NodeOf(node));
    return list;
  }
  void createFolder(const char* name, MegaNode* parent, Listener* listener) override {
    Ask("folder", {{"parent", parent->handle}, {"name", name}}, listener);
  }
  void renameNode(MegaNode* node, const char* name, Listener* listener) override {
    Ask("rename", {{"node", node->handle}, {"name", name}}, listener);
  }
  void moveNode(MegaNode* node, MegaNode* parent, Listener* listener) override {
    Ask("move", {{"node", node->handle}, {"parent", parent->handle}}, listener);
  }
  void remove(MegaNode* node, Listener* listener) override {
    Ask("remove", {{"node", node->handle}}, listener);
  }

  void startStreaming(MegaNode* node, int64_t offset, int64_t length,
                      SynchronousTransferListener* listener) override {
    const Arguments range = {{"node", node->handle},
                             {"offset", std::to_string(offset)},
                             {"length", std::to_string(length)}};
    StartTransfer(listener, [=, this](Transfer& transfer) {
      const AutoPutCURL curl(pool_);
      Address(*curl, "stream", range);
      return ErrorOf((*curl).PerformGet(&Transfer::Deliver, &transfer));
    });
  }

  void startUploadTS(const char* name, int64_t size, int64_t mtime, TSReadCallback read,
                     void* context, MegaNode* parent,
                     SynchronousTransferListener* listener) override {
    Cacheable source;
    source.set_ts_data(size, mtime, read, context);
    const Arguments place = {{"parent", parent->handle}, {"name", name}};
    StartTransfer(listener, [=, this](Transfer& transfer) {
      return Upload(source.ts_data, place, transfer);
    });
  }

 private:
  struct Transfer : MegaTransfer {
    static size_t Deliver(char* bytes, size_t size, size_t count, void* self) {
      auto& transfer = *static_cast<Transfer*>(self);
      if (!transfer.listener->onTransferData(transfer.api, &transfer, bytes, size * count))
        return 0;
      transfer.Moved(size * count);
      return size * count;
    }
    void Moved(long long bytes) {
      transferred += bytes;
      listener->onTransferUpdate(api, this);
    }

    MegaApi* api;
    SynchronousTransferListener* listener;
  };

  void Start(std::function<void()> job) {
    const std::lock_guard lock(jobs_mutex_);
    jobs_.remove_if([](const std::future<void>& old) {
      return old.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    jobs_.push_back(std::async(std::launch::async, std::move(job)));
  }

  void StartTransfer(SynchronousTransferListener* listener, std::function<int(Transfer&)> run) {
    Start([=, this] {
      Transfer transfer = {{}, this, listener};
      MegaError error = {run(transfer)};
      listener->onTransferFinish(this, &transfer, &error);
    });
  }

  void Address(CURLImpl& curl, const char* call, const Arguments& arguments) {
    curl.SetURL(account_ + "/" + call);
    curl.SetAbort([this] { return ending_.load(); });
    for (const auto& [name, value] : arguments) curl.AddQuery(name, value);
  }

  _CURLRTN Post(const char* call, const Arguments& arguments, std::string_view body = {}) {
    const AutoPutCURL curl(pool_);
    Address(*curl, call, arguments);
    return (*curl).PerformPost(body);
  }

  MegaNode* Look(const char* call, const Arguments& arguments) {
    const _CURLRTN answer = Post(call, arguments);
    return answer.Succeeded() ? new MegaNode(NodeOf(answer.Json())) : nullptr;
  }

  void Ask(const char* call, Arguments arguments, Listener* listener) {
    Start([=, this] {
      const _CURLRTN answer = Post(call, arguments);
      const JsonObject json = JsonObject::Parse(answer.Body()).value_or(JsonObject());
      MegaRequest request;
      if (json.Find("name")) request.name = json.TextAt("name");
      if (json.Find("total")) request.details = {json.NumberAt("total"), json.NumberAt("used")};
      listener->onRequestFinish(std::move(request), {ErrorOf(answer)});
    });
  }

  int Upload(const TSData& source, Arguments place, Transfer& transfer) {
    const auto file = TSFileSystemAccess().newfileaccess(/*follow_links=*/true);
    file->set_tsfile(source.size, source.mtime, source.read, source.context);
    int64_t mtime = 0, size = 0;
    if (!file->sysstat(&mtime, &size)) return kSdkReadError;
    std::string content(size, '\0');
    const auto read_chunk = [&](int64_t at) {
      return file->sysread(content.data() + at, static_cast<unsigned>(std::min(kChunk, size - at)),
                           at);
    };
    for (int64_t at = 0; at < size; at += kChunk) {
      // Each chunk is read twice, as one is that has to be sent again.
      if (!read_chunk(at) || !read_chunk(at)) return kSdkReadError;
      transfer.Moved(std::min(kChunk, size - at));
    }
    place["mtime"] = std::to_string(mtime);
    return ErrorOf(Post("upload", place, content));
  }

  const std::string folder_;
  const std::string account_ = Endpoint("fake_mega", "");
  CURLQueue<> pool_;
  MegaLogger* logger_ = nullptr;
  int log_level_ = 0;
  MegaProxy proxy_;
  std::atomic<bool> ending_ = false;
  std::mutex jobs_mutex_;
  std::list<std::future<void>> jobs_;
};

}  // namespace
}  // namespace mega

std::unique_ptr<mega::MegaApi> MEGANZ::NewClient(const std::string& /*user_agent*/,
                                                 const std::string& folder) {
  return std::make_unique<mega::FakeClient>(folder);
}
