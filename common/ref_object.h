#pragma once

#include <memory>

// Base of the objects that cross a library boundary. The library that made one also ends it.
struct IRefObject {
  virtual void Release() = 0;

 protected:
  ~IRefObject() = default;
};

// Takes `object` over: the last holder calls Release(). Null gives an empty pointer.
template <class T>
std::shared_ptr<T> ShareRefObject(T* object) {
  if (!object) return nullptr;
  return std::shared_ptr<T>(object, [](T* owned) { owned->Release(); });
}
