#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v1/Generations.h"
#include "tests/api/Surroundings.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;

TEST(Generations, TheDeviceDecidesThenTheTarget) {
  const struct {
    const char* version;
    TargetId::Kind target;
    bool isNewer, is15Or17;
  } cases[] = {
      {"1005000", TargetId::ZUNA_1_5, false, true},
      {"1005000", TargetId::ZUNA_2_0, false, false},
      {"2000000", TargetId::ZUNA_2_0, true, false},
      {"2000000", TargetId::ZUNA_1_5, true, false},
  };
  for (const auto& c : cases) {
    const test::Machine machine(std::string(R"({"devices": {"ZUNA": {"version": )") + c.version +
                                "}}}");
    EXPECT_EQ(IsNewerThanZuna15(c.target), c.isNewer) << c.version << " " << c.target;
    EXPECT_EQ(V1_X::GetGeneration(c.target).isZuna15Or17, c.is15Or17)
        << c.version << " " << c.target;
  }
}

}  // namespace
}  // namespace quiren::zuna
