#include "ui/flavor/flavor.h"

#include <gtest/gtest.h>

#include "platform/user_defaults.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

TEST(Flavor, TheOverrideInTheDefaultsMovesThePushServerToo) {
  platform::WriteUserDefault("com.orvel.Tessara3", "Tessara3Access.APIServer",
                             "https://a.test:8//");
  const LogCapture log;
  const Flavor flavor = loadFlavorWithServerOverride();
  EXPECT_EQ(flavor.apiServer, "https://a.test:8");
  EXPECT_EQ(flavor.pushServer, "wss://a.test:8/");
  EXPECT_EQ(flavor.ssoServer, Flavor::builtIn().ssoServer);
  EXPECT_TRUE(log.has("API=https://a.test:8 SSO="));
}

TEST(Flavor, AnOverrideThatIsNoWebAddressIsIgnored) {
  for (const char* address : {"", " ", "ftp://a.test", "a.test", "https://", "file:///etc"}) {
    const LogCapture log;
    EXPECT_EQ(applyServerOverride(std::nullopt, address).ssoServer, Flavor::builtIn().ssoServer);
    EXPECT_TRUE(log.has(QString("SSOServer=\"%1\" 은(는)").arg(address))) << log.text();
    EXPECT_FALSE(log.has("QSettings"));
  }
}

}  // namespace
}  // namespace ui
