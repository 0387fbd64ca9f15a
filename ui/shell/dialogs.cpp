#include "ui/shell/dialogs.h"

namespace ui {

void DialogModel::close(const QVariant& answer) { emit closed(answer); }

void DialogModel::dismiss() {
  if (dismissible_) close();
}

void AlertModel::SetAlert(Alert alert) {
  alert_ = std::move(alert);
  emit alertChanged();
}

Dialogs::~Dialogs() {
  blockSignals(true);
  const auto open = snapshot();
  for (const OpenDialog& dialog : *open) dialog.model->close();
}

Task<QVariant> Dialogs::Show(QString qml, std::shared_ptr<DialogModel> model) {
  const Completer<QVariant> answered;
  const auto closing = connect(
      model.get(), &DialogModel::closed, this,
      [this, answered, closed = model.get()](const QVariant& answer) {
        answered.Complete(answer);
        Update([&](auto& open) {
          std::erase_if(open, [&](const OpenDialog& one) { return one.model.get() == closed; });
        });
      });
  Update([&](auto& open) { open.push_back({qml, model}); });
  // This frame keeps the model until the call that closed it has returned.
  const QVariant answer = co_await answered.Wait();
  disconnect(closing);
  co_return answer;
}

Task<AlertAnswer> Dialogs::Ask(Alert alert) {
  return Ask(std::make_shared<AlertModel>(std::move(alert)));
}

Task<AlertAnswer> Dialogs::Ask(std::shared_ptr<AlertModel> dialog) {
  const QVariant button = co_await Show("common/AlertDialog.qml", dialog);
  const AlertAnswer answer{button.toString(), dialog->checked};
  co_return answer;
}

Task<bool> Dialogs::Confirm(Alert alert) {
  const AlertAnswer answer = co_await Ask(alert);
  co_return answer.button == alert.buttons.back().key;
}

void Dialogs::DismissAll() {
  const auto open = snapshot();
  for (const OpenDialog& dialog : *open) dialog.model->dismiss();
}

DialogModel* Dialogs::top() const { return state().empty() ? nullptr : state().back().model.get(); }

AlertModel* Dialogs::top_alert() const { return qobject_cast<AlertModel*>(top()); }

}  // namespace ui
