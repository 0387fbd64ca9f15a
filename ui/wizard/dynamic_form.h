// A connector's form as DynamicForm.qml draws it. It changes no value itself: it reports each edit,
// and is shown the values that follow from it. Its rows stay the same objects meanwhile.
#pragma once

#include <QObject>
#include <QStringList>

#include "ui/protocols/form_schema.h"
#include "ui/protocols/form_url.h"
#include "ui/state/task.h"
#include "ui/state/view.h"

namespace ui {

class DynamicForm;
class LocalizationScope;
struct Desktop;

struct FormFieldView {
  Q_GADGET
 public:
  TS_FIELD(QString, key)   // The control key.
  TS_FIELD(QString, kind)  // "text", "url", "checkbox", "radio", "browse" or "offset".
  TS_FIELD(QString, heading)
  TS_FIELD(QString, label)
  TS_FIELD(QString, caption)
  TS_FIELD(QString, help)
  TS_FIELD(QString, hint)
  TS_FIELD(bool, enabled)
  TS_FIELD(QString, text)  // Of an address, the host and path.
  TS_FIELD(QString, error)
  TS_FIELD(bool, secret)
  TS_FIELD(bool, revealable)
  TS_FIELD(bool, checked)
  TS_FIELD(QString, scheme)
  TS_FIELD(QString, port)
  TS_FIELD(QString, hours)
  TS_FIELD(QString, minutes)
  TS_FIELD(QString, hoursLabel)
  TS_FIELD(QString, minutesLabel)
  bool operator==(const FormFieldView&) const = default;
};

struct FormGroupView {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, text)
  TS_FIELD(bool, locked)
  TS_FIELD(QVariantList, fields)  // FormFields.
};

class FormField : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::FormFieldView view READ view NOTIFY changed)
  Q_PROPERTY(bool takesFocus MEMBER takes_focus_ CONSTANT)

 public:
  FormField(DynamicForm& form, const ProtocolField& field, QString subgroup, bool editable);

  const FormFieldView& view() const { return view_; }

  Q_INVOKABLE void setText(const QString& text);
  Q_INVOKABLE void press();  // A check box or a radio choice.
  Q_INVOKABLE void browse() { spawn(browseFlow()); }
  Q_INVOKABLE void typeHost(const QString& text);
  Q_INVOKABLE void completeHost(const QString& text);
  Q_INVOKABLE void typePort(const QString& text);
  Q_INVOKABLE void typeHours(const QString& text) { setOffset(&ServerTimeOffset::hours, text); }
  Q_INVOKABLE void typeMinutes(const QString& text) { setOffset(&ServerTimeOffset::minutes, text); }

 signals:
  void changed();

 private:
  friend class DynamicForm;

  void refresh();
  bool enabled() const;
  QString text() const;
  QString error() const;
  FormUrl currentUrl() const;
  ServerTimeOffset currentOffset() const;
  void setUrl(const FormUrl& url);
  void setOffset(int ServerTimeOffset::*part, const QString& text);
  Task<> browseFlow();

  DynamicForm& form_;
  const ProtocolField& field_;
  const QString subgroup_;  // Only in the first row of a run.
  const bool editable_;
  bool holds_saved_text_;
  std::optional<QString> unfinished_host_;  // As typed: it may still name a port.
  bool takes_focus_ = false;
  FormFieldView view_;
};

class DynamicForm : public QObject {
  Q_OBJECT
  Q_PROPERTY(QVariantList groups MEMBER groups_ CONSTANT)

 public:
  struct Needs {
    std::shared_ptr<const ProtocolForm> form;
    std::function<void(const QString& key, const FormValue& value)> onChanged;
    const LocalizationScope& l10n;
    const Desktop& desktop;
    // Changes only the account, the key and whether any certificate will do, and does not see a
    // stored password.
    bool isTeamMember = false;
    // When given, exactly these fields are enabled, and no saved secret can be read: it may be that
    // of a team's maintainer.
    std::optional<QStringList> editableKeys;
  };

  DynamicForm(Needs needs, FormValues values);

  void show(FormValues values);
  // Reports what a box would report on losing the focus, which Enter and buttons don't take.
  void complete();

 private:
  friend class FormField;

  bool hidesSavedSecrets() const;

  const Needs needs_;
  const std::map<QString, QString> enabled_sources_;
  const FormValues checkbox_defaults_, radio_defaults_;
  FormValues values_;
  std::vector<FormField*> fields_;
  QVariantList groups_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::FormFieldView)
Q_DECLARE_METATYPE(ui::FormGroupView)
