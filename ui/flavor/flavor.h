// The product record: names, server addresses and brand colours.
#pragma once

#include <QString>
#include <cstdint>
#include <optional>

namespace ui {

// Each as ARGB, for QColor::fromRgba.
struct BrandColors {
  uint32_t primary, secondary, onPrimary, primarySoft, focusRing;
};

struct BrandPalette {
  BrandColors light, dark;
};

struct Flavor {
  // With the addresses of common/servers.h.
  static Flavor builtIn();

  // An absent address stays. The push server follows the account API's.
  Flavor copyWithServers(const std::optional<QString>& api,
                         const std::optional<QString>& sso) const;

  QString id = "tessara";
  QString displayName = "Tessara";
  QString appName = "Tessara3";
  QString bundleId = "com.orvel.Tessara.dev";
  // Base addresses; only the push server's ends in "/".
  QString apiServer;
  QString ssoServer;
  QString pushServer;
  QString webSite;
  BrandPalette brand = {
      .light = {0xFF2E86C0, 0xFF4FAE33, 0xFFFFFFFF, 0x1A2E86C0, 0x472E86C0},
      .dark = {0xFF4FA8E0, 0xFF68C848, 0xFF06131C, 0x214FA8E0, 0x524FA8E0},
  };
  QString logoAsset = "assets/logo_tessara.png";
  QString productName = "Tessara";
  QString companyName = "Orvel Inc.";
};

// The built-in record with those of the two addresses that are http or https addresses.
Flavor applyServerOverride(const std::optional<QString>& api, const std::optional<QString>& sso);

// The same with the addresses in the user's defaults.
Flavor loadFlavorWithServerOverride();

}  // namespace ui
