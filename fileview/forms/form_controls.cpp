// How a template's controls become widgets, and the order in which the keyboard visits them.
#include <QApplication>
#include <QButtonGroup>
#include <QCheckBox>
#include <QFileDialog>
#include <QGroupBox>
#include <QLabel>
#include <QRadioButton>
#include <QSpinBox>
#include <QValidator>
#include <deque>
#include <map>

#include "fileview/forms/auth_template.h"
#include "fileview/forms/form_fields.h"
#include "fileview/forms/form_scripts.h"
#include "fileview/forms/form_template.h"
#include "fileview/forms/url_widget.h"
#include "widgets/controls/flat_button.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

using namespace form_template;

namespace {

using Candidates = std::map<std::string, QWidget*>;

// Those that the holder's "order" names, and then the others by name. Returns the next index.
int Place(const JsonObject& holder, Candidates candidates, QWidget* parent, int index) {
  auto* layout = qobject_cast<QBoxLayout*>(parent->layout());
  if (!layout) throw AERROR::INVALID_PARAMETER;
  for (const std::string& name : OrderOf(holder)) {
    if (auto placed = candidates.extract(name)) layout->insertWidget(index++, placed.mapped());
  }
  for (const auto& [name, widget] : candidates) layout->insertWidget(index++, widget);
  return index;
}

QWidget* RowOf(QWidget* box, std::initializer_list<form::Item> items) {
  return form::Fill(new QWidget(box), form::Row("", items), 0);
}

QLabel* Label(const QString& text, int widest = QWIDGETSIZE_MAX) {
  QLabel* label = form::PlainLabel("");
  label->setText(text);
  label->setMaximumWidth(widest);
  label->setWordWrap(widest != QWIDGETSIZE_MAX);
  return label;
}

void ApplyEnable(QWidget* widget, const JsonObject& control) {
  if (control.HasObject("enable")) widget->setEnabled(control["enable"]);
}

void SetUpEdit(QLineEdit* edit, const JsonObject& control, const QString& name) {
  edit->setObjectName(name);
  if (TypeOf(control) == "password") edit->setEchoMode(QLineEdit::Password);
  edit->setPlaceholderText(Text(control, "placeholder"));
  edit->setText(Text(control, "default"));
  ApplyEnable(edit, control);
}

void SetUpButton(QAbstractButton* button, const JsonObject& control, const QString& name) {
  button->setObjectName(name);
  button->setText(Translated(control, "text"));
  if (static_cast<bool>(control["default"])) button->setChecked(true);
  ApplyEnable(button, control);
}

void SetValidator(QLineEdit* edit, const JsonObject& rule) {
  if (TypeOf(rule) == "integer") {
    auto* range = new QIntValidator(edit);
    if (rule.HasObject("min_value")) range->setBottom(rule["min_value"]);
    if (rule.HasObject("max_value")) range->setTop(rule["max_value"]);
    edit->setValidator(range);
  } else if (TypeOf(rule) == "regex" && rule.HasObject("expression")) {
    edit->setValidator(new QRegExpValidator(QRegExp(Text(rule, "expression")), edit));
  }
}

void EnableWith(QLineEdit* edit, QWidget* follower) {
  auto* watcher = new EnableWatcher(edit);
  edit->installEventFilter(watcher);
  QObject::connect(watcher, &EnableWatcher::stateChanged, follower,
                   [edit, follower] { follower->setEnabled(edit->isEnabled()); });
}

QWidget* BuildEdit(QWidget* box, const JsonObject& control, const QString& name) {
  if (!control.HasObject("label")) {
    auto* edit = new QLineEdit(box);
    SetUpEdit(edit, control, name);
    return edit;
  }
  QLabel* label = Label(Translated(control, "label"));
  auto* edit = new QOVLineEdit;
  edit->setAccessibleName(label->text());
  QWidget* outer = RowOf(box, {label, edit});
  EnableWith(edit, label);
  if (control.HasObject("help")) {
    auto* help = new QLabel(Translated(control, "help"));
    help->setWordWrap(true);
    help->setTextInteractionFlags(Qt::TextBrowserInteraction);
    help->setOpenExternalLinks(true);
    help->setStyleSheet("color: gray; font-size: 11px;");
    outer = form::Fill(new QWidget(box), form::Column("", {outer, help}, 2), 0);
    EnableWith(edit, help);
  }
  SetUpEdit(edit, control, name);
  SetValidator(edit, control["validator"]);
  return outer;
}

QWidget* BuildTimeOffset(QWidget* box, const JsonObject& control) {
  const auto spin_box = [&](const char* name, int limit) {
    auto* spin = form::Make<QSpinBox>(name, box);
    spin->setRange(-limit, limit);
    spin->setMaximumWidth(60);
    spin->setValue(control[name]);
    return spin;
  };
  QSpinBox *hours = spin_box(kHoursBox, 999), *minutes = spin_box(kMinutesBox, 59);
  hours->setAccessibleName(Translated(control, "label_hours"));
  minutes->setAccessibleName(Translated(control, "label_mins"));
  return RowOf(box,
               {Label(Translated(control, "label"), 180), hours, Label(hours->accessibleName(), 60),
                minutes, Label(minutes->accessibleName())});
}

QWidget* BuildBrowse(QWidget* box, const QString& name, QWidget* page) {
  auto* path = new QLineEdit;
  path->setObjectName(name);
  path->setReadOnly(true);
  auto* button = new FlatButton;
  button->setProperty("type", "link");
  button->setText(QApplication::tr("BROWSE"));
  QObject::connect(button, &FlatButton::clicked, path, [page, path] {
    RunDialog(new QFileDialog(page),
              [path](QFileDialog& dialog) { path->setText(dialog.selectedFiles().value(0)); });
  });
  return RowOf(box, {path, button});
}

}  // namespace

bool AuthTemplate::IsEnable(std::string group_name) const {
  return !team_member_ || group_name == "account" || group_name == "keyfile";
}

int AuthTemplate::BuildControls(QWidget* parent, JsonObject section, int index) {
  Candidates groups;
  for (const std::string& name : section.GetKeys()) {
    const JsonObject entry = section[name];
    if (name == "values") continue;  // They are the user's, and must not be taken for a script.
    if (IsGroupWithControls(entry)) groups[name] = BuildGroup(parent, entry, name);
    if (TypeOf(entry) == "javascript") scripts_->Evaluate(entry["script"]);
  }
  return Place(section, std::move(groups), parent, index);
}

QWidget* AuthTemplate::BuildGroup(QWidget* parent, JsonObject group, std::string name) {
  auto* box = new QGroupBox(Translated(group, "text"), parent);
  box->setFocusPolicy(Qt::NoFocus);
  form::Fill(box, form::Column("", {}, 10), 0)->layout()->setContentsMargins(0, 4, 0, 10);

  Candidates widgets;
  const JsonObject controls = std::as_const(group)["controls"];
  for (const std::string& control : controls.GetKeys()) {
    QWidget* outer = BuildControl(box, controls[control], control);
    if (!outer) continue;
    if (!IsEnable(name)) outer->setEnabled(false);
    widgets[control] = outer;
  }
  Place(group, std::move(widgets), box, 0);
  return box;
}

QWidget* AuthTemplate::BuildControl(QWidget* box, const JsonObject& control,
                                    const std::string& name) {
  if (!control.IsObject()) throw AERROR::JSON_ERROR;
  const std::string type = TypeOf(control);
  const QString object_name = QString::fromStdString(name);
  if (type == "edit" || type == "password") return BuildEdit(box, control, object_name);
  if (type == "radio") return BuildRadio(box, control, object_name);
  if (type == "server_time_offset") return BuildTimeOffset(box, control);
  if (type == "browse") return BuildBrowse(box, object_name, this);
  if (type == "group") return BuildGroup(box, control, name);
  if (type == "checkbox") {
    auto* check = new QCheckBox(box);
    SetUpButton(check, control, object_name);
    return check;
  }
  if (type == "url") {
    auto* url = new URLWidget(box);
    url->setObjectName(object_name);
    scripts_->Publish("url", url);
    if (control.HasObject("scheme")) url->setProtocolScheme(Text(control, "scheme"));
    if (control.HasObject("port")) url->setPort(control["port"]);
    return url;
  }
  return nullptr;
}

QWidget* AuthTemplate::BuildRadio(QWidget* box, const JsonObject& control, const QString& name) {
  auto* radio = new QRadioButton(box);
  if (control.HasObject("value_id")) {
    QButtonGroup*& group = radio_groups_[control["value_id"]];
    if (!group) group = new QButtonGroup(box);
    radio->setProperty("value_id", Text(control, "value_id"));
    group->addButton(radio);
  }
  if (control.HasObject("value")) radio->setProperty("value", Text(control, "value"));
  SetUpButton(radio, control, name);
  return radio;
}

void AuthTemplate::BuildTabStops(JsonObject section, QWidget*& previous) {
  // A section is ordered like a group whose controls are its entries.
  JsonObject as_group;
  as_group.Insert("controls", section);
  as_group.Insert("order", std::as_const(section)["order"]);
  for (QWidget* stop : CollectOrderWidget(as_group)) {
    if (!first_tab_stop_) first_tab_stop_ = stop;
    if (previous && stop) setTabOrder(previous, stop);
    previous = stop;
  }
}

std::deque<QWidget*> AuthTemplate::CollectOrderWidget(JsonObject group) {
  std::deque<QWidget*> stops;
  const JsonObject controls = std::as_const(group)["controls"];
  for (const std::string& name : OrderOf(group)) {
    const JsonObject control = controls[name];
    const std::string type = TypeOf(control);
    if (type == "group") {
      for (QWidget* stop : CollectOrderWidget(control)) stops.push_back(stop);
    } else if (auto* url = type == "url" ? Named<URLWidget>(name) : nullptr) {
      stops.insert(stops.end(),
                   {url->findChild<QWidget*>("fullurl"), url->findChild<QWidget*>("port")});
    } else if (type == "server_time_offset") {
      stops.insert(stops.end(), {Named<QWidget>(kHoursBox), Named<QWidget>(kMinutesBox)});
    } else if (!type.empty()) {
      stops.push_back(Named<QWidget>(name));
    }
  }
  return stops;
}
