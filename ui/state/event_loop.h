// The way onto the interface's one event loop.
#pragma once

#include <functional>

namespace ui {

// Runs `action` on the loop, after what was posted before. Any thread may call it at any time:
// without an application object, the action is dropped.
void postToLoop(std::function<void()> action);

}  // namespace ui
