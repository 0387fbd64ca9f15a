#pragma once

namespace ui {

class AppHost;
class InstanceChannel;
struct TsLaunchIntent;

// Makes the holders and the window and runs the event loop, until something asks for the end. Needs
// the application object.
[[noreturn]] void runPrimaryInstance(AppHost& host, const TsLaunchIntent& intent,
                                     InstanceChannel& instance);

}  // namespace ui
