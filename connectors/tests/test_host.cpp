#include "connectors/tests/test_host.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "common/file_list.h"
#include "common/protocol_call.h"
#include "common/text_result.h"
#include "tests/support/support.h"

namespace test {
namespace {

constexpr char kPid[] = "5f0c2c1e-6a53-4a0e-9d0b-0d6f1f6b1a01";

// A library has one logger, so the connections to it that are alive together share theirs.
std::shared_ptr<RecordingLog> BindLog(const std::string& library, const Plugin& plugin) {
  static std::mutex mutex;
  static std::map<std::string, std::weak_ptr<RecordingLog>> bound;
  std::lock_guard lock(mutex);
  if (auto log = bound[library].lock()) return log;
  auto* unbind = plugin.Export<plugin_abi::UnbindLogger>("UnbindLogger");
  std::shared_ptr<RecordingLog> log(new RecordingLog, [unbind](RecordingLog* last) {
    unbind();
    if (testing::Test::HasFailure()) {
      const std::string text = last->Text();
      std::cerr << "The connector's log ends:\n"
                << text.substr(text.size() - std::min<size_t>(text.size(), 4000));
    }
    delete last;
  });
  EXPECT_TRUE(plugin.Export<plugin_abi::BindLogger>("BindLogger")(log.get()));
  bound[library] = log;
  return log;
}

class Sink final : public IFetchCallback {
 public:
  Sink(long long file_size, long long offset, std::string* data, const Transfer& transfer)
      : file_size_(file_size), next_(offset), data_(data), transfer_(transfer) {}

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    EXPECT_EQ(offset, next_) << "pieces must come in order";
    EXPECT_LE(length, kFetchPieceSize);
    if (const AERROR result = transfer_.on_piece ? transfer_.on_piece(offset) : AERROR::SUCCESS) {
      return result;
    }
    data_->append(data, length);
    next_ += length;
    if (written) *written = length;
    return AERROR::SUCCESS;
  }
  void FetchVersion(long long size, const std::string&) override {
    if (size >= 0 && file_size_ > 0) {  // Some tests name a file without describing it.
      EXPECT_EQ(size, file_size_) << "an unchanged file would be looked up for each read";
    }
  }
  bool WantsTime() override { return transfer_.time; }
  void FetchTime(const std::string& mtime) override {
    EXPECT_EQ(*data_, "") << "too late";
    if (transfer_.time) *transfer_.time = mtime;
  }

 private:
  const long long file_size_;
  long long next_;
  std::string* data_;
  const Transfer& transfer_;
};

class Source final : public ICacheIO {
 public:
  Source(const std::string& data, const Transfer& transfer) : data_(data), transfer_(transfer) {}

  AERROR Read(_READDATA* request) override {
    if (transfer_.on_piece) {
      if (const AERROR result = transfer_.on_piece(request->offset)) return result;
    }
    const size_t offset = std::min<size_t>(request->offset, data_.size());
    request->done = data_.copy(request->buffer, request->length, offset);
    return AERROR::SUCCESS;
  }
  AERROR Write(_WRITEDATA*) override { return AERROR::NOT_SUPPORTED; }

 private:
  const std::string& data_;
  const Transfer& transfer_;
};

}  // namespace

std::string FormValues(const std::string& flat_json) {
  const JsonObject flat(flat_json);
  JsonObject form(R"({"values":{}})");
  for (const std::string& name : flat.GetKeys()) {
    form["values"][name].Insert("id", name);
    form["values"][name].Insert("value", flat[name]);
  }
  return form.ToText();
}

Plugin::Plugin(const std::string& library)
    : handle_(dlopen(BundlePath("Frameworks/libstore_" + library + ".4.dylib").c_str(),
                     RTLD_NOW | RTLD_LOCAL)) {
  if (!handle_) throw std::runtime_error(dlerror());
}

void* Plugin::Symbol(const char* name) const { return dlsym(handle_, name); }

std::string Host::Stored(const std::string& key) const {
  std::lock_guard lock(mutex_);
  const auto found = stored_.find(key);
  return found == stored_.end() ? "" : found->second;
}

AERROR Host::WriteConfiguration(const char*, const char* key, const char* value, bool) {
  std::lock_guard lock(mutex_);
  if (key) {
    stored_[key] = value;
  } else {
    const JsonObject several(value);
    for (const std::string& name : several.GetKeys()) stored_[name] = several[name];
  }
  return AERROR::SUCCESS;
}

AERROR Host::ReadConfiguration(const char*, const char* key, char* buf, int* len) {
  std::lock_guard lock(mutex_);
  const auto found = stored_.find(key);
  return found == stored_.end() ? AERROR::FAILED : CopyText(found->second, buf, len);
}

char* Host::ValidateCredential(IProtocol_V2*, const char* sign_in_json) {
  const std::string renewed = renew ? renew(sign_in_json) : kUnanswered;
  return renewed == kUnanswered ? nullptr : strdup(renewed.c_str());
}

void Host::FreeBuffer(char* text) { free(text); }

Connection::Connection(const DriveSpec& drive)
    : drive_(drive),
      plugin_(drive.library),
      log_(BindLog(drive.library, plugin_)),
      host_(drive.stored) {
  host_.renew = drive.renew;
  IProtocol_V2* made = nullptr;
  if (!plugin_.Export<plugin_abi::GetProtocol>("GetProtocol")(&host_, &made)) {
    throw std::runtime_error("GetProtocol failed");
  }
  protocol_ = ShareRefObject(made);
  made->SetOpt("pid", kPid);
  made->SetOpt("option_fields", drive.options.c_str());
  made->SetOpt("type", drive.type.c_str());
  if (!drive.root_path.empty()) made->SetOpt("root_path", drive.root_path.c_str());
}

Connection::~Connection() = default;

std::string Connection::log() const { return log_->Text(); }

std::string Connection::message() const {
  std::lock_guard lock(mutex_);
  return message_;
}

AERROR Connection::Call(const std::function<AERROR(char** msg)>& call) {
  std::string message;
  const AERROR result = CallProtocol(*protocol_, &message, call);
  std::lock_guard lock(mutex_);
  if (!message.empty()) message_ = message;
  return result;
}

AERROR Connection::Connect() {
  return Call([&](char**) { return protocol_->Connect(&host_, drive_.sign_in.c_str()); });
}

Connection::Item Connection::Root() {
  Item root;
  root.attr = kAttrFolder;
  EXPECT_EQ(
      ReceiveText([&](char* buf, int* len) { return protocol_->GetRootID(buf, len); }, &root.id),
      AERROR::SUCCESS);
  return root;
}

AERROR Connection::List(const Item& folder, std::vector<Item>* items) {
  FileList list;
  const AERROR result =
      Call([&](char** msg) { return protocol_->GetFileList(folder.id.c_str(), &list, msg); });
  items->clear();
  for (const auto& item : list.GetFileList()) items->push_back(*item);
  return result;
}

AERROR Connection::Info(Item* item) {
  const std::string id = item->id;
  return Call([&](char** msg) { return protocol_->GetFileInfo(id.c_str(), item, msg); });
}

AERROR Connection::Read(const Item& file, long long offset, long long length, std::string* data,
                        const Transfer& transfer) {
  data->clear();
  Sink sink(file.size, offset, data, transfer);
  transfer.handle->context = file.ctx;
  const AERROR result = Call([&](char** msg) {
    return protocol_->Read(file.id.c_str(), offset, length, transfer.handle, &sink, msg);
  });
  if (length > 0) {
    EXPECT_LE(std::ssize(*data), length) << "more than the range was delivered";
  }
  return result;
}

AERROR Connection::Upload(const Item& folder, Item* file, const std::string& data,
                          const Transfer& transfer, UPLOAD_FLAG flag) {
  Source source(data, transfer);
  transfer.handle->kind = _FS_HANDLE::kWrite;
  file->attr |= kAttrFile;
  file->size = std::ssize(data);
  file->parent = folder.id;
  const auto send = [&] {
    return Call([&](char** msg) {
      return protocol_->Upload(folder.id.c_str(), transfer.handle, &source, file, flag, msg);
    });
  };
  const AERROR result = send();
  if (result != AERROR::PENDING) return result;
  Item now = *file;  // As a drive does, which knows what to replace.
  if (Info(&now) == AERROR::SUCCESS) file->ctx = now.ctx;
  return send();
}

AERROR Connection::CreateFolder(const Item& parent, Item* folder) {
  folder->attr |= kAttrFolder;
  return Call(
      [&](char** msg) { return protocol_->CreateDirectory(parent.id.c_str(), folder, msg); });
}

AERROR Connection::Move(Item* item, const Item& from, const Item& to, const std::string& name) {
  const auto operation = from.id == to.id             ? &IProtocol_V2::Rename
                         : (item->attr & kAttrFolder) ? &IProtocol_V2::MoveDir
                                                      : &IProtocol_V2::Move;
  Item moved = *item;
  moved.name = name;
  moved.parent = from.id;
  const AERROR result = Call([&](char** msg) {
    return (*protocol_.*operation)(item->id.c_str(), to.id.c_str(), &moved, msg);
  });
  if (result == AERROR::SUCCESS) *item = moved;
  return result;
}

AERROR Connection::Delete(const Item& folder, Item item) {
  item.parent = folder.id;
  return Call([&](char** msg) {
    return item.attr & kAttrFolder ? protocol_->DeleteDirectory(&item, msg)
                                   : protocol_->Delete(&item, msg);
  });
}

std::vector<std::string> Connection::Names(const Item& folder) {
  std::vector<Item> items;
  EXPECT_EQ(List(folder, &items), AERROR::SUCCESS) << "listing " << folder.id;
  std::vector<std::string> names;
  for (const Item& item : items) names.push_back(item.name);
  std::ranges::sort(names);
  return names;
}

Connection::Item Connection::Child(const Item& folder, const std::string& name) {
  std::vector<Item> items;
  EXPECT_EQ(List(folder, &items), AERROR::SUCCESS) << "listing " << folder.id;
  for (const Item& item : items) {
    if (item.name == name) return item;
  }
  throw std::runtime_error("no '" + name + "' in '" + folder.id + "'");
}

std::string Connection::Content(const Item& file) {
  std::string data;
  EXPECT_EQ(Read(file, 0, file.size, &data), AERROR::SUCCESS) << "reading " << file.id;
  return data;
}

Connection::Item Connection::Put(const Item& folder, const std::string& name,
                                 const std::string& data) {
  Item file;
  file.name = name;
  EXPECT_EQ(Upload(folder, &file, data), AERROR::SUCCESS) << "uploading " << name;
  return file;
}

Connection::Item Connection::MakeFolder(const Item& parent, const std::string& name) {
  Item folder;
  folder.name = name;
  EXPECT_EQ(CreateFolder(parent, &folder), AERROR::SUCCESS) << "creating " << name;
  return folder;
}

}  // namespace test
