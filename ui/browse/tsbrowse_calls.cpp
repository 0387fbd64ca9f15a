#include "ui/browse/tsbrowse_calls.h"

#include "browse/tsbrowse.h"
#include "common/json_of.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/flow.h"
#include "ui/ffi/bindings.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

TsLibrary openLibrary() {
  try {
    return openTsLibrary(TsLibraryPaths::macLibraryPath("tsbrowse"), "libtsbrowse");
  } catch (const TsLibraryLoadException& error) {
    throw TsbrLoadException(error.path, error.cause.value_or(""));
  }
}

struct TsbrApi {
  // After a failure the next call tries again.
  static const TsbrApi& get() {
    static const TsbrApi api;
    return api;
  }

  // Frees the text.
  JsonObject decodeOwned(const char* text) const {
    if (!text) throw TsbrException(TSBR_INTERNAL, "shim returned null");
    std::optional<JsonObject> json = JsonObject::Parse(text);
    tsbr_free_buf(text);
    if (!json) throw TsbrException(TSBR_INTERNAL, "shim result is not JSON: syntax error");
    if (!json->IsObject()) throw TsbrException(TSBR_INTERNAL, "shim result is not an object");
    return std::move(*json);
  }

  JsonObject consume(const char* text) const {
    JsonObject result = decodeOwned(text);
    if (result.BoolAt("ok")) return result;
    const auto error = result.Find("error");
    if (!error || !error->IsObject()) throw TsbrException(TSBR_INTERNAL, "malformed shim result");
    throw TsbrException(error->NumberAt("code", TSBR_INTERNAL),
                        QString::fromStdString(error->TextAt("msg", "unknown shim error")),
                        error->NumberAt("aerror"));
  }

  const TsLibrary library = openLibrary();
  TS_BIND(tsbr_open);
  TS_BIND(tsbr_close);
  TS_BIND(tsbr_list);
  TS_BIND(tsbr_find);
  TS_BIND(tsbr_look_up);
  TS_BIND(tsbr_mkdir);
  TS_BIND(tsbr_rename);
  TS_BIND(tsbr_move);
  TS_BIND(tsbr_delete);
  TS_BIND(tsbr_download);
  TS_BIND(tsbr_upload);
  TS_BIND(tsbr_replace);
  TS_BIND(tsbr_transfer_cancel);
  TS_BIND(tsbr_transfer_progress);
  TS_BIND(tsbr_set_callbacks);
  TS_BIND(tsbr_free_buf);
};

using Invocation = std::function<JsonObject(const TsbrApi&)>;

Task<JsonObject> run(const QObject* owner, Invocation invoke) {
  return whileAlive(owner,
                    runOnWorker([invoke = std::move(invoke)] { return invoke(TsbrApi::get()); }));
}

// Event loop only.
std::vector<TsbrEvents*> g_hubs;

// On the library's thread, which also bears the cost of decoding.
template <class Emit>
void relay(const char* text, const char* unreadable, qint64 key, Emit emit_on) {
  try {
    const auto payload = std::make_shared<const JsonObject>(TsbrApi::get().decodeOwned(text));
    postToLoop([payload, emit_on] {
      for (TsbrEvents* hub : std::vector(g_hubs)) emit_on(*hub, payload);
    });
  } catch (const std::exception& error) {
    TsLog::w("browse", unreadable + QString::number(key), error);
  }
}

void onChunk(int64_t request_id, const char* text) {
  relay(text, "청크 본문을 읽지 못했다 req=", request_id,
        [=](TsbrEvents& hub, const SharedJson& json) {
          emit hub.chunk(json->NumberAt("req_id", request_id), json);
        });
}

void onTransferDone(int64_t op_id, const char* text) {
  relay(text, "전송 완료 본문을 읽지 못했다 op=", op_id,
        [=](TsbrEvents& hub, const SharedJson& json) {
          emit hub.transferDone(TsbrTransferDone::fromJson(op_id, *json));
        });
}

void onWriteback(int64_t handle, const char* text) {
  relay(text, "write-back 본문을 읽지 못했다 handle=", handle,
        [=](TsbrEvents& hub, const SharedJson& json) { emit hub.writeback(handle, *json); });
}

}  // namespace

TsbrLoadException::TsbrLoadException(const QString& path, const QString& cause)
    : runtime_error(("libtsbrowse 를 로드하지 못했습니다.\n  시도한 경로:\n    - " + path + "\n" +
                     (cause.isEmpty() ? "" : "  원인: " + cause + "\n") +
                     "  조치: bash scripts/build_tsbrowse.sh 로 심을 빌드하고, "
                     "scripts/link_dev_frameworks.sh 로 앱 번들에 넣으세요.")
                        .toStdString()) {}

Task<JsonObject> TsbrCalls::open(std::string spec) {
  return run(this, [=](const TsbrApi& api) { return api.consume(api.tsbr_open(spec.c_str())); });
}

Task<JsonObject> TsbrCalls::close(qint64 handle) {
  return run(this, [=](const TsbrApi& api) {
    api.tsbr_close(handle);
    return JsonOf({{"ok", true}});
  });
}

Task<JsonObject> TsbrCalls::list(qint64 handle, std::string folder_id, qint64 request_id) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_list(handle, folder_id.c_str(), request_id));
  });
}

Task<JsonObject> TsbrCalls::find(qint64 handle, std::string folder_id, std::string name) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_find(handle, folder_id.c_str(), name.c_str()));
  });
}

Task<JsonObject> TsbrCalls::lookUp(qint64 handle, std::string record) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_look_up(handle, record.c_str()));
  });
}

Task<JsonObject> TsbrCalls::mkdir(qint64 handle, std::string parent_id, std::string name) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_mkdir(handle, parent_id.c_str(), name.c_str()));
  });
}

Task<JsonObject> TsbrCalls::rename(qint64 handle, std::string record, std::string new_name) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_rename(handle, record.c_str(), new_name.c_str()));
  });
}

Task<JsonObject> TsbrCalls::move(qint64 handle, std::string record, std::string folder_id,
                                 std::string name) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_move(handle, record.c_str(), folder_id.c_str(), name.c_str()));
  });
}

Task<JsonObject> TsbrCalls::remove(qint64 handle, std::string record) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_delete(handle, record.c_str()));
  });
}

Task<JsonObject> TsbrCalls::download(qint64 handle, std::string record, std::string local_path,
                                     qint64 op_id) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_download(handle, record.c_str(), local_path.c_str(), op_id));
  });
}

Task<JsonObject> TsbrCalls::upload(qint64 handle, std::string parent_id, std::string local_path,
                                   std::string name, qint64 op_id) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(
        api.tsbr_upload(handle, parent_id.c_str(), local_path.c_str(), name.c_str(), op_id));
  });
}

Task<JsonObject> TsbrCalls::replace(qint64 handle, std::string record, std::string local_path,
                                    qint64 op_id) {
  return run(this, [=](const TsbrApi& api) {
    return api.consume(api.tsbr_replace(handle, record.c_str(), local_path.c_str(), op_id));
  });
}

Task<JsonObject> TsbrCalls::transferCancel(qint64 op_id) {
  return run(this, [=](const TsbrApi& api) {
    api.tsbr_transfer_cancel(op_id);
    return JsonOf({{"ok", true}});
  });
}

Task<std::optional<JsonObject>> TsbrCalls::transferProgress(qint64 op_id) {
  const Invocation ask = [=](const TsbrApi& api) {
    return api.consume(api.tsbr_transfer_progress(op_id));
  };
  try {
    co_return co_await run(this, ask);
  } catch (const TsbrException& error) {
    if (error.code != TSBR_NOT_FOUND) throw;
  }
  co_return std::nullopt;
}

qint64 TsbrCalls::newId() {
  static qint64 last = 0;
  return ++last;
}

TsbrTransferDone TsbrTransferDone::fromJson(qint64 opId, const JsonObject& payload) {
  return {.opId = opId,
          .ok = payload.BoolAt("ok"),
          .cancelled = payload.BoolAt("cancelled"),
          .newId = QString::fromStdString(payload.TextAt("new_id")),
          .msg = QString::fromStdString(payload.TextAt("error/msg")),
          .code = static_cast<int>(payload.NumberAt("error/code")),
          .aerror = static_cast<int>(payload.NumberAt("error/aerror"))};
}

void TsbrEvents::ensureBound() {
  if (std::exchange(bound_, true)) return;
  try {
    TsbrApi::get().tsbr_set_callbacks(onChunk, onTransferDone, onWriteback);
    g_hubs.push_back(this);
    TsLog::m("browse", "심 콜백을 등록했다 (청크·전송 완료·write-back)");
  } catch (const std::exception& error) {
    TsLog::e("browse", "심 콜백을 등록하지 못했다", error);
  }
}

void TsbrEvents::close() {
  bound_ = true;
  if (std::erase(g_hubs, this) > 0 && g_hubs.empty()) {
    TsbrApi::get().tsbr_set_callbacks(nullptr, nullptr, nullptr);
  }
}

}  // namespace ui
