#pragma once

#include <QObject>

#include "platform/export.h"

// Base of the private record in which a widget keeps the controls of its form and its state.
//
// The widget makes the record first, as its own child, so Qt destroys it before the controls. That
// makes it the right context for handlers that a dying control could still set off.
class TS_VISIBLE OVUIData : public QObject {
  Q_OBJECT

 public:
  explicit OVUIData(QObject* parent);
  ~OVUIData() override;
};

template <class Record>
Record& RecordOf(OVUIData* data) {
  return dynamic_cast<Record&>(*data);
}
