// Modal dialogs, as flows see them. The window draws what is open here; a test without a window
// answers through top().
#pragma once

#include <QVariant>
#include <memory>
#include <vector>

#include "ui/shell/alert.h"
#include "ui/state/completer.h"
#include "ui/state/state_holder.h"

namespace ui {

// The `vm` of a dialog's QML file, and the base of one that has fields or rules.
class DialogModel : public QObject {
  Q_OBJECT

 public:
  // The first answer counts.
  Q_INVOKABLE void close(const QVariant& answer = QVariant());
  // Escape, a click beside the dialog, the end of the session: closes without an answer, if
  // allowed.
  Q_INVOKABLE void dismiss();

  void setDismissible(bool dismissible) { dismissible_ = dismissible; }

 signals:
  void closed(const QVariant& answer);

 private:
  bool dismissible_ = true;
};

// The model behind Dialogs::ask. It closes with the key of a button.
class AlertModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(ui::Alert alert READ alert NOTIFY alertChanged)
  Q_PROPERTY(bool checked MEMBER checked NOTIFY checkedChanged)

 public:
  explicit AlertModel(Alert alert) : alert_(std::move(alert)) {}
  const Alert& alert() const { return alert_; }
  void setAlert(Alert alert);  // Also while it is open.

  bool checked = false;

 signals:
  void alertChanged();
  void checkedChanged();

 private:
  Alert alert_;
};

struct OpenDialog {
  QString qml;  // Below ui/screens/; its root is a TsDialog.
  std::shared_ptr<DialogModel> model;
  bool operator==(const OpenDialog&) const = default;
};

// The open dialogs, the topmost last. Each is open when the call that shows it returns.
class Dialogs : public StateHolder<std::vector<OpenDialog>> {
 public:
  ~Dialogs() override;  // Who still waits gets no answer.

  // The answer that the model was closed with; an invalid one when it was dismissed.
  Task<QVariant> show(QString qml, std::shared_ptr<DialogModel> model);

  Task<AlertAnswer> ask(Alert alert);
  Task<AlertAnswer> ask(std::shared_ptr<AlertModel> dialog);
  // Whether the last button was pressed.
  Task<bool> confirm(Alert alert);

  void dismissAll();

  DialogModel* top() const;      // Null when none is open.
  AlertModel* topAlert() const;  // Null also when the topmost is no alert.
};

}  // namespace ui
