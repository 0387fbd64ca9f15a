#include "widgets/pages/flat_tab.h"

#include <QRadioButton>

#include "widgets/kit/form.h"

namespace {

struct FlatTabData : OVUIData {
  using OVUIData::OVUIData;

  QHBoxLayout* tablayout = nullptr;
  QRadioButton* current = nullptr;
};

}  // namespace

FlatTab::FlatTab(QWidget* parent) : QWidget(parent), data_(new FlatTabData(this)) {
  auto& d = RecordOf<FlatTabData>(data_);
  form::Begin(this, "FlatTab", {400, 30});
  setMinimumHeight(30);
  d.tablayout = form::Row("tablayout", {}, 30);
  form::Fill(this, form::Row("horizontalLayout", {d.tablayout, form::GrowingRight()}), 0);
}

QWidget* FlatTab::AddTab(QStackedWidget* stack) {
  auto& d = RecordOf<FlatTabData>(data_);
  const QString title = stack->count() ? stack->widget(0)->windowTitle() : QString();
  auto* button = new QRadioButton(title, this);
  button->setObjectName(title);
  button->setProperty("section", true);
  button->setProperty("tab", true);
  button->setFocusPolicy(Qt::NoFocus);
  d.tablayout->addWidget(button);

  connect(button, &QRadioButton::clicked, &d, [this, &d, button, stack](bool checked) {
    if (button == d.current) {
      button->setChecked(true);  // A lone radio button would let itself be cleared.
    } else if (checked) {
      d.current = button;
      emit activate(stack);
    }
  });
  if (!d.current) {
    button->setChecked(true);
    emit button->clicked(true);
  }
  return button;
}

void FlatTab::SetText(QString text) {
  if (auto* current = RecordOf<FlatTabData>(data_).current) current->setText(text);
}
