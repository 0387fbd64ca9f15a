// The browser's dialogs that have fields or rules. Their QML files are in screens/browse/.
#pragma once

#include "ui/browse/browse_controller.h"
#include "ui/browse/browse_upload_plan.h"
#include "ui/browse/flow.h"
#include "ui/l10n/app_localizations.h"
#include "ui/shell/dialogs.h"
#include "ui/state/list_model.h"
#include "ui/state/view.h"

namespace ui {

struct DriveLockState;

// Asks for a name, and stays open until the operation has succeeded with one.
class NameDialogModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(QString title MEMBER title CONSTANT)
  Q_PROPERTY(QString confirmLabel MEMBER confirmLabel CONSTANT)
  Q_PROPERTY(QString text READ text NOTIFY changed)
  Q_PROPERTY(QString message READ message NOTIFY changed)
  Q_PROPERTY(bool canConfirm READ canConfirm NOTIFY changed)
  Q_PROPERTY(bool busy READ busy NOTIFY changed)

 public:
  // Gives its failure. A lapsed sign-in closes the dialog as a success does.
  using Submit = std::function<Task<Thrown>(QString name)>;

  NameDialogModel(AppLocalizations texts, QString initialValue, QSet<QString> existingNames,
                  Submit submit);

  QString text() const { return text_; }
  QString message() const;
  bool canConfirm() const;
  bool busy() const { return busy_; }

  Q_INVOKABLE void edit(const QString& text);
  Q_INVOKABLE void submit();

  QString title, confirmLabel;

 signals:
  void changed();

 private:
  Task<> run();

  const AppLocalizations texts_;
  const QString initial_value_;
  const QSet<QString> existing_names_;
  const Submit submit_;
  QString text_;
  std::exception_ptr failure_;
  bool busy_ = false;
};

struct MoveFolderRow {
  Q_GADGET
 public:
  TS_FIELD(QString, key)  // Its path.
  TS_FIELD(QString, name)
  TS_FIELD(bool, isSource)
  bool operator==(const MoveFolderRow&) const = default;
};

// Walks the drive's folders from its root. Closes with the chosen path.
class MoveDialogModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(int count READ count CONSTANT)
  Q_PROPERTY(QObject* folders READ folders CONSTANT)
  Q_PROPERTY(QStringList segments READ segments NOTIFY moved)
  Q_PROPERTY(QString location READ location NOTIFY moved)
  Q_PROPERTY(bool atSource READ atSource NOTIFY moved)
  Q_PROPERTY(bool loading READ loading NOTIFY changed)
  Q_PROPERTY(QString error READ error NOTIFY changed)
  Q_PROPERTY(bool canConfirm READ canConfirm NOTIFY changed)

 public:
  MoveDialogModel(AppLocalizations texts, ProtocolFileRepository& repository, BrowseBatch batch);

  int count() const { return batch_.entries.size(); }
  QObject* folders() { return &folders_; }
  QStringList segments() const { return browseSegmentsOf(path_); }
  QString location() const;
  bool atSource() const { return path_ == batch_.folder; }
  bool loading() const { return loading_; }
  QString error() const { return error_; }
  bool canConfirm() const { return !atSource() && !loading_ && error_.isEmpty(); }

  Q_INVOKABLE void enter(const QString& path);
  Q_INVOKABLE void jumpTo(int depth) { enter(browsePathAt(path_, depth)); }
  Q_INVOKABLE void retry() { enter(path_); }
  Q_INVOKABLE void confirm();

 signals:
  void moved();
  void changed();

 private:
  Task<> load(int generation);

  const AppLocalizations texts_;
  ProtocolFileRepository& repository_;
  const BrowseBatch batch_;
  QSet<QString> sources_;
  ListModel<MoveFolderRow> folders_;
  QString path_, error_;
  bool loading_ = true;
  int generation_ = 0;
};

// The first few, and how many more there are.
QString browseNamesSample(const AppLocalizations& texts, const QStringList& names);

// One answer for all conflicts of an upload. Closes with the number of a BrowseConflictChoice.
class ConflictDialogModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(int count MEMBER count_ CONSTANT)
  Q_PROPERTY(QString sample MEMBER sample_ CONSTANT)
  Q_PROPERTY(bool canOverwrite READ canOverwrite CONSTANT)
  Q_PROPERTY(QString overwriteHint MEMBER overwrite_hint_ CONSTANT)
  // What stands before the number of the first new name, the number, and the rest.
  Q_PROPERTY(QStringList suggestion MEMBER suggestion_ CONSTANT)
  Q_PROPERTY(int choice MEMBER choice_ NOTIFY changed)

 public:
  ConflictDialogModel(const AppLocalizations& texts, const BrowseUploadPlan& plan,
                      const DriveLockState& locks);

  bool canOverwrite() const { return can_overwrite_; }

  Q_INVOKABLE void select(int choice);
  Q_INVOKABLE void apply() { close(choice_); }

 signals:
  void changed();

 private:
  int count_ = 0;
  QString sample_, overwrite_hint_;
  bool can_overwrite_ = false;
  QStringList suggestion_;
  int choice_ = static_cast<int>(BrowseConflictChoice::skip);
};

class FailuresDialogModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(QVariantList rows MEMBER rows_ CONSTANT)  // Of {path, name, reason}.

 public:
  FailuresDialogModel(const AppLocalizations& texts, const BrowseFailures& failures);

 private:
  QVariantList rows_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::MoveFolderRow)
