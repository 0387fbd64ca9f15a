#pragma once

#include <deque>
#include <memory>
#include <string>
#include <unordered_map>

#include "common/json_object.h"
#include "common/protocol.h"
#include "signin/signin.h"
#include "widgets/pages/flat_base_content.h"

class FlatUI;
class FormScripts;
class QButtonGroup;
class QVBoxLayout;

// The page on which a connector's sign-in and options are entered, built from its template. To its
// host it is a sign-in object: FromJson once, DoAuth, and ToJson after accepted(). OK signs the
// connector in on the global thread pool; a failure shows a box and gives the form back.
//
// Each widget bears its control's name. GUI thread only, and all signals come on it. The page may
// be deleted at any time; an attempt that still runs keeps the connector until it ends.
//
// auth_template.cpp has the page, form_controls.cpp builds the widgets, form_values.cpp fills and
// reads them, form_connect.cpp follows OK.
class TS_VISIBLE AuthTemplate : public FlatBaseContent, public IAuth, public IProtocolAuth {
  Q_OBJECT

 public:
  using Values = std::unordered_map<std::string, JsonObject>;

  // `frame`, whose spinner turns during an attempt, may be null. A team's member can change only
  // the groups "account" and "keyfile". `text` and `flags` play no part.
  AuthTemplate(std::shared_ptr<IProtocol_V2> connector, const char* text, const char* title,
               FlatUI* frame, QWidget* parent, bool team_member = false,
               Qt::WindowFlags flags = {});
  ~AuthTemplate() override;

  bool RefreshAuth() override { return true; }
  // {"auths": {"values"}, "opts": {"values"}}, the latter with the form's proxy.
  std::string ToJson() override { return result_.ToText(); }
  // {"auths", "opts"}: the connector's two forms, each with its stored "values" if there are any.
  // After a failure the form stays as far as it got.
  bool FromJson(const char* json) override;
  // The callback gets SUCCESS, or AUTH_CANCEL. With `show` the form slides in over its parent page.
  bool DoAuth(IAuthCallback_V2* callback, bool show) override;
  void Release() override {}  // It is a widget, and has a widget's owner.

  // The form has no fresher credentials to offer.
  char* ValidateCredential(IProtocol_V2*, const char*) override { return nullptr; }
  void FreeBuffer(char* text) override;

  bool IsTeamMember() const { return team_member_; }
  bool IsEnable(std::string group_name) const;

  // The steps of FromJson; they throw an AERROR for a malformed template.
  // Inserts the section's groups into the parent's layout at `index`, and returns the next one.
  int BuildControls(QWidget* parent, JsonObject section, int index);
  QWidget* BuildGroup(QWidget* parent, JsonObject group, std::string name);
  void BuildTabStops(JsonObject section, QWidget*& previous);
  std::deque<QWidget*> CollectOrderWidget(JsonObject group);
  void FillValues(JsonObject section, JsonObject values);
  void FillValuesOnGroup(JsonObject group, JsonObject values);
  Values CollectValues(JsonObject section);
  Values CollectValuesOnGroup(JsonObject group);

 signals:
  void multi_factor_required();

 private slots:
  virtual void OnOK();
  virtual void ShowError(QString title, QString message);
  virtual void OnMultiFactorRequired();

 private:
  template <class Widget>
  Widget* Named(const std::string& name) const {
    return findChild<Widget*>(QString::fromStdString(name));
  }

  QWidget* BuildControl(QWidget* box, const JsonObject& control, const std::string& name);
  QWidget* BuildRadio(QWidget* box, const JsonObject& control, const QString& name);
  void TakeStoredProxy();
  QWidget* BuildNetworkGroup();
  void OpenProxyPage();

  JsonObject CollectSection(const char* name);
  void SetSignInValue(const std::string& name, const std::string& value, const char* property = "");
  bool AskForUnsavedSecrets();
  void ConnectThread();
  void OnAttemptEnded(AERROR result);

  QWidget* first_tab_stop_ = nullptr;
  const std::shared_ptr<IProtocol_V2> connector_;
  JsonObject template_, result_;
  JsonObject proxy_;  // The option's value. What was stored stays until another is chosen.
  const std::unique_ptr<FormScripts> scripts_;
  std::unordered_map<std::string, QButtonGroup*> radio_groups_;  // By "value_id".
  FlatUI* const frame_;
  const bool team_member_;
  bool code_given_ = false;
  QVBoxLayout* outer_layout_;
};
