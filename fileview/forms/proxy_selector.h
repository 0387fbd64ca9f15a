#pragma once

#include <memory>

#include "fileview/forms/proxy_setting.h"
#include "widgets/pages/flat_base_content.h"

// The page on which a proxy is chosen. It starts with what `setting` holds, and emits accepted() or
// rejected(); the choice is read from the page. `other_kind` names a proxy of a kind that it can't
// offer: then nothing is chosen at first.
class ProxySelectorContent : public FlatBaseContent {
  Q_OBJECT

 public:
  ProxySelectorContent(std::shared_ptr<IProxySetting> setting, const QString& other_kind,
                       QWidget* parent);

  const QNetworkProxy* GetSelectedProxy() const;

 private:
  OVUIData* const data_;
};
