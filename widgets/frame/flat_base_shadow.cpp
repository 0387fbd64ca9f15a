#include "widgets/frame/flat_base_shadow.h"

#include <QFrame>

#include "widgets/kit/form.h"

namespace {

constexpr int kDepth = 5;

struct FlatBaseShadowData : OVUIData {
  using OVUIData::OVUIData;

  QVBoxLayout* content = nullptr;
};

QWidget* Strip(const char* name, Qt::Orientation along, const char* sheet) {
  auto* strip = form::Make<QWidget>(name);
  if (along == Qt::Horizontal) strip->setFixedHeight(kDepth);
  if (along == Qt::Vertical) strip->setFixedWidth(kDepth);
  strip->setStyleSheet(sheet);
  return strip;
}

}  // namespace

FlatBaseShadow::FlatBaseShadow(QWidget* parent)
    : QWidget(parent), data_(new FlatBaseShadowData(this)) {
  using namespace form;
  auto& d = RecordOf<FlatBaseShadowData>(data_);
  Begin(this, "FlatBaseShadow", {400, 300});
  setWindowTitle(tr("FlatBaseShadow"));

  d.content = Column("frame_layout", {}, 0);
  QWidget* top = Strip("widget", Qt::Horizontal, "background: transparent;");
  QWidget* left = Strip("widget_4", Qt::Vertical, "background: transparent;");
  QWidget* right = Strip("widget_3", Qt::Vertical,
                         "background: qlineargradient(spread:pad, x1:0, y1:0, x2:1, y2:0, "
                         "stop:0 darkgray, stop:1 lightgray);");
  QWidget* bottom = Strip("widget_2", Qt::Horizontal,
                          "background: qlineargradient(spread:pad, x1:0, y1:0, x2:0, y2:1, "
                          "stop:0 darkgray, stop:1 lightgray);\nborder-bottom-right-radius: 5px;");
  auto* middle = Row("middle_layout",
                     {left, Fill(Make<QFrame>("frame"), d.content, 0),
                      Column("right_layout", {Gap(kDepth, kDepth), right}, 0)},
                     0);
  auto* lower = Row("bottom_layout", {Gap(2 * kDepth, kDepth), bottom}, 0);
  Fill(this, Column("verticalLayout", {top, middle, lower}, 0), 0);
}

QWidget* FlatBaseShadow::SetWidget(QWidget* widget) {
  QLayout* content = RecordOf<FlatBaseShadowData>(data_).content;
  QWidget* former = GetWidget();
  if (former) {
    delete content->replaceWidget(former, widget);
  } else {
    content->addWidget(widget);
  }
  return former;
}

QWidget* FlatBaseShadow::GetWidget() const {
  QLayout* content = RecordOf<FlatBaseShadowData>(data_).content;
  return content->count() ? content->itemAt(content->count() - 1)->widget() : nullptr;
}
