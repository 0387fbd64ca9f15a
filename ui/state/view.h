// What C++ hands to QML: plain structs whose fields QML reads by name.
//
//   struct UploadRow {
//     Q_GADGET
//    public:
//     TS_FIELD(QString, key)
//     TS_FIELD(double, progress)
//     bool operator==(const UploadRow&) const = default;
//   };
//   Q_DECLARE_METATYPE(ui::UploadRow)  // Outside the namespace.
//
// A field that is such a struct itself is written with its namespace: TS_FIELD(ui::Gauge, gauge).
#pragma once

#include <QMetaType>
#include <QObject>
#include <QVariant>

#define TS_FIELD(Type, name)                 \
  Q_PROPERTY(Type name MEMBER name CONSTANT) \
  Type name{};

namespace ui {

// A short list of views for a Repeater, which makes all its items anew at each change. Long or
// lively lists are a ListModel.
template <class Views>
QVariantList toVariantList(const Views& views) {
  QVariantList list;
  for (const auto& view : views) list.append(QVariant::fromValue(view));
  return list;
}

}  // namespace ui
