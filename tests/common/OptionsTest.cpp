#include <gmock/gmock.h>

#include "common/Options.h"
#include "host/platform/LogRecords.h"

namespace quiren {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Returns the options of a command line, or std::nullopt if an argument is wrong.
std::optional<ParsedOptions> Parse(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "program");
  return GlobalOptions().Parse(arguments);
}

// OptionTable.h has the default values. A flag is false by default, and an option without a default
// has no value.
TEST(Options, AnOptionThatIsNotGivenHasItsDefaultValue) {
  const auto options = Parse({});
  ASSERT_TRUE(options);
  EXPECT_EQ(options->Get<uint8_t>("opt"), 2);
  EXPECT_EQ(options->Get<uint32_t>("zuna-bw"), 10240);
  EXPECT_EQ(options->Get<int8_t>("cltuning-mode"), -1);
  EXPECT_EQ(options->Get<float>("intval-coloring-coverage"), 1.0f);
  EXPECT_EQ(options->Get<std::string>("cltuner-file"), "/vendor/etc/armnn_app.config");
  EXPECT_EQ(options->Get<bool>("relax-fp32"), false);
  EXPECT_EQ(options->Get<uint32_t>("cascaded-pooling"), std::nullopt);
  EXPECT_EQ(options->Get<std::string>("platform"), std::nullopt);
  EXPECT_FALSE(options->Given("opt"));
}

TEST(Options, GivenOptionsHaveTheirValues) {
  const auto options = Parse({"-O", "3", "--relax-fp32", "--arch=zuna3.0,edma3.0",
                              "--cltuning-mode=-2", "--cascaded-pooling", "--gno", "SMP", "--gno",
                              "NDF", "--parallel", "--no-parallel", "--platform", "-x"});
  ASSERT_TRUE(options);
  EXPECT_TRUE(options->Given("opt"));
  EXPECT_EQ(options->Get<uint8_t>("opt"), 3);
  EXPECT_EQ(options->Get<bool>("relax-fp32"), true);
  EXPECT_THAT(*options->Get<std::vector<std::string>>("arch"), ElementsAre("zuna3.0", "edma3.0"));
  EXPECT_THAT(*options->Get<std::vector<std::string>>("gno"), ElementsAre("SMP", "NDF"));
  EXPECT_EQ(options->Get<int8_t>("cltuning-mode"), -2);
  // OptionTable.h has this number for the case that the option is given without one.
  EXPECT_EQ(options->Get<uint32_t>("cascaded-pooling"), 128);
  EXPECT_TRUE(options->Given("parallel") && options->Given("no-parallel"));
  // A value that looks like an option is still a value.
  EXPECT_EQ(options->Get<std::string>("platform"), "-x");
}

TEST(Options, AFlagThatIsGivenAsFalseIsNotGiven) {
  EXPECT_FALSE(Parse({"--relax-fp32=false"})->Given("relax-fp32"));
  EXPECT_FALSE(Parse({"--relax-fp32", "--relax-fp32=false"})->Given("relax-fp32"));
  EXPECT_TRUE(Parse({"--relax-fp32=true"})->Given("relax-fp32"));
}

// Parsing with std::regex would overflow the stack here, since it recurses for every character.
TEST(Options, AnArgumentMayHaveAMillionCharacters) {
  const std::string text(1 << 20, 'x');
  EXPECT_EQ(Parse({"--platform=" + text})->Get<std::string>("platform"), text);
}

// Only the last of these arguments, "--opt=1", is a known option.
TEST(Options, UnknownOptionsAreSkipped) {
  const auto options =
      Parse({"--time-report", "--h2o-data", "text", "--output-dir=x", "-z", "---", "-", "--opt=1"});
  ASSERT_TRUE(options);
  EXPECT_EQ(options->Get<uint8_t>("opt"), 1);
}

// These resemble the known options "-O 3" and "--opt=3".
TEST(Options, AMisspeltOptionIsSkippedWithAWarning) {
  host::TakeLogTexts();
  for (const char* argument : {"-O=3", "---opt=3", "-opt=3"}) {
    EXPECT_EQ(Parse({argument})->Get<uint8_t>("opt"), 2);  // the default value
    EXPECT_THAT(host::TakeLogTexts(),
                ElementsAre(AllOf(HasSubstr("WARNING"), HasSubstr(argument))));
  }
  Parse({"-x=3", "---", "---hex", "opt=3"});  // resemble no known option
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());
}

TEST(Options, AWrongArgumentIsLoggedAndGivesNoOptions) {
  const char* const cases[] = {
      "--opt=256",        // doesn't fit into the option's 8 bits
      "--opt=300",        // nor does this
      "--opt=x",          // no number
      "--opt=",           // no number
      "--l1-size-kb=-1",  // a size can't be negative
      "--opt",            // lacks its value
      "-O",               // lacks its value
      "--relax-fp32=no",  // neither "true" nor "false"
      "--",               // options behind it would be ignored
  };
  for (const char* argument : cases) {
    host::TakeLogTexts();
    EXPECT_FALSE(Parse({argument})) << argument;
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(HasSubstr("ERROR: "))) << argument;
  }
}

TEST(Options, TheHelpTextTellsWhatAnOptionWithoutAValueStandsFor) {
  EXPECT_THAT(GlobalOptions().Help(), HasSubstr("--cascaded-pooling [=<shrink size>(=128)]"));
}

}  // namespace
}  // namespace quiren
