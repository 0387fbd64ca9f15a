#include "standins/server/serve.h"

#include <sys/resource.h>

#include <QCoreApplication>
#include <QFileSystemWatcher>
#include <QTimer>
#include <csignal>

#include "common/guarded.h"
#include "standins/server/api/api.h"
#include "standins/server/log_tag.h"
#include "standins/server/net/listener.h"

namespace server {
namespace {

constexpr std::chrono::milliseconds kPauseBetweenLooks{500};

// Every signed-in device holds several connections open.
void AllowManyDescriptors() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

// Notices what the commands write. Requests read the store anyway; this is for open channels.
class CommandWatcher {
 public:
  explicit CommandWatcher(Api& api) : api_(api), seen_(api.store.ForeignVersion()) {
    QObject::connect(&file_, &QFileSystemWatcher::fileChanged, [this] { Look(); });
    QObject::connect(&timer_, &QTimer::timeout, [this] { Look(); });
    if (!file_.addPath(QString::fromStdString(api.settings.DatabasePath()))) {
      timer_.start(kPauseBetweenLooks);  // The system has no more watches to give.
    }
  }

 private:
  // The reading waits for a command that is still writing.
  void Look() {
    RunGuarded(kLogServer, "Reviewing the channels", [this] {
      const long long version = api_.store.ForeignVersion();
      if (version != seen_) api_.channels.Review();
      seen_ = version;
    });
  }

  Api& api_;
  long long seen_;
  QFileSystemWatcher file_;
  QTimer timer_;
};

}  // namespace

void Serve(const Settings& settings) {
  std::signal(SIGPIPE, SIG_IGN);
  AllowManyDescriptors();
  char name[] = "ts3server";
  char* arguments[] = {name, nullptr};
  int count = 1;
  const QCoreApplication application(count, arguments);
  Api api(settings);
  const CommandWatcher watcher(api);
  const Listener listener(api);
  TS_LOG(MESSAGE, kLogServer, "Listening on port %d", settings.Port());
  QCoreApplication::exec();
}

}  // namespace server
