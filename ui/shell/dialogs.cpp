#include "ui/shell/dialogs.h"

namespace ui {

void DialogModel::close(const QVariant& answer) { emit closed(answer); }

void DialogModel::dismiss() {
  if (dismissible_) close();
}

void AlertModel::setAlert(Alert alert) {
  alert_ = std::move(alert);
  emit alertChanged();
}

Dialogs::~Dialogs() {
  blockSignals(true);
  const auto open = snapshot();
  for (const OpenDialog& dialog : *open) dialog.model->close();
}

Task<QVariant> Dialogs::show(QString qml, std::shared_ptr<DialogModel> model) {
  const Completer<QVariant> answered;
  const auto closing = connect(
      model.get(), &DialogModel::closed, this,
      [this, answered, closed = model.get()](const QVariant& answer) {
        answered.complete(answer);
        update([&](auto& open) {
          std::erase_if(open, [&](const OpenDialog& one) { return one.model.get() == closed; });
        });
      });
  update([&](auto& open) { open.push_back({qml, model}); });
  // This frame keeps the model until the call that closed it has returned.
  const QVariant answer = co_await answered.wait();
  disconnect(closing);
  co_return answer;
}

Task<AlertAnswer> Dialogs::ask(Alert alert) {
  return ask(std::make_shared<AlertModel>(std::move(alert)));
}

Task<AlertAnswer> Dialogs::ask(std::shared_ptr<AlertModel> dialog) {
  const QVariant button = co_await show("common/AlertDialog.qml", dialog);
  const AlertAnswer answer{button.toString(), dialog->checked};
  co_return answer;
}

Task<bool> Dialogs::confirm(Alert alert) {
  const AlertAnswer answer = co_await ask(alert);
  co_return answer.button == alert.buttons.back().key;
}

void Dialogs::dismissAll() {
  const auto open = snapshot();
  for (const OpenDialog& dialog : *open) dialog.model->dismiss();
}

DialogModel* Dialogs::top() const { return state().empty() ? nullptr : state().back().model.get(); }

AlertModel* Dialogs::topAlert() const { return qobject_cast<AlertModel*>(top()); }

}  // namespace ui
