// cloud_server box|gdrive FOLDER: plays the service in memory, on a port of its own, and keeps a
// copy of its files in FOLDER, of several with one name only one. New files there are a
// colleague's, and it takes them. What it prints is for who mounts it. With LATE=MS in its
// environment it stores what has come, and answers so much later.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <sstream>
#include <string>
#include <thread>
#include <utility>

#include "connectors/box/tests/fake_box.h"
#include "connectors/gdrive/tests/fake_drive.h"

namespace {

using Files = std::map<std::string, std::string>;  // Folders end in "/".

Files FilesOf(const fake::Tree& tree) {
  const auto lock = tree.Lock();
  Files files;
  for (const std::string& path : tree.Paths()) files[path] = tree.ContentOf(path).value_or("");
  return files;
}

void Show(const Files& files, const Files& before, const std::string& folder) {
  for (const auto& [path, content] : before) {
    if (!files.contains(path)) std::filesystem::remove_all(folder + path);
  }
  for (const auto& [path, content] : files) {
    if (path.ends_with('/')) {
      std::filesystem::create_directories(folder + path);
    } else if (const auto old = before.find(path); old == before.end() || old->second != content) {
      std::ofstream(folder + path) << content;
    }
  }
}

// Takes each file that the service hasn't shown, once that no longer grows.
void TakeNew(fake::Tree& tree, const Files& shown, const std::string& folder) {
  constexpr std::uintmax_t kUnseen = -1;
  static std::map<std::string, std::uintmax_t> sizes;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string path = file.path().string().substr(folder.size());
    if (!file.is_regular_file() || shown.contains(path)) continue;
    const auto known = sizes.try_emplace(path, kUnseen).first;
    if (const auto size = file.file_size(); std::exchange(known->second, size) != size) continue;
    std::ostringstream content;
    content << std::ifstream(file.path()).rdbuf();
    tree.Put(path, content.str());
  }
}

template <class Module>
[[noreturn]] void Play(const std::string& folder) {
  fake::Running<Module> service;
  service.OpenRoute("POST", "/token/", [&](const fake::Request&) {
    return fake::Response::Json(fake::Parse(service.SignInText())["results"]);
  });
  if (const char* late = getenv("LATE")) {
    const auto brings_content = [](const fake::Request& request) {
      const std::string& path = request.path;
      return request.method == "PUT"
                 ? path.find("/upload") != path.npos
                 : request.method == "POST" && path.find("/content") != path.npos;
    };
    service.Script({.times = fake::kAlways, .where = brings_content},
                   fake::Fault::Late(std::chrono::milliseconds(atoi(late))));
  }
  std::ostringstream endpoints;
  endpoints << std::ifstream(getenv("TS_ENDPOINTS")).rdbuf();
  std::cout << fake::ToText(fake::Object({{"port", service.port()},
                                          {"sign_in", fake::Parse(service.SignInText())},
                                          {"endpoints", endpoints.str()}}))
            << std::endl;
  for (Files shown;; std::this_thread::sleep_for(std::chrono::milliseconds(200))) {
    TakeNew(service.tree(), shown, folder);
    Files files = FilesOf(service.tree());
    Show(files, shown, folder);
    shown = std::move(files);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const std::string kind = argc == 3 ? argv[1] : "";
  if (kind == "box") Play<fake::Box>(argv[2]);
  if (kind == "gdrive") Play<fake::Drive>(argv[2]);
  fputs("usage: cloud_server box|gdrive FOLDER\n", stderr);
  return EXIT_FAILURE;
}
