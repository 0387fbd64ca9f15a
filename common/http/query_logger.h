#pragma once

#include <memory>

#include "common/http/curl_result.h"

// Hears of every answered request of a QueryWithBackoff call.
class IQueryLogger {
 public:
  virtual ~IQueryLogger() = default;
  virtual void DoLog(const char* name, _CURLRTN& answer) = 0;
};

// Binds `logger`, weakly, to the calling thread until the end of its next QueryWithBackoff. An
// empty pointer unbinds.
void BindQueryLogger(const std::shared_ptr<IQueryLogger>& logger);
std::shared_ptr<IQueryLogger> GetQueryLogger();

// Writes request and answer with their headers and bodies at VERBOSE, secrets masked.
class BodyLog : public IQueryLogger {
 public:
  void DoLog(const char* name, _CURLRTN& answer) override;
};
