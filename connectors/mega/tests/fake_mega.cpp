#include "connectors/mega/tests/fake_mega.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/support/support.h"

namespace fake {
namespace {

constexpr int kNotFound = -9, kCircular = -10, kBadSession = -15, kSecondFactorRequired = -26;

Value Describe(const Item& item) {
  return Object({{"handle", item.id},
                 {"name", item.parent.empty() ? "Cloud Drive" : item.name},
                 {"file", !item.folder},
                 {"size", item.size()},
                 {"created", item.created},
                 {"modified", item.folder ? 0 : item.modified}});
}

}  // namespace

Mega::Mega() : Service({"fake_mega"}) {
  Call("login", std::bind_front(&Mega::Login, this));
  Call("upload", std::bind_front(&Mega::Upload, this));
  Call("fetch", [](const Request&) { return Object(); });
  Call("online", [](const Request&) { return Object(); });
  Call("user", [](const Request&) { return Object({{"name", "Tess"}}); });
  Call("account", [](const Request&) { return Object({{"total", 1000}, {"used", 4}}); });
  Call("root", [this](const Request&) { return Describe(*tree().Get(tree().root_id())); });
  Call("child", [this](const Request& request) {
    std::vector<Item> found = tree().Children(Need(request, "node").id);
    std::erase_if(found, [&](const Item& item) { return item.name != request.Query("name"); });
    std::ranges::stable_partition(found, &Item::folder);
    if (found.empty()) throw Error(kNotFound);
    return Describe(found.front());
  });
  Call("children", [this](const Request& request) {
    Value nodes = Array();
    for (const Item& child : tree().Children(Need(request, "node").id))
      nodes.append(Describe(child));
    return Object({{"nodes", nodes}});
  });
  Call("folder", [this](const Request& request) {
    return Describe(tree().AddFolder(Need(request, "parent").id, request.Query("name")));
  });
  Call("rename", [this](const Request& request) {
    const Item item = Need(request, "node");
    return Describe(tree().Move(item.id, item.parent, request.Query("name")));
  });
  Call("move", [this](const Request& request) {
    const Item item = Need(request, "node"), parent = Need(request, "parent");
    if (tree().IsWithin(parent.id, item.id)) throw Error(kCircular);
    return Describe(tree().Move(item.id, parent.id, item.name));
  });
  Call("remove", [this](const Request& request) {
    tree().Remove(Need(request, "node").id);
    return Object();
  });
  OpenRoute("GET", "/stream", [this](const Request& request) {
    const Item file = Need(request, "node");
    const auto offset = request.Number("offset"), length = request.Number("length");
    return offset + length > file.size() ? Error(kNotFound)
                                         : Response{200, {}, file.content().substr(offset, length)};
  });
}

Response Mega::Error(int code) { return Response::Json(Object({{"error", code}}), 400); }

void Mega::RequireSecondFactor(std::string code) {
  const auto lock = tree().Lock();
  second_factor_ = std::move(code);
}

void Mega::ChangePassword(std::string password) {
  const auto lock = tree().Lock();
  password_ = std::move(password);
  has_session_ = false;
}

void Mega::Call(const std::string& name, std::function<Value(const Request&)> function) {
  const bool needs_session = name != "login" && name != "online";
  OpenRoute("POST", "/" + name, [=, this](const Request& request) {
    if (needs_session && !has_session_) throw Error(kBadSession);
    return Response::Json(function(request));
  });
}

Item Mega::Need(const Request& request, const char* argument) const {
  const std::optional<Item> item = tree().Get(request.Query(argument));
  if (!item) throw Error(kNotFound);
  return *item;
}

Value Mega::Login(const Request& request) {
  if (request.Query("user") != kUser || request.Query("password") != password_) {
    throw Error(kNotFound);
  }
  has_session_ |= request.Query("code") == second_factor_;
  if (request.Query("code") == second_factor_) return Object();
  throw Error(request.query.contains("code") ? kNotFound : kSecondFactorRequired);
}

// Like the SDK it keeps the old file when the new one has its size and time.
Value Mega::Upload(const Request& request) {
  const std::string parent = Need(request, "parent").id, name = request.Query("name");
  const std::time_t time = request.Number("mtime");
  std::optional<Item> file = tree().Child(parent, name);
  if (!file || file->folder) {
    file = tree().AddFile(parent, name, request.body);
  } else if (file->size() != std::ssize(request.body) || file->modified != time) {
    tree().Write(file->id, request.body);
  }
  return Describe(tree().Edit(file->id, [&](Item& item) { item.modified = time; }));
}

void UseMegaInMemory() {
  static const int status = [] {
    return test::Shell("for end in 4.dylib 4.dylib.sig; do mount --bind '" +
                       test::BuildPath("tests/libstore_mega_in_memory.") + "'$end '" +
                       test::BundlePath("Frameworks/libstore_mega.") + "'$end; done")
        .status;
  }();
  ASSERT_EQ(status, 0);
}

}  // namespace fake
