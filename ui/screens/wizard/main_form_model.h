// The wizard's main view: all about a drive but the connector's own forms, its folder and its
// proxy.
#pragma once

#include "ui/state/view.h"
#include "ui/wizard/drive_add_controller.h"
#include "ui/wizard/protocol_choices.h"

namespace ui {

// A line of the storage picker: a type, or without one a group's header.
struct ProtocolChoice {
  Q_GADGET
 public:
  TS_FIELD(QString, type)
  TS_FIELD(QString, label)
  TS_FIELD(QString, icon)
  TS_FIELD(QString, initials)
  bool operator==(const ProtocolChoice&) const = default;
};

// A text that is empty is not shown.
struct StorageView {
  Q_GADGET
 public:
  TS_FIELD(ui::ProtocolChoice, chosen)
  TS_FIELD(bool, canChoose)
  TS_FIELD(bool, mounted)
  TS_FIELD(bool, connecting)
  TS_FIELD(bool, connected)
  TS_FIELD(QString, account)
  TS_FIELD(bool, canConnect)
  TS_FIELD(bool, hasOptions)
  TS_FIELD(bool, showsSaveAuth)
  TS_FIELD(bool, saveAuth)
  TS_FIELD(QString, failure)
  TS_FIELD(bool, offersRestart)
  TS_FIELD(bool, connectRequired)
  TS_FIELD(QString, remotePath)
  TS_FIELD(bool, canBrowse)
  TS_FIELD(bool, remotePathRequired)
  bool operator==(const StorageView&) const = default;
};

struct MainFormView {
  Q_GADGET
 public:
  TS_FIELD(QString, namePrefix)
  TS_FIELD(QString, name)
  TS_FIELD(bool, nameLocked)
  TS_FIELD(QString, nameError)
  TS_FIELD(QString, color)
  TS_FIELD(bool, colorLocked)
  TS_FIELD(ui::StorageView, storage)
  TS_FIELD(bool, showsLocation)
  TS_FIELD(bool, localItem)
  TS_FIELD(QString, mountType)
  TS_FIELD(bool, showsTeamLogin)
  TS_FIELD(bool, useTeamAdminCredentials)
  TS_FIELD(int, autoConnect)
  TS_FIELD(bool, writable)
  TS_FIELD(bool, backgroundUpload)
  TS_FIELD(QVariantMap, flags)  // By the keys of kMountSwitches.
  TS_FIELD(bool, showsGlobal)
  TS_FIELD(QString, saveError)
  bool operator==(const MainFormView&) const = default;
};

class MainFormModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::MainFormView view MEMBER view_ NOTIFY changed)
  Q_PROPERTY(QVariantList choices READ choices NOTIFY choicesChanged)

 public:
  MainFormModel(DriveAddController& run, Drives& drives);

  QVariantList choices() const { return toVariantList(choices_); }
  bool isMounted() const;  // The edited drive.

  Q_INVOKABLE void setName(const QString& name) { set(&DriveFormValues::name, name); }
  Q_INVOKABLE void setColor(const QString& color) { set(&DriveFormValues::colorName, color); }
  Q_INVOKABLE void setSaveAuth(bool on) { set(&DriveFormValues::saveAuth, on); }
  Q_INVOKABLE void setLocalItem(bool on) { set(&DriveFormValues::localItem, on); }
  Q_INVOKABLE void setUseTeamAdminCredentials(bool on) {
    set(&DriveFormValues::useTeamAdminCredentials, on);
  }
  Q_INVOKABLE void setMountType(const QString& type) { set(&MountOptions::mountType, type); }
  Q_INVOKABLE void setAutoConnect(int when) { set<qint64>(&MountOptions::autoConnect, when); }
  Q_INVOKABLE void setWritable(bool on) { set(&MountOptions::writable, on); }
  Q_INVOKABLE void setBackgroundUpload(bool on) { set(&MountOptions::backgroundUpload, on); }
  Q_INVOKABLE void setFlag(const QString& key, bool on);

  Q_INVOKABLE void selectProtocol(const QString& type) { spawn(run_.selectProtocol(type)); }
  Q_INVOKABLE void connectStorage() { spawn(run_.connect()); }
  Q_INVOKABLE void disconnectStorage() { run_.disconnect(); }
  Q_INVOKABLE void openOptions() { run_.setView(DriveAddView::options); }
  Q_INVOKABLE void openFolders() { run_.setView(DriveAddView::folder); }
  Q_INVOKABLE void openProxy() { run_.setView(DriveAddView::proxy); }
  Q_INVOKABLE void unmount();
  Q_INVOKABLE void restartServices();

 signals:
  void changed();
  void choicesChanged();

 private:
  template <class T>
  void set(T DriveFormValues::*field, T value) {
    DriveFormValues values = run_.state().values;
    values.*field = value;
    run_.setValues(values);
  }
  template <class T>
  void set(T MountOptions::*field, T value) {
    MountOptions mount = run_.state().values.mount;
    mount.*field = value;
    set(&DriveFormValues::mount, mount);
  }

  Task<> findOffers();
  void refresh();
  std::vector<ProtocolChoice> offeredChoices() const;
  StorageView storage() const;
  std::optional<Drive> editedDrive() const;  // As it is listed now.

  DriveAddController& run_;
  Drives& drives_;
  std::vector<ProtocolEntry> offered_;
  std::vector<ProtocolChoice> choices_;
  MainFormView view_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::ProtocolChoice)
Q_DECLARE_METATYPE(ui::StorageView)
Q_DECLARE_METATYPE(ui::MainFormView)
