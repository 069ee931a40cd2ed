#include <gmock/gmock.h>

#include <cstring>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/kipu/MemCtrl.h"
#include "proprietary/backends/kipu/platform/Buffers.h"
#include "tests/support/KipuRuntime.h"

namespace quiren::kipu {
namespace {

// The operation that computes a layer can make constants for itself, such as a table. It gets
// memory from MemCtrl and writes the data there.
TEST(MemCtrl, OperationsWriteConstantsOfTheirOwn) {
  const NetworkInfo network;
  const auto config = KIPURuntimeConfig::Create(test::OpenKipu(), /*reservedL1=*/0);
  ASSERT_TRUE(config);
  MemCtrl memory(network, *config);

  constexpr int32_t kLayer = 3;
  constexpr uint32_t kTableSize = 4096;
  void* table = memory.AddProprietaryConstTensor(kLayer, kTableSize, "table");
  ASSERT_TRUE(table && memory.AddProprietaryConstTensor(kLayer, /*size=*/64, /*name=*/""));
  std::memset(table, 5, kTableSize);
  EXPECT_TRUE(memory.FinishProprietaryConsts());

  // The name of a buffer consists of the constant's size, its layer, its index there and its name.
  const std::vector<MemCtrl::ProprietaryConst>& constants =
      memory.GetProprietaryConsts().at(kLayer);
  const MemoryObject first = memory.GetMemoryObject(constants[0].id, /*offset=*/0);
  EXPECT_EQ(GetBufferName(first), "ST_4096_pro_3_0_table");
  EXPECT_EQ(GetBufferName(memory.GetMemoryObject(constants[1].id, /*offset=*/0)), "ST_64_pro_3_1");

  // The buffer of the first constant has the data that was written.
  auto* mapped = static_cast<uint8_t*>(MapCLBuffer(*config, first.buffer, kTableSize));
  ASSERT_TRUE(mapped);
  EXPECT_EQ(std::count(mapped, mapped + kTableSize, 5), kTableSize);
  EXPECT_TRUE(UnMapCLBuffer(*config, first.buffer, mapped));
}

// If an operation gets no memory for a constant, FinishProprietaryConsts() returns false later.
TEST(MemCtrl, AConstantThatCantBeMadeIsRemembered) {
  const NetworkInfo network;
  const KIPURuntimeConfig withoutDevice;  // so no buffer can be created
  MemCtrl memory(network, withoutDevice);
  host::TakeLogRecords();
  EXPECT_EQ(memory.AddProprietaryConstTensor(/*layer=*/3, /*size=*/64, /*name=*/""), nullptr);
  EXPECT_THAT(
      host::TakeLogTexts(),
      testing::Contains("ERROR: [KIPU MemCtrl] AddProprietaryConstTensor() fail to allocate. "
                        "layer=3, index=0"));
  EXPECT_FALSE(memory.FinishProprietaryConsts());
}

}  // namespace
}  // namespace quiren::kipu
