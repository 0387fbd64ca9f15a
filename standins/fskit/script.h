// Lets a test make the stand-in misbehave. TSFSEXT_SCRIPT names a JSON file, which is read anew at
// each use; every member is optional.
//
//   "mount":   {"output": text, "status": n,  prints that and ends so, in place of mounting...
//               "times": n,                   ...only in so many runs
//               "anyway": true,               ...or after mounting
//               "gate": path}                 first waits until that file exists
//   "replies": {method: {"text": text,        the reply, in place of the true one
//                        "delay_ms": n,       it says "running" for so long
//                        "die": true}}        the process ends on that request
//   "events":  [event, ...]                   queued once, and again whenever they change
//   "values":  {name: text}                   the drive's renewed tokens
//
// The file "<script>.journal" gets a line for each run, "mount" and its arguments, and for each
// request.
#pragma once

#include <string>

#include "common/json_object.h"

namespace tsfsext {

// Null without a script.
JsonObject ReadScript();

void Journal(const std::string& line);
size_t CountJournalLines(const std::string& beginning);

}  // namespace tsfsext
