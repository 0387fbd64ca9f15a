// The choices that the interface keeps itself, as texts in the user's preferences. Neither call
// fails: an error is logged, and reads as no value. Both touch one small local file and don't wait
// for the disk, so they are made on the event loop, and what was written survives any exit.
#pragma once

#include <QString>
#include <optional>

namespace ui {

inline constexpr char kPreferencesDomain[] = "com.orvel.Tessara3";

std::optional<QString> readUiPref(const QString& key);

// No value removes the key.
void writeUiPref(const QString& key, const std::optional<QString>& value);

}  // namespace ui
