#include "ui/wizard/credential_prompt.h"

#include "ui/drives/drives.h"
#include "ui/log/ts_log.h"
#include "ui/shell/shell.h"
#include "ui/wizard/drive_settings_builder.h"

namespace ui {
namespace {

constexpr std::chrono::seconds kReadLimit{3};

FormValues firstValues(const ProtocolForm& form, const std::optional<FormValues>& saved) {
  FormValues values = saved.value_or(FormValues());
  values.merge(initialFormValues(form));
  return values;
}

}  // namespace

DriveCredentialsModel::DriveCredentialsModel(const Drives& drives, QString drive_name,
                                             std::shared_ptr<const ProtocolForm> form,
                                             const std::optional<FormValues>& saved,
                                             bool saved_rejected)
    : drive_name_(std::move(drive_name)),
      saved_rejected_(saved_rejected),
      values_(firstValues(*form, saved)),
      form_({.form = form,
             .onChanged =
                 [this, form](const QString& key, const FormValue& value) {
                   values_[key] = value;
                   values_ = applyRules(form->rules, values_, key);
                   form_.show(values_);
                 },
             .l10n = drives.needs.l10n,
             .desktop = drives.needs.desktop,
             .editableKeys = saved ? std::optional(credentialKeys(*form)) : std::nullopt},
            values_) {}

Task<std::optional<FormValues>> readSavedAuthValues(const Drives& drives, Drive drive,
                                                    const char* logTag) {
  try {
    const JsonObject record =
        co_await withTimeout(drives.needs.clock, kReadLimit, drives.edits.info(drive.id));
    co_return parseDriveInfo(record).auth;
  } catch (const std::exception& error) {
    TsLog::w(logTag, "저장된 인증 값을 읽지 못했다 — 기본값으로 묻는다 type=" + drive.type, error);
  }
  co_return std::nullopt;
}

Task<std::optional<JsonObject>> promptDriveCredentials(const Drives& drives,
                                                       CredentialQuestion question) {
  std::optional<FormValues> saved =
      co_await readSavedAuthValues(drives, question.drive, question.logTag);
  if (!question.asker) co_return std::nullopt;
  if (saved && question.savedRejected) {
    for (const ProtocolField& field : question.form->fields()) {
      if (field.property == "password") saved->erase(field.key);
    }
  }
  const auto model = std::make_shared<DriveCredentialsModel>(
      drives, question.drive.name, question.form, saved, question.savedRejected);
  const QVariant answer =
      co_await drives.needs.shell.dialogs.show("wizard/CredentialsDialog.qml", model);
  if (!answer.toBool()) co_return std::nullopt;
  co_return credentialsFor(*question.form, model->values());
}

}  // namespace ui
