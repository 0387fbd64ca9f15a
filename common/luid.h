// The log-in session of a control client. This platform has one, so all values are the same.
#pragma once

struct _LUID {
  long long low = 0;
  long long high = 0;
};

inline bool GetLUID(_LUID* luid) {
  if (luid) *luid = {};
  return true;
}
inline bool CompareLUID(const _LUID&, const _LUID&) { return true; }
inline bool IsLUIDSet(const _LUID&) { return true; }
