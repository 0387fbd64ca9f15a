#include "connectors/common/item_path.h"

#include "common/path.h"
#include "common/text.h"

std::string LeafName(std::string_view path) {
  while (path.ends_with('/')) path.remove_suffix(1);
  return get_file_name(path);
}

std::string WithoutSlashes(std::string name) {
  replace_all(name, "/", "\uFF0F");
  return name;
}

std::string EncodePath(std::string_view path) {
  std::string encoded;
  for (const std::string& name : tokenize(path, '/')) {
    if (!name.empty()) encoded += '/' + URLEncode(name, false);
  }
  return encoded;
}
