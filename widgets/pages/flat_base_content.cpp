#include "widgets/pages/flat_base_content.h"

#include "widgets/kit/form.h"
#include "widgets/pages/dynamic_help.h"

namespace {

struct FlatBaseContentData : OVUIData {
  FlatBaseContentData(QObject* page, FLATBASE_FLAG flags) : OVUIData(page), flags(flags) {}

  const FLATBASE_FLAG flags;
  FLATBASE_BACK_ACTION back_action = FLATBASE_BACK_REJECT;
};

}  // namespace

FlatBaseContent::FlatBaseContent(FLATBASE_FLAG flags, QWidget* parent)
    : QWidget(parent), data_(new FlatBaseContentData(this, flags)) {
  Singleton<DynamicHelp>::Instance().BindHelp(this);
}

void FlatBaseContent::setWindowTitle(QString title) {
  QWidget::setWindowTitle(title);
  emit titleChanged();
}

FLATBASE_FLAG FlatBaseContent::GetFlags() const {
  return RecordOf<FlatBaseContentData>(data_).flags;
}

FLATBASE_BACK_ACTION FlatBaseContent::GetBackAction() const {
  return RecordOf<FlatBaseContentData>(data_).back_action;
}

void FlatBaseContent::SetBackAction(FLATBASE_BACK_ACTION action) {
  RecordOf<FlatBaseContentData>(data_).back_action = action;
}

void FlatBaseContent::paintEvent(QPaintEvent*) { form::PaintStyled(this); }
