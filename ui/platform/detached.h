#pragma once

#include <QString>

namespace ui {

// Starts a program without arguments or standard streams, so that it outlives this process. Gives
// its process id; throws std::runtime_error.
qint64 startDetached(const QString& program);

// A file of the running bundle, such as "Helpers/ts3svc".
QString bundlePath(const QString& below_contents);

}  // namespace ui
