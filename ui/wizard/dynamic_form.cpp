#include "ui/wizard/dynamic_form.h"

#include <QPointer>

#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"

namespace ui {

FormField::FormField(DynamicForm& form, const ProtocolField& field, QString subgroup, bool editable)
    : QObject(&form),
      form_(form),
      field_(field),
      subgroup_(std::move(subgroup)),
      editable_(editable),
      holds_saved_text_(!text().isEmpty()) {
  refresh();
}

void FormField::refresh() {
  FormFieldView view{.key = "driveForm.field." + field_.key,
                     .heading = field_.label.isEmpty() ? QString() : subgroup_,
                     .label = field_.label.isEmpty() ? subgroup_ : field_.label,
                     .help = field_.help,
                     .hint = field_.placeholder,
                     .enabled = enabled()};
  const auto as_choice = [&](const char* kind, bool checked) {
    view.kind = kind;
    view.heading.clear();
    view.label = subgroup_;
    view.caption = field_.text.isEmpty() ? field_.key : field_.text;
    view.checked = checked;
  };
  switch (field_.type) {
    case ControlType::edit:
    case ControlType::password:
    case ControlType::browse:
      view.kind = field_.type == ControlType::browse ? "browse" : "text";
      view.text = text();
      view.error = error();
      view.secret = field_.type == ControlType::password;
      view.revealable = view.secret && !(holds_saved_text_ && form_.hidesSavedSecrets());
      break;
    case ControlType::checkbox:
      as_choice("checkbox", checkboxValue(valueAt(form_.values_, field_.key), field_.defaultValue));
      break;
    case ControlType::radio: {
      FormValue choice = valueAt(form_.values_, field_.choiceKey());
      if (!holds_alternative<QString>(choice)) {
        choice = valueAt(form_.radio_defaults_, field_.choiceKey());
      }
      as_choice("radio", choice == FormValue(field_.choice()));
      break;
    }
    case ControlType::url: {
      const FormUrl url = currentUrl();
      view.kind = "url";
      view.scheme = url.scheme + "://";
      view.text = url.address;
      view.port = url.port ? QString::number(*url.port) : QString();
      break;
    }
    case ControlType::serverTimeOffset:
      view.kind = "offset";
      view.hours = QString::number(currentOffset().hours);
      view.minutes = QString::number(currentOffset().minutes);
      view.hoursLabel = field_.labelHours;
      view.minutesLabel = field_.labelMins;
      break;
  }
  if (std::exchange(view_, view) != view) emit changed();
}

bool FormField::enabled() const {
  if (const auto& keys = form_.needs_.editableKeys) return keys->contains(field_.key);
  if (!editable_) return false;
  const auto source = form_.enabled_sources_.find(field_.key);
  // An account that isn't to be saved must still be typed, to connect.
  if (source == form_.enabled_sources_.end() || field_.isCredential()) return field_.enabled;
  const QString& box = source->second;
  return checkboxValue(valueAt(form_.values_, box), valueAt(form_.checkbox_defaults_, box));
}

QString FormField::text() const {
  const FormValue value = valueAt(form_.values_, field_.key);
  return textFormOf(value == FormValue() ? field_.defaultValue : value);
}

QString FormField::error() const {
  if (!field_.wantsInteger() || text().isEmpty()) return {};
  const AppLocalizations& texts = form_.needs_.l10n.texts();
  const std::optional<qint64> number = wholeNumberOf(text()), least = field_.validator->minValue;
  if (!number) return texts.driveFormIntegerRequired();
  return least && *number < *least ? texts.driveFormMinValue(*least) : QString();
}

FormUrl FormField::currentUrl() const {
  const QString text = textFormOf(valueAt(form_.values_, field_.key));
  FormUrl url = parseFormUrl(text, field_.scheme);
  if (url.port) return url;
  url.port = field_.port;
  // The field's port is that of its plain scheme.
  return url.scheme == field_.scheme + 's' ? withSsl(url, true) : url;
}

ServerTimeOffset FormField::currentOffset() const {
  for (const FormValue& value : {valueAt(form_.values_, field_.key), field_.defaultValue}) {
    if (const auto* offset = std::get_if<ServerTimeOffset>(&value)) return *offset;
  }
  return {};
}

void FormField::setText(const QString& text) {
  if (text.isEmpty()) holds_saved_text_ = false;
  form_.needs_.onChanged(field_.key, text);
}

void FormField::press() {
  if (field_.type == ControlType::radio) {
    form_.needs_.onChanged(field_.choiceKey(), field_.choice());
  } else {
    form_.needs_.onChanged(field_.key, !view_.checked);
  }
}

Task<> FormField::browseFlow() {
  const QPointer alive(this);
  const std::optional<QString> path = co_await form_.needs_.desktop.chooseFile(QString());
  if (alive && path) setText(*path);
}

void FormField::typeHost(const QString& text) {
  FormUrl url = currentUrl();
  if (text.contains("://") || text.size() > url.address.size() + 1) return completeHost(text);
  url.address = text;
  unfinished_host_ = text;
  setUrl(url);
}

void FormField::completeHost(const QString& text) {
  unfinished_host_.reset();
  setUrl(withAddressOf(currentUrl(), text));
}

void FormField::typePort(const QString& text) {
  FormUrl url = currentUrl();
  url.port = wholeNumberOf(text);
  if (url.port < 0) url.port.reset();  // It would read as a part of the host.
  setUrl(url);
}

void FormField::setUrl(const FormUrl& url) {
  const FormValue value = formatFormUrl(url);
  if (value != valueAt(form_.values_, field_.key)) form_.needs_.onChanged(field_.key, value);
}

void FormField::setOffset(int ServerTimeOffset::*part, const QString& text) {
  ServerTimeOffset offset = currentOffset();
  offset.*part = static_cast<int>(wholeNumberOf(text).value_or(offset.*part));
  if (offset != currentOffset()) form_.needs_.onChanged(field_.key, offset);
}

DynamicForm::DynamicForm(Needs needs, FormValues values)
    : needs_(std::move(needs)),
      enabled_sources_(enabledSources(needs_.form->rules)),
      checkbox_defaults_(checkboxDefaults(*needs_.form)),
      radio_defaults_(radioDefaults(*needs_.form)),
      values_(std::move(values)) {
  for (const ProtocolGroup& group : needs_.form->groups) {
    const bool editable = !needs_.isTeamMember || group.key == "account" || group.key == "keyfile";
    FormGroupView view{"driveForm.group." + group.key, group.text, !editable};
    QString run;
    for (const ProtocolField& field : group.fields) {
      const bool first = std::exchange(run, field.subgroup) != field.subgroup;
      // Whom to trust with his password is each member's own choice.
      const bool own = editable || field.key == "ssl_no_verify";
      fields_.push_back(new FormField(*this, field, first ? run : QString(), own));
      view.fields << QVariant::fromValue<QObject*>(fields_.back());
    }
    groups_ << QVariant::fromValue(view);
  }
  // The first to fill, or a password: who comes back to a filled form has mostly mistyped that.
  const auto to_fill = std::ranges::find_if(fields_, [](const FormField* field) {
    const FormFieldView& view = field->view();
    return view.enabled && (view.text.isEmpty() || view.secret) &&
           (view.kind == "text" || view.kind == "url");
  });
  if (to_fill != fields_.end()) (*to_fill)->takes_focus_ = true;
}

void DynamicForm::complete() {
  for (FormField* field : fields_) {
    if (const std::optional<QString> text = field->unfinished_host_) field->completeHost(*text);
  }
}

bool DynamicForm::hidesSavedSecrets() const { return needs_.isTeamMember || needs_.editableKeys; }

void DynamicForm::show(FormValues values) {
  values_ = std::move(values);
  for (FormField* field : fields_) field->refresh();
}

}  // namespace ui
