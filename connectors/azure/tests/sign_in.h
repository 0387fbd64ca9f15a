#pragma once

#include <string>

#include "connectors/tests/fake/json.h"
#include "connectors/tests/test_host.h"

namespace test {

inline std::string AzureSignIn(const std::string& account, const std::string& key) {
  return FormValues(fake::ToText(fake::Object({{"access_id", account}, {"access_key", key}})));
}

}  // namespace test
