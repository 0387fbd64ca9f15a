#pragma once

namespace ui {

// Runs this process as the upload pop-up, with a connection to the service of its own. It ends with
// its last row, with the main instance, when it is told to, or after 30 s without a row.
[[noreturn]] void runUploadPopupApp();

}  // namespace ui
