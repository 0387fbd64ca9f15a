// The page on which a drive is added or edited: its header, its footer, and the sub-view between.
#pragma once

#include "ui/screens/wizard/folder_picker_model.h"
#include "ui/screens/wizard/main_form_model.h"
#include "ui/screens/wizard/proxy_form_model.h"
#include "ui/wizard/dynamic_form.h"

namespace ui {

class Wizard;

struct DriveAddFrame {
  Q_GADGET
 public:
  TS_FIELD(QString, view)  // The name of a DriveAddView, or "wait".
  TS_FIELD(QString, title)
  TS_FIELD(QString, badge)
  TS_FIELD(QString, notice)       // Above the sign-in form.
  TS_FIELD(QString, submitLabel)  // Empty when there is no such button.
  TS_FIELD(bool, canSubmit)
  TS_FIELD(bool, saving)
  bool operator==(const DriveAddFrame&) const = default;
};

class DriveAddPageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::DriveAddFrame frame MEMBER frame_ NOTIFY frameChanged)
  Q_PROPERTY(QObject* main READ main CONSTANT)
  Q_PROPERTY(QObject* proxy READ proxy CONSTANT)
  // Made anew each time that their view is entered, and kept while it fades. Null before that, and
  // for a form that the connector doesn't have.
  Q_PROPERTY(QObject* authForm READ authForm NOTIFY subViewsChanged)
  Q_PROPERTY(QObject* optionsForm READ optionsForm NOTIFY subViewsChanged)
  Q_PROPERTY(QObject* folders READ folders NOTIFY subViewsChanged)

 public:
  explicit DriveAddPageModel(Wizard& wizard);  // Of its present run.

  QObject* main() { return &main_; }
  QObject* proxy() { return &proxy_; }
  QObject* authForm() const { return auth_form_.get(); }
  QObject* optionsForm() const { return options_form_.get(); }
  QObject* folders() const { return folders_.get(); }

  Q_INVOKABLE void back();
  Q_INVOKABLE void cancel();
  Q_INVOKABLE void submit();
  Q_INVOKABLE void openProxy();

 signals:
  void frameChanged();
  void subViewsChanged();

 private:
  void refresh();
  void enter(DriveAddView view);
  std::unique_ptr<DynamicForm> makeForm(DriveAddView view);
  void completeForm();
  void updateFrame();
  void tellRefusals(const DriveAddState& before);

  Wizard& wizard_;
  const std::shared_ptr<DriveAddController> run_;
  std::shared_ptr<const DriveAddState> shown_;
  DriveAddFrame frame_;
  MainFormModel main_;
  ProxyFormModel proxy_;
  std::unique_ptr<DynamicForm> auth_form_, options_form_;
  std::unique_ptr<FolderPickerModel> folders_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::DriveAddFrame)
