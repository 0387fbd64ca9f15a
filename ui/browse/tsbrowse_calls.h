// The way into libtsbrowse (browse/tsbrowse.h): its calls, each on a worker, and its events, on the
// event loop. The library is opened at first use and never closed.
#pragma once

#include <QObject>

#include "common/json_object.h"
#include "ui/state/task.h"

namespace ui {

using SharedJson = std::shared_ptr<const JsonObject>;

// The bundle has no usable copy of the library. Its text is a report of several lines.
struct TsbrLoadException : std::runtime_error {
  TsbrLoadException(const QString& path, const QString& cause);
};

// Each call gives the library's result object, or throws TsbrException or TsbrLoadException.
// Records go back as the JSON text in which they came.
class TsbrCalls : public QObject {
 public:
  Task<JsonObject> open(std::string spec);
  Task<JsonObject> close(qint64 handle);
  Task<JsonObject> list(qint64 handle, std::string folder_id, qint64 request_id);
  Task<JsonObject> find(qint64 handle, std::string folder_id, std::string name);
  Task<JsonObject> lookUp(qint64 handle, std::string record);
  Task<JsonObject> mkdir(qint64 handle, std::string parent_id, std::string name);
  Task<JsonObject> rename(qint64 handle, std::string record, std::string new_name);
  Task<JsonObject> move(qint64 handle, std::string record, std::string folder_id, std::string name);
  Task<JsonObject> remove(qint64 handle, std::string record);
  Task<JsonObject> download(qint64 handle, std::string record, std::string local_path,
                            qint64 op_id);
  Task<JsonObject> upload(qint64 handle, std::string parent_id, std::string local_path,
                          std::string name, qint64 op_id);
  Task<JsonObject> replace(qint64 handle, std::string record, std::string local_path, qint64 op_id);
  Task<JsonObject> transferCancel(qint64 op_id);
  // Nothing for a transfer that is not running.
  Task<std::optional<JsonObject>> transferProgress(qint64 op_id);

  // For a listing or a transfer. Never the same twice in a process, as the library is the
  // process's.
  static qint64 newId();
};

struct TsbrTransferDone {
  static TsbrTransferDone fromJson(qint64 opId, const JsonObject& payload);

  qint64 opId = 0;
  bool ok = false;
  bool cancelled = false;
  QString newId;
  QString msg;
  int code = 0;
  int aerror = 0;
};

// The library has one set of callbacks; every bound hub gets all their events.
class TsbrEvents : public QObject {
  Q_OBJECT

 public:
  ~TsbrEvents() override { close(); }

  // Only the first call does anything. A failure is logged.
  void ensureBound();
  // For good.
  void close();

 signals:
  void chunk(qint64 request_id, const ui::SharedJson& chunk);
  void transferDone(const ui::TsbrTransferDone& done);
  void writeback(qint64 handle, const JsonObject& configuration);

 private:
  bool bound_ = false;
};

}  // namespace ui
