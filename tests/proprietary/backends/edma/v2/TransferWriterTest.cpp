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
  // Writes the descriptors, which are commands of the copy engine, for the copy of a tensor with
  // the extents `dims`. Returns false if the engine can't do it. A pitch is the number of channels
  // that a pixel takes in memory, unused ones included. So the copy can add or remove channels.
  bool WriteCopy(DataType from, DataType to, const qir::Dimensions& dims, uint32_t sourcePitch,
                 uint32_t destinationPitch) {
    const auto makePitch = [&](uint32_t channels) {
      return qir::Pitch{dims[qir::Dimensions::W], dims[qir::Dimensions::H], channels};
    };
    return WriteCopy(from, to, dims, makePitch(sourcePitch), makePitch(destinationPitch));
  }
  // Does the same for images with any padding. A pitch is {columns, rows, channels} with padding.
  bool WriteCopy(DataType from, DataType to, const qir::Dimensions& dims, qir::Pitch sourcePitch,
                 qir::Pitch destinationPitch) {
    writer.emplace(context);
    const qir::Tensor* result = Add<qir::RelayoutLayer>({to, dims}, {AddInput({from, dims})},
                                                        sourcePitch, destinationPitch);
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
  // Convert 4 rows of 5 pixels with 3 floats to half precision, and add an unused channel. The
  // descriptor has extents minus 1, and strides in bytes.
  ASSERT_TRUE(WriteCopy(DataType::Float32, DataType::Float16, {1, 4, 5, 3}, /*sourcePitch=*/3,
                        /*destinationPitch=*/4));
  ASSERT_EQ(writer->descriptors.size(), 1u);
  EXPECT_THAT(writer->descriptors[0].words,
              ElementsAre(0x0004000B, 3,  // source: 5 pixels of 12 bytes, 4 rows
                          12, 60,         // from pixel to pixel, from row to row
                          0, 0,           // there is no second plane
                          0x00040005,     // destination: 5 pixels of 6 bytes
                          8, 40,          // from pixel to pixel, from row to row
                          0, 0,           // there is no second plane
                          0, 0, 0, 0, 0,  // addresses, which are written later, and unused
                          0x10000042,     // the same in all descriptors
                          0x01020001,     // descriptor 1, to Format 2 (half) from 1 (float)
                          0, 0, 0, 0, 0, 0));

  // Add three channels to 4 rows of 16 pixels with one byte. For that, the engine reads a second
  // plane, which has half as many bytes as the image.
  ASSERT_TRUE(WriteCopy(DataType::UInt8, DataType::UInt8, {1, 4, 16, 1}, /*sourcePitch=*/1,
                        /*destinationPitch=*/4));
  EXPECT_THAT(writer->descriptors[0].words,
              ElementsAre(0x0003000F, 0,  // source: 4 rows of 16 bytes, one plane
                          16, 64,         // from row to row, from plane to plane
                          16, 32,         // second plane: from row to row, its size
                          0x0003003F,     // destination: 4 rows of 64 bytes
                          64, 256,        // from row to row, from plane to plane
                          0, 0,           // there is no second plane
                          0, 0, 0, 0, 0,  // addresses, which are written later, and unused
                          0x10000042,     // the same in all descriptors
                          0x01090004,     // descriptor 1, to Format 9 (four bytes) from 4 (planes)
                          0, 0, 0, 0, 0, 0));
}

// The engine has formats that add or remove channels of 8-bit images. A copy that they don't suit
// is a plain one, from kBytes to kBytes, or converts floats.
TEST_F(Edma2TransferTest, ChoosesTheFormatsThatSuitTheCopy) {
  using enum Format;
  constexpr auto kHalf = DataType::Float16, kFloat = DataType::Float32, kByte = DataType::UInt8;
  const struct {
    DataType from, to;
    qir::Dimensions dims;
    uint32_t sourcePitch, destinationPitch;  // channels of a pixel in memory
    Format in, out;
    size_t objects;  // the input, the output and, with kPlanes, a second plane
  } cases[] = {
      {kHalf, kFloat, {1, 4, 5, 3}, 4, 3, kFloat16, kFloat32, 2},
      {kHalf, kHalf, {1, 4, 5, 3}, 4, 3, kBytes, kBytes, 2},
      // From three channels to four. With a dynamic batch, or more than 16383 columns, this needs
      // plain copies.
      {kByte, kByte, {2, 5, 7, 3}, 3, 4, kThreeBytes, kFourBytes, 2},
      {kByte, kByte, {qir::kDynamic, 5, 7, 3}, 3, 4, kBytes, kBytes, 2},
      {kByte, kByte, {1, 1, 16384, 3}, 3, 4, kBytes, kBytes, 2},
      // From one channel to four. With an odd number of rows, or more than 1024 columns, this needs
      // plain copies.
      {kByte, kByte, {1, 4, 16, 1}, 1, 4, kPlanes, kFourBytes, 3},
      {kByte, kByte, {1, 3, 16, 1}, 1, 4, kBytes, kBytes, 2},
      {kByte, kByte, {1, 4, 1040, 1}, 1, 4, kBytes, kBytes, 2},
      // From four channels to one. This can have more than 1024 columns.
      {kByte, kByte, {1, 4, 1040, 1}, 4, 1, kFourBytes, kPlanes, 3},
  };
  for (const auto& [from, to, dims, sourcePitch, destinationPitch, in, out, objects] : cases) {
    ASSERT_TRUE(WriteCopy(from, to, dims, sourcePitch, destinationPitch));
    ASSERT_EQ(writer->descriptors.size(), 1u);
    EXPECT_EQ(writer->descriptors[0].Get(Field::DespInFormat), uint32_t(in)) << dims;
    EXPECT_EQ(writer->descriptors[0].Get(Field::DespOutFormat), uint32_t(out)) << dims;
    EXPECT_EQ(writer->objects.size(), objects) << dims;
    EXPECT_EQ(writer->inputs.size() + writer->outputs.size(), objects) << dims;
  }
}

// Copies that one descriptor can't do are cut into parts. GetOffsets() returns a pair for each
// descriptor: the bytes at which it begins to read and to write.
TEST_F(Edma2TransferTest, WritesAsManyDescriptorsAsTheCopyNeeds) {
  // The extents in a descriptor have 16 bits. That of a pixel counts bytes, so a pixel of 4-byte
  // floats can have 16383 channels. The second descriptor copies the others.
  constexpr int kMaxExtent = 65535, kMaxChannels = kMaxExtent / 4;
  ASSERT_TRUE(WriteCopy(DataType::Float32, DataType::Float16, {1, 1, 1, 20000},
                        /*sourcePitch=*/20000, /*destinationPitch=*/20000));
  EXPECT_THAT(GetOffsets(), ElementsAre(Pair(0, 0), Pair(4 * kMaxChannels, 2 * kMaxChannels)));
  EXPECT_EQ(writer->descriptors[1].Get(Field::DespSrcXSizeM1), 4u * (20000 - kMaxChannels) - 1);

  // Here, there are too many columns. A pixel has 90 floats, and then room for 96 in half
  // precision.
  ASSERT_TRUE(WriteCopy(DataType::Float32, DataType::Float16, {1, 1, 76725, 90},
                        /*sourcePitch=*/90, /*destinationPitch=*/96));
  EXPECT_THAT(GetOffsets(),
              ElementsAre(Pair(0, 0), Pair(4 * 90 * kMaxExtent, 2 * 96 * kMaxExtent)));

  // Three images that get padding below them need a descriptor each.
  constexpr int kSourceImage = 7 * 5 * 3, kDestinationImage = 8 * 6 * 4;  // sizes in bytes
  ASSERT_TRUE(WriteCopy(DataType::UInt8, DataType::UInt8, {3, 5, 7, 3},
                        /*sourcePitch=*/{7, 5, 3}, /*destinationPitch=*/{8, 6, 4}));
  EXPECT_THAT(GetOffsets(), ElementsAre(Pair(0, 0), Pair(kSourceImage, kDestinationImage),
                                        Pair(2 * kSourceImage, 2 * kDestinationImage)));

  // An image without rows needs no descriptor.
  ASSERT_TRUE(WriteCopy(DataType::UInt8, DataType::UInt8, {1, 0, 16, 3}, /*sourcePitch=*/3,
                        /*destinationPitch=*/4));
  EXPECT_THAT(GetOffsets(), ElementsAre());
}

TEST_F(Edma2TransferTest, RefusesCopiesThatTheEngineCantDo) {
  // The engine can't convert integers to floats.
  EXPECT_FALSE(WriteCopy(DataType::UInt8, DataType::Float16, {1, 4, 5, 3}, /*sourcePitch=*/3,
                         /*destinationPitch=*/4));
  // A dynamic batch can't have padding between its images: here, a fifth row in the destination.
  EXPECT_FALSE(WriteCopy(DataType::UInt8, DataType::UInt8, {qir::kDynamic, 4, 5, 3},
                         /*sourcePitch=*/{5, 4, 3}, /*destinationPitch=*/{5, 5, 4}));
  // The images take 4 GB, but must take less than 2 GB.
  EXPECT_FALSE(WriteCopy(DataType::UInt8, DataType::UInt8, {65536, 65536, 1, 1}, /*sourcePitch=*/1,
                         /*destinationPitch=*/4));
}

}  // namespace
}  // namespace quiren::test
