#include "fileview/locks/locked_file_list_dlg.h"

#include <QHeaderView>
#include <QLabel>
#include <QMenu>
#include <QTableView>
#include <atomic>

#include "common/control/lock_codes.h"
#include "fileview/locks/locked_file_model.h"
#include "fileview/locks/service_use.h"
#include "fileview/parts/file_looks.h"
#include "fileview/parts/workers.h"
#include "widgets/controls/flat_loading.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

QString ReasonOf(int code) {
  switch (static_cast<lock_code::Refusal>(code)) {
    case lock_code::kPushServerError:
      return QObject::tr("An error occurred on the push server.");
    case lock_code::kAlreadyLocked:
      return QObject::tr("The file is already locked.");
    case lock_code::kNoSuchDrive:
      return QObject::tr("The drive does not exist.");
    case lock_code::kNotLocked:
      return QObject::tr("The file does not exist in the locked files list");
    case lock_code::kLockedByOtherUser:
      return QObject::tr("The file is locked by another user.");
    case lock_code::kLockedOnOtherDevice:
      return QObject::tr("The file is locked on another device.");
  }
  return {};
}

}  // namespace

// What the threads use, which may outlive the window.
struct LockedFileListDlg::Source {
  const std::shared_ptr<ILockedContext> context;
  std::atomic<bool> closing = false;
  ServiceUse service;
};

struct LockedFileListDlg::Private {
  Private(std::shared_ptr<ILockedContext> context, Workers* of_caller)
      : source(new Source{std::move(context)}), workers(of_caller ? *of_caller : own_workers) {}

  void setupUi(QDialog* window) {
    using namespace form;
    Begin(window, "LockedFileListDlg", {613, 431});
    window->setWindowTitle(tr("Locked Files List"));
    protocol_icon = Make<QLabel>("protocol_icon");
    protocol_icon->setFixedSize(42, 42);
    label = MakeHeaderLabel("label");
    auto* loading = Make<QLabel>("loading");
    loading->setFixedSize(32, 32);
    Fill(loading, Row("loading_layout", {spinner = MakeSpinner()}), 0);
    QWidget* bar = Fill(Make<QWidget>("bar"),
                        Row("horizontalLayout", {protocol_icon, label, loading, GrowingRight()}));
    bar->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    PaintAmber(bar);

    tableView = Make<QTableView>("tableView");
    tableView->verticalHeader()->hide();
    auto* body = Column("verticalLayout_2", {tableView});
    body->setContentsMargins(8, 8, 8, 8);
    Fill(window, Column("gridLayout", {bar, body}), 0);
  }

  void FitColumns() {
    tableView->horizontalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
    tableView->horizontalHeader()->setSectionResizeMode(0, QHeaderView::Stretch);
  }

  void ShowTitle(const QString& name) { label->setText(tr("Locked files list in %1").arg(name)); }

  void ShowStorageType(const QString& type) {
    ShowPicture(protocol_icon, QString(":/Tessara3/Resources/%1_icon.png").arg(type));
  }

  const std::shared_ptr<Source> source;
  Workers own_workers;
  Workers& workers;
  QLabel *protocol_icon, *label;
  FlatLoading* spinner;
  QTableView* tableView;
  LockedFileModel* model;
};

int LockedFileListDlg::MessageFromCommand(int command, std::string text, int code,
                                          QWidget* parent) {
  const QString format =
      QStringList{QObject::tr("Failed to refresh %1."), QObject::tr("Failed to lock %1."),
                  QObject::tr("Failed to unlock %1."), QObject::tr("Failed to force unlock %1.")}
          .value(command);
  if (format.isEmpty()) return 1;
  const QString message =
      format.arg(QString::fromStdString(text)) + (command == kRefresh ? "" : " " + ReasonOf(code));
  auto* box = new OVMessageBox(parent);
  box->SetButtons(QDialogButtonBox::Ok);
  box->SetMessage(QCoreApplication::applicationName(), form::Literally(message));
  RunDialog(box);
  return 0;
}

LockedFileListDlg::LockedFileListDlg(ILockedContext* context, QWidget* parent)
    : LockedFileListDlg(std::shared_ptr<ILockedContext>(std::shared_ptr<void>(), context), nullptr,
                        parent) {}

LockedFileListDlg::LockedFileListDlg(std::shared_ptr<ILockedContext> context, Workers* workers,
                                     QWidget* parent)
    : QDialog(parent, Qt::Window), d_(new Private(std::move(context), workers)) {
  d_->setupUi(this);
  d_->ShowTitle("");
  InitTable();
  d_->spinner->Ref();
  d_->workers.Start([self = QPointer(this), source = d_->source] {
    GetLockedFilesList(self, *source);
    PostTo(self, [](LockedFileListDlg& window) { window.d_->spinner->Rel(); });
  });
}

LockedFileListDlg::~LockedFileListDlg() {
  d_->source->closing = true;
  d_->source->service.Cancel();
}

void LockedFileListDlg::InitTable() {
  QTableView* table = d_->tableView;
  table->setSelectionBehavior(QAbstractItemView::SelectRows);
  table->setModel(d_->model = new LockedFileModel(this));
  table->setStyleSheet("QTableView::item { padding: 4px }");
  table->setWordWrap(false);
  table->setTextElideMode(Qt::ElideMiddle);
  d_->FitColumns();
  table->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(table, &QWidget::customContextMenuRequested, this,
          &LockedFileListDlg::customMenuRequested);
}

void LockedFileListDlg::GetLockedFilesList(const QPointer<LockedFileListDlg>& self,
                                           Source& source) {
  ILockedContext& context = *source.context;
  std::string list;
  if (!source.service.AwaitOpen() || context.GetLockedFilesList(list) != 0) return;
  PostTo(self, [title = context.GetTitle(), type = context.GetProtocolType()](auto& window) {
    if (!title.empty()) window.d_->ShowTitle(title.c_str());
    if (!type.empty()) window.d_->ShowStorageType(type.c_str());
  });

  const int count = context.GetLockedCount();
  if (count == 0) {
    PostTo(self, [](auto& window) {
      OVMessageBox::Error(tr("Locked Files List"), tr("There is no locked file."),
                          QDialogButtonBox::Ok, window.parentWidget());
    });
  }
  for (int index = 0; index < count && !source.closing; ++index) {
    std::string path, holder, device;
    bool exists = true;
    if (context.GetLockedFile(index, path, holder, device, exists) != 0) continue;
    PostTo(self, [=](auto& window) {
      window.d_->model->AddData({path.c_str(), holder.c_str(), device.c_str(), exists});
      window.d_->FitColumns();
    });
  }
}

void LockedFileListDlg::customMenuRequested(QPoint pos) {
  const bool on_a_row = d_->tableView->indexAt(pos).isValid();
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (const bool force : {false, true}) {
    const QIcon icon(BrowserImage(force ? "file_force_unlock_16x16.png" : "file_lock_16x16.png"));
    const auto unlock = [this, force] {
      QStringList paths;
      for (const QModelIndex& row : d_->tableView->selectionModel()->selectedRows())
        paths << row.data().toString();
      paths.removeAll("");
      paths.removeDuplicates();
      Unlock(paths, force);
    };
    menu->addAction(icon, force ? tr("Force unlock") : tr("Unlock"), this, unlock)
        ->setEnabled(on_a_row);
  }
  menu->popup(d_->tableView->viewport()->mapToGlobal(pos));
}

void LockedFileListDlg::Unlock(const QStringList& paths, bool force) {
  d_->spinner->Ref();
  d_->workers.Start([self = QPointer(this), source = d_->source, paths, force] {
    for (const QString& path : paths) {
      if (source->closing) return;
      const int code = source->context->UnlockFile(path.toStdString(), force);
      PostTo(self, [=](LockedFileListDlg& window) {
        if (code == 0) return window.d_->model->RemoveData(path);
        MessageFromCommand(force ? kForceUnlock : kUnlock, path.toStdString(), code,
                           window.parentWidget());
      });
    }
    PostTo(self, [](LockedFileListDlg& window) { window.d_->spinner->Rel(); });
  });
}
