#include "fileview/forms/form_scripts.h"

#include <QDebug>
#include <QScriptEngine>
#include <QScriptValueIterator>

#include "fileview/logger.h"

FormScripts::FormScripts(QObject* page) : page_(page), engine_(new QScriptEngine(page)) {
  Publish("ui", page);
}

void FormScripts::Publish(const char* name, QObject* object) {
  engine_->globalObject().setProperty(name, engine_->newQObject(object));
}

void FormScripts::Evaluate(const std::string& script) {
  const QScriptValue result = engine_->evaluate(QString::fromStdString(script));
  if (!engine_->hasUncaughtException()) return;
  qDebug() << "Uncaught js exception," << result.toString() << "at line"
           << engine_->uncaughtExceptionLineNumber();
  engine_->clearExceptions();
}

void FormScripts::BindHooks() {
  for (QScriptValueIterator global(engine_->globalObject()); global.hasNext();) {
    global.next();
    const QStringList parts = global.name().split('_');
    if (parts.size() < 3 || parts[0] != "on" || !global.value().isFunction()) continue;
    auto* control = parts[1].isEmpty() ? nullptr : page_->findChild<QObject*>(parts[1]);
    if (!control) continue;
    // The 2 marks a signal, as SIGNAL() does.
    const QString signal = QString("2%1(%2)").arg(parts[2], parts.mid(3).join(','));
    if (!qScriptConnect(control, signal.toUtf8(), engine_->globalObject(), global.value()))
      TS_LOG(ERROR, kLogQt, "Script failure : %s", qUtf8Printable(global.name()));
  }
}
