#include "widgets/pages/dynamic_help.h"

#include <QGroupBox>
#include <QStyle>
#include <QUrl>
#include <atomic>
#include <deque>
#include <mutex>

#include "agent/tscore/tscore.h"
#include "common/guarded.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"
#include "widgets/kit/web_address.h"
#include "widgets/log_tag.h"
#include "widgets/pages/flat_base_content.h"

namespace {

// The layout, `layout` itself or one nested in it, that holds the widget directly.
QLayout* FindParentLayout(QWidget* widget, QLayout* layout) {
  if (!layout || layout->indexOf(widget) >= 0) return layout;
  for (QLayout* nested : layout->findChildren<QLayout*>(QString(), Qt::FindDirectChildrenOnly)) {
    if (QLayout* found = FindParentLayout(widget, nested)) return found;
  }
  return nullptr;
}

// One that bears its class's name got none from its host, and no topic is meant for it.
bool HasOwnName(const QString& page) { return page != "FlatBase" && page != "FlatBaseContent"; }

void Open(const QString& address) { OpenWebAddress(QUrl(address, QUrl::TolerantMode)); }

void PlaceInTitle(HelpButton* button, QGroupBox* box) {
  box->ensurePolished();
  const QRect title = box->style()->itemTextRect(box->fontMetrics(), box->rect(), Qt::AlignLeft,
                                                 true, box->title());
  button->setGeometry(title.right() + 20, 0, 17, 17);
  button->show();
}

void PlaceBeside(HelpButton* button, QWidget* control) {
  QWidget* parent = control->parentWidget();
  QLayout* layout = FindParentLayout(control, parent->layout());
  if (auto* row = qobject_cast<QHBoxLayout*>(layout)) {
    row->insertWidget(row->indexOf(control) + 1, button);
    button->show();
  } else if (auto* column = qobject_cast<QVBoxLayout*>(layout)) {
    auto* container = new QWidget(parent);
    delete column->replaceWidget(control, container, Qt::FindDirectChildrenOnly);
    form::Fill(container, form::Row("help_row", {control, button, form::GrowingRight(0)}), 0);
    container->show();
    button->show();
  } else {
    button->hide();  // A grid has no free place beside the control.
  }
}

void AddHelpButton(QWidget* page, const QString& control_name, const QString& address) {
  auto* box = page->findChild<QGroupBox*>(control_name);
  QWidget* control = box ? box : page->findChild<QWidget*>(control_name);
  const QString name = page->objectName() + "_" + control_name + "_help";
  if (!control || page->findChild<QWidget*>(name)) return;

  auto* button = new HelpButton(control);
  button->setObjectName(name);
  button->setAccessibleName(HelpButton::tr("Help"));
  button->setIcon(QIcon(":/ovui/help_2.png"));
  button->setIconSize({16, 16});
  button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  QObject::connect(button, &HelpButton::clicked, button, [address] { Open(address); });
  if (box) {
    PlaceInTitle(button, box);
  } else {
    PlaceBeside(button, control);
  }
}

}  // namespace

struct DynamicHelpData : OVUIData {
  using OVUIData::OVUIData;

  std::atomic<TSCore*> core = nullptr;
  std::mutex topics_lock;
  HelpTopics topics;

  // Of the GUI thread.
  QPointer<QWidget> frame;  // Null until Init, and once the frame is gone.
  std::deque<QPointer<FlatBaseContent>> pending;
};

DynamicHelp::DynamicHelp() : data_(new DynamicHelpData(this)) {}

DynamicHelpData& DynamicHelp::d() const { return RecordOf<DynamicHelpData>(data_); }

TSCore* DynamicHelp::GetCore() const { return d().core; }

bool DynamicHelp::Init(TSCore* core, QWidget* frame) {
  d().core = core;
  Load();
  if (!core || !frame) return true;
  QMetaObject::invokeMethod(frame, [this, frame] {
    d().frame = frame;
    BindPending();
  });
  return true;
}

void DynamicHelp::Load() {
  TSCore* core = GetCore();
  if (!core) return;
  RunGuarded(kLogWidgets, "GetHelpTopics", [&] {
    HelpTopics topics = core->GetHelpTopics();
    if (topics.empty()) return;  // That is also all the client says about a failed request.
    std::lock_guard lock(d().topics_lock);
    d().topics.swap(topics);
  });
}

void DynamicHelp::BindHelp(FlatBaseContent* obj) {
  const auto drop = [this, obj] {
    std::erase_if(d().pending, [obj](const auto& page) { return !page || page == obj; });
  };
  connect(obj, &FlatBaseContent::deactivated, obj, drop);
  connect(obj, &FlatBaseContent::activated, obj, [this, obj, drop] {
    if (d().frame) return BindHelpInternal(obj);
    drop();
    d().pending.push_back(obj);
  });
}

void DynamicHelp::BindPending() {
  for (const auto& page : std::exchange(d().pending, {})) {
    if (page) BindHelpInternal(page);
  }
}

QString DynamicHelp::HelpAddress(const QString& query) const {
  return QString::fromStdString(GetCore()->GetAPIServer()) + "/plans_products/" +
         QCoreApplication::applicationName() + "/help/?" + query;
}

bool DynamicHelp::OpenPageHelp(const QWidget* frame, const QString& page_name) const {
  if (!d().frame || d().frame != frame || !HasOwnName(page_name)) return false;
  Open(HelpAddress("keyword=" + page_name));
  return true;
}

void DynamicHelp::BindHelpInternal(FlatBaseContent* page) {
  if (!HasOwnName(page->objectName())) return;
  const std::string name = page->objectName().toStdString();
  HelpTopics::mapped_type controls;
  {
    std::lock_guard lock(d().topics_lock);
    if (auto found = d().topics.find(name); found != d().topics.end()) controls = found->second;
  }
  for (const auto& [control, id] : controls) {
    // An empty name would match any widget.
    if (!control.empty())
      AddHelpButton(page, QString::fromStdString(control), HelpAddress(QString("id=%1").arg(id)));
  }
}
