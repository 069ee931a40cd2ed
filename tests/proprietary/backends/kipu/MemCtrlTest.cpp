#include <gmock/gmock.h>

#include <cstring>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/kipu/MemCtrl.h"
#include "proprietary/backends/kipu/platform/Buffers.h"
#include "tests/support/KipuRuntime.h"

namespace quiren::kipu {
namespace {

TEST(MemCtrl, OperationsWriteConstantsOfTheirOwn) {
  const NetworkInfo network;
  const auto config = KIPURuntimeConfig::Create(test::OpenKipu(), 0);
  ASSERT_TRUE(config);
  MemCtrl memory(network, *config);
  void* table = memory.AddProprietaryConstTensor(3, 4096, "table");
  ASSERT_TRUE(table && memory.AddProprietaryConstTensor(3, 64, ""));
  std::memset(table, 5, 4096);
  EXPECT_TRUE(memory.FinishProprietaryConsts());

  const std::vector<MemCtrl::ProprietaryConst>& constants = memory.GetProprietaryConsts().at(3);
  const MemoryObject first = memory.GetMemoryObject(constants[0].id, 0);
  EXPECT_EQ(GetBufferName(first), "ST_4096_pro_3_0_table");
  EXPECT_EQ(GetBufferName(memory.GetMemoryObject(constants[1].id, 0)), "ST_64_pro_3_1");
  auto* mapped = static_cast<uint8_t*>(MapCLBuffer(*config, first.buffer, 4096));
  ASSERT_TRUE(mapped);
  EXPECT_EQ(std::count(mapped, mapped + 4096, 5), 4096);
  EXPECT_TRUE(UnMapCLBuffer(*config, first.buffer, mapped));
}

TEST(MemCtrl, AConstantThatCantBeMadeIsRemembered) {
  const NetworkInfo network;
  const KIPURuntimeConfig none;
  MemCtrl memory(network, none);
  host::TakeLogRecords();
  EXPECT_EQ(memory.AddProprietaryConstTensor(3, 64, ""), nullptr);
  EXPECT_THAT(
      host::TakeLogTexts(),
      testing::Contains("ERROR: [KIPU MemCtrl] AddProprietaryConstTensor() fail to allocate. "
                        "layer=3, index=0"));
  EXPECT_FALSE(memory.FinishProprietaryConsts());
}

}  // namespace
}  // namespace quiren::kipu
