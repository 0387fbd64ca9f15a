#pragma once

#include <string>

class QObject;
class QScriptEngine;

// The scripts of one connection form. They come from its connector, never from stored values.
// They see the page as "ui". GUI thread only.
class FormScripts {
 public:
  explicit FormScripts(QObject* page);  // The page owns the engine.

  void Publish(const char* name, QObject* object);
  void Evaluate(const std::string& script);  // An exception goes to the debug output.

  // Connects each function on_<control>_<signal>[_<parameter type>...] to that signal.
  void BindHooks();

 private:
  QObject* const page_;
  QScriptEngine* const engine_;
};
