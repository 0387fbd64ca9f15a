#include "uninstall/command_line.h"

#include <gmock/gmock.h>

#include <sstream>

#include "uninstall/stop.h"

namespace uninstall {
namespace {

struct Case {
  std::vector<std::string> arguments;
  std::string folder;
  std::string installed;
  std::string typed;
  std::string result;  // The product, with "?" when the user was asked; or the error.
};

std::string Choose(const Case& given) try {
  const auto exists = [&](const std::string& path) {
    return given.installed.find(path) != std::string::npos;
  };
  const Choice choice = resolveProduct(given.folder, parseArgs(given.arguments), exists);
  if (!choice.needs_confirmation) return choice.product.App;
  std::istringstream in(given.typed);
  std::ostringstream out;
  confirmProduct(in, out, choice.product);
  EXPECT_EQ(out.str(),
            "Cannot tell which product this uninstaller belongs to -- it is not inside its disk "
            "image.\nPavonix is the only one installed. Type Pavonix to remove it, or anything "
            "else to stop: ");
  return choice.product.App + "?";
} catch (const Stop& stop) {
  return stop.what();
}

TEST(CommandLine, TheOptionTheFolderOrTheUserChoosesTheProduct) {
  const std::string one = "/Applications/Pavonix.app", both = one + "/Applications/Tessara.app";
  const std::string no_value = "--product needs a value: --product Tessara or --product Pavonix.";
  const Case cases[] = {
      {{"--product", "TESSARA"}, "/Volumes/Pavonix", one, "", "Tessara"},
      {{"--product=x", "--product=pavonix"}, "/tmp", "", "", "Pavonix"},
      {{"--product=Pavonix", "--product", "x\"\x1b"},
       "/tmp",
       both,
       "",
       R"(Unknown product "x\"\x1b". Use --product Tessara or --product Pavonix.)"},
      {{"--product"}, "/tmp", both, "", no_value},
      {{"--product="}, "/tmp", both, "", no_value},
      {{"--product", "", "--product=Tessara"}, "/tmp", both, "", no_value},
      {{"-h"},
       "/Volumes/Tessara",
       both,
       "",
       R"(Unknown option "-h". The only option is --product Tessara|Pavonix.)"},
      {{}, "/Volumes/Tessara 4.0.95", one, "", "Tessara"},
      {{}, "/tmp/pavonix/", "", "", "Pavonix"},
      {{},
       "/Volumes/Tessara3",
       "",
       "",
       "Nothing to remove: neither Tessara nor Pavonix is installed."},
      {{},
       "/Tessara/ ",
       both,
       "Tessara\n",
       "Cannot tell which product to remove -- Tessara and Pavonix are installed. Run the "
       "uninstaller from inside its disk image, or pass --product Tessara or --product Pavonix."},
      {{}, "/tmp", one, "  pavoNIX \nmore", "Pavonix?"},
      {{}, "/tmp", one, "Pavonix", "Pavonix?"},
      {{}, "/tmp", one, "\n", "Stopped: that is not the product name."},
      {{}, "/tmp", one, "Tessara", "Stopped: that is not the product name."},
      {{}, "/tmp", one, " ", "Stopped: nothing was typed."},
      {{}, "/tmp", one, "", "Stopped: nothing was typed."}};
  for (const Case& given : cases) EXPECT_EQ(Choose(given), given.result);
}

}  // namespace
}  // namespace uninstall
