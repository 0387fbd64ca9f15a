#pragma once

// Marks a function of a shared library's C interface. It must also stand in the EXPORTS of the
// library's CMakeLists.txt.
#define TS_EXPORT extern "C" __attribute__((visibility("default")))

// The same for a class, or a function with C++ linkage, that stands in the library's CLASSES.
#define TS_VISIBLE __attribute__((visibility("default")))
