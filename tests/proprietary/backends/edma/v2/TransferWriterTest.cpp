#include "proprietary/backends/edma/v2/TransferWriter.h"
#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using edma2::Field;
using edma2::Format;
using qir::DataType;
using testing::ElementsAre;
using testing::Pair;

class Edma2TransferTest : public GraphTest {
 protected:
  // Writes the descriptors that copy a tensor and change the number of channels that a pixel takes
  // in memory from `read` to `written`.
  bool Write(DataType from, DataType to, const qir::Dimensions& dims, uint32_t read,
             uint32_t written) {
    const auto pitch = [&](uint32_t channels) { return qir::Pitch{dims[2], dims[1], channels}; };
    return Write(from, to, dims, pitch(read), pitch(written));
  }
  bool Write(DataType from, DataType to, const qir::Dimensions& dims, qir::Pitch read,
             qir::Pitch written) {
    writer.emplace(context);
    const qir::Tensor* result =
        Add<qir::RelayoutLayer>({to, dims}, {AddInput({from, dims})}, read, written);
    return writer->Write(*result->GetProducer()->As<qir::RelayoutLayer>());
  }

  // Returns for each descriptor at which byte of its objects it begins to read and to write.
  std::vector<std::pair<int32_t, int32_t>> GetOffsets() const {
    std::vector<std::pair<int32_t, int32_t>> offsets(writer->descriptors.size());
    for (const dla::Binding& binding : writer->bindings.mBindings) {
      auto& [read, written] = offsets[binding.mOffset / sizeof(edma2::Descriptor)];
      const uint32_t field = binding.mOffset % sizeof(edma2::Descriptor);
      if (field == ByteOffset(Field::DespSrcAddr0)) read = binding.mOffsetInObject;
      if (field == ByteOffset(Field::DespDstAddr0)) written = binding.mOffsetInObject;
    }
    return offsets;
  }

  std::optional<edma::V2_0::TransferWriter> writer;
};

TEST_F(Edma2TransferTest, WritesAllWordsOfADescriptor) {
  ASSERT_TRUE(Write(DataType::Float32, DataType::Float16, {1, 4, 5, 3}, 3, 4));
  ASSERT_EQ(writer->descriptors.size(), 1u);
  EXPECT_THAT(writer->descriptors[0].words,
              ElementsAre(0x0004000B, 3, 12, 60, 0, 0, 0x00040005, 8, 40, 0, 0, 0, 0, 0, 0, 0,
                          0x10000042, 0x01020001, 0, 0, 0, 0, 0, 0));
  ASSERT_TRUE(Write(DataType::UInt8, DataType::UInt8, {1, 4, 16, 1}, 1, 4));
  EXPECT_THAT(writer->descriptors[0].words,
              ElementsAre(0x0003000F, 0, 16, 64, 16, 32, 0x0003003F, 64, 256, 0, 0, 0, 0, 0, 0, 0,
                          0x10000042, 0x01090004, 0, 0, 0, 0, 0, 0));
}

TEST_F(Edma2TransferTest, ChoosesTheFormatsThatSuitTheCopy) {
  using enum Format;
  constexpr uint32_t kOpen = qir::kDynamic;
  constexpr auto kHalf = DataType::Float16, kFloat = DataType::Float32, kByte = DataType::UInt8;
  const struct {
    DataType from, to;
    qir::Dimensions dims;
    uint32_t read, written;
    Format in, out;
    size_t objects;
  } cases[] = {
      {kHalf, kFloat, {1, 4, 5, 3}, 4, 3, kFloat16, kFloat32, 2},
      {kHalf, kHalf, {1, 4, 5, 3}, 4, 3, kBytes, kBytes, 2},
      {kByte, kByte, {2, 5, 7, 3}, 3, 4, kThreeBytes, kFourBytes, 2},
      {kByte, kByte, {kOpen, 5, 7, 3}, 3, 4, kBytes, kBytes, 2},
      {kByte, kByte, {1, 1, 16384, 3}, 3, 4, kBytes, kBytes, 2},
      {kByte, kByte, {1, 4, 16, 1}, 1, 4, kPlanes, kFourBytes, 3},
      {kByte, kByte, {1, 3, 16, 1}, 1, 4, kBytes, kBytes, 2},
      {kByte, kByte, {1, 4, 1040, 1}, 1, 4, kBytes, kBytes, 2},
      {kByte, kByte, {1, 4, 1040, 1}, 4, 1, kFourBytes, kPlanes, 3},
  };
  for (const auto& [from, to, dims, read, written, in, out, objects] : cases) {
    ASSERT_TRUE(Write(from, to, dims, read, written));
    ASSERT_EQ(writer->descriptors.size(), 1u);
    EXPECT_EQ(writer->descriptors[0].Get(Field::DespInFormat), uint32_t(in)) << dims;
    EXPECT_EQ(writer->descriptors[0].Get(Field::DespOutFormat), uint32_t(out)) << dims;
    EXPECT_EQ(writer->objects.size(), objects) << dims;
    EXPECT_EQ(writer->inputs.size() + writer->outputs.size(), objects) << dims;
  }
}

TEST_F(Edma2TransferTest, CutsACopyThatIsTooLargeForADescriptor) {
  ASSERT_TRUE(Write(DataType::Float32, DataType::Float16, {1, 1, 1, 20000}, 20000, 20000));
  EXPECT_THAT(GetOffsets(), ElementsAre(Pair(0, 0), Pair(4 * 16383, 2 * 16383)));
  EXPECT_EQ(writer->descriptors[1].Get(Field::DespSrcXSizeM1), 4u * (20000 - 16383) - 1);

  ASSERT_TRUE(Write(DataType::Float32, DataType::Float16, {1, 1, 76725, 90}, 90, 96));
  EXPECT_THAT(GetOffsets(), ElementsAre(Pair(0, 0), Pair(4 * 90 * 65535, 2 * 96 * 65535)));

  // Pictures with padding below them.
  ASSERT_TRUE(Write(DataType::UInt8, DataType::UInt8, {3, 5, 7, 3}, {7, 5, 3}, {8, 6, 4}));
  EXPECT_THAT(GetOffsets(), ElementsAre(Pair(0, 0), Pair(105, 192), Pair(210, 384)));

  ASSERT_TRUE(Write(DataType::UInt8, DataType::UInt8, {1, 0, 16, 3}, 3, 4));
  EXPECT_THAT(GetOffsets(), ElementsAre());
}

TEST_F(Edma2TransferTest, RefusesCopiesThatTheEngineCantDo) {
  EXPECT_FALSE(Write(DataType::UInt8, DataType::Float16, {1, 4, 5, 3}, 3, 4));
  EXPECT_FALSE(Write(DataType::UInt8, DataType::UInt8, {qir::kDynamic, 65536, 1, 1}, 1, 4));
  EXPECT_FALSE(
      Write(DataType::UInt8, DataType::UInt8, {qir::kDynamic, 4, 5, 3}, {5, 4, 3}, {5, 5, 4}));
  EXPECT_FALSE(Write(DataType::UInt8, DataType::UInt8, {65536, 65536, 1, 1}, 1, 4));
}

}  // namespace
}  // namespace quiren::test
