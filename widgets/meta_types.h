// The types that the kit's signals carry from one thread to another.
#pragma once

#include <QMetaType>

#include "common/aerror.h"
#include "widgets/pages/flat_base_content.h"

Q_DECLARE_METATYPE(AERROR)

inline void RegisterMetaTypes() {
  qRegisterMetaType<FLATBASE_BACK_ACTION>("FLATBASE_BACK_ACTION");
  qRegisterMetaType<FlatBaseContent*>("FlatBaseContent *");
  qRegisterMetaType<AERROR>("AERROR");
}
