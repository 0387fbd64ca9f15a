// The texts that the exports return. All are the caller's, and null only when memory is out.
#pragma once

#include <exception>
#include <string>

#include "browse/tsbrowse.h"
#include "common/json_object.h"

namespace tsbr {

tsbr_code MapAError(AERROR result);

// With its zero, from malloc.
char* DupToHeap(const std::string& text);
inline std::string Dump(const JsonObject& value) { return value.ToText(); }

JsonObject ErrorObject(tsbr_code code, const std::string& message, AERROR cause);
char* Ok(JsonObject members = {});
char* Fail(tsbr_code code, const std::string& message, AERROR cause = AERROR::SUCCESS);

// Runs the body of the export `name` and turns what it throws into a failure.
template <class Body>
char* Answer(const char* name, Body&& body) noexcept {
  try {
    try {
      return body();
    } catch (AERROR thrown) {
      const AERROR cause = thrown == AERROR::SUCCESS ? AERROR::FAILED : thrown;
      return Fail(MapAError(cause), std::string(name) + " threw AERROR", cause);
    } catch (const std::exception& error) {
      return Fail(TSBR_INTERNAL, std::string(name) + ": " + error.what());
    } catch (...) {
      return Fail(TSBR_INTERNAL, std::string(name) + ": unknown exception");
    }
  } catch (...) {
    return nullptr;
  }
}

}  // namespace tsbr
