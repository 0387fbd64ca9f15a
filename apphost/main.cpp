// Tessara3, the program that the user starts. Its options are in ui/app/command_line.h.
#include <QTextCodec>
#include <csignal>

#include "apphost/host.h"
#include "apphost/instance_socket.h"
#include "platform/process.h"

int main(int argc, char** argv) {
  const std::vector<std::string> command_line(argv, argv + argc);
  if (const auto code = apphost::QuickQuit::runIfRequested(command_line)) return *code;
  if (const auto code = apphost::FileLockListForward::runIfRequested(command_line)) return *code;

  platform::KeepHeapCompact();
  std::signal(SIGPIPE, SIG_IGN);
  // Paths are UTF-8 everywhere else, whatever the locale says.
  QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
  QStringList arguments;
  for (int i = 1; i < argc; ++i) arguments << argv[i];
  apphost::Host host(argv[0]);
  ui::runTsApp(host, arguments);
}
