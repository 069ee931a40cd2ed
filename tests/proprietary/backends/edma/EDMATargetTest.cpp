#include "compiler/CompilerOptions.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/edma/EDMATarget.h"
#include "qir/serialization/BinaryReader.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "tests/support/GraphTest.h"
#include "tests/support/TestDevice.h"

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;
using testing::ElementsAre;

class EDMATargetTest : public test::GraphTest {
 protected:
  std::unique_ptr<dla::CompiledResult> Compile() {
    compiler::Task task = EDMATarget(compiler::TargetId::EDMA_3_0, options).Compile(graph, device);
    return task.TakeResult();
  }
  void Annotate(AnnotationList& annotations, std::string_view name, uint32_t value) {
    annotations.Set(context.InternString(name),
                    context.CreateAnnotation(AnnotationKind::UInt32, value));
  }

  CompilerOptions options;
  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  test::TestDevice device{&runtime->GetSettings()};
};

// Compiles a conversion from 32-bit to 16-bit floats, followed by one that pads each row from one
// pixel to two. Checks the code, the memory of the tensors, and the section for the device.
TEST_F(EDMATargetTest, CompilesConversions) {
  options.l1Size = 4096;
  Tensor* input = AddInput(Shape(DataType::Float32, {1, 20, 1, 1024}));
  Tensor* halves = Add<CastLayer>({DataType::Float16, input->shape}, {input});
  Tensor* padded = Add<RelayoutLayer>({halves}, Pitch{1, 20, 1024}, Pitch{2, 20, 1024});
  AddOutput(padded);
  // Layers with the same "packId" work together with the camera's image processor.
  Annotate(padded->GetProducer()->annotations, "packId", 3);

  const auto result = Compile();
  ASSERT_TRUE(result);
  // Both layers are fused, so there is only one descriptor, which has 16 words.
  EXPECT_EQ(result->mTargetAttrs, 1u);  // the number of descriptors
  EXPECT_EQ(result->GetCodeBuffer(0).targetSize, 64u);

  // The sizes are rows * columns * channels * bytes of an element. The strides are the distances,
  // in elements, from one column, row and image to the next.
  const dla::MemoryMap& map = result->mMemoryMap;
  EXPECT_EQ(map.GetObject(input->GetId()).objSize, 20u * 1024 * 4);
  const dla::MemoryObject& output = map.GetObject(padded->GetId());
  EXPECT_EQ(output.objSize, 20u * 2 * 1024 * 2);
  EXPECT_EQ(output.pitch.mStrides, (Dimensions{1024, 2048, 40960}));
  EXPECT_EQ(output.objRawDataType, DataType::Float16);
  // No tensor has an annotation that places it in L1, so all of them are in ordinary memory.
  for (const dla::BufferRecord& buffer : map.mBufferMap) {
    EXPECT_EQ(buffer.memoryAffinity, dla::MemoryAffinity::kDram);
  }

  // The device finds the pack in this section.
  ASSERT_TRUE(result->HasSection(zuna::kDirectCoupleSection));
  const auto couple = FromBytes<zuna::DirectCoupleInfo>(result->mRawSections[0].mData);
  EXPECT_EQ(couple->mWords.at(zuna::DirectCoupleInfo::kPackGroup), 3u);
}

// The engine decompresses images to four channels, and then removes the fourth in a second step.
// The result of each step is a temporary tensor here, since the output is only a part of the image.
TEST_F(EDMATargetTest, TensorsInUseAtTheSameTimeDontOverlap) {
  const Shape frame(DataType::UInt8, {5000}), picture(DataType::UInt8, {1, 16, 32, 3});
  Tensor* first = Add<AfbcDecompressLayer>(picture, {AddInput(frame)}, AfbcDecompressMode::kRGB,
                                           Pitch{32, 16, 4}, NNSize{});
  Tensor* cut = Add<SliceLayer>({DataType::UInt8, {1, 8, 32, 3}},
                                {first, MakeInts({0, 8, 0, 0}), MakeInts({1, 8, 32, 3})});
  AddOutput(cut);
  const auto result = Compile();
  ASSERT_TRUE(result);

  // Find the two temporary tensors: the image with four channels, which is read while the image
  // with three channels is written.
  std::vector<const dla::MemoryObject*> temporaries;
  const dla::MemoryMap& map = result->mMemoryMap;
  for (const dla::MemoryObject& object : map.mObjectMap) {
    if (map.mBufferMap[object.bufferIdx].bufferType == dla::BufferType::kTemporary) {
      temporaries.push_back(&object);
    }
  }
  ASSERT_EQ(temporaries.size(), 2u);
  // They must begin at least as far apart as the smaller one is long.
  const auto [low, high] =
      std::minmax(temporaries[0]->offsetInBuffer, temporaries[1]->offsetInBuffer);
  EXPECT_GE(high - low, 16u * 32 * 3);
}

// The annotations tell where in L1, the accelerators' fast memory, the input lies ("vlmOffset"),
// how many bytes it takes there, and which L1 buffer it is in ("vlmGroup").
TEST_F(EDMATargetTest, PlacesInputsInL1WhereTheirAnnotationsSay) {
  options.l1Size = 1 << 16;
  const Shape type(DataType::UInt8, {1, 1, 1, 64});
  Tensor* input = AddInput(type);
  Annotate(input->annotations, "vlmOffset", 4096);
  Annotate(input->annotations, "vlmSize", 512);
  Annotate(input->annotations, "vlmGroup", 7);
  AddOutput(Add<RelayoutLayer>({input}, Pitch{1, 1, 64}, Pitch{1, 1, 64}));
  const auto result = Compile();
  ASSERT_TRUE(result);
  const dla::BufferRecord& buffer = result->mMemoryMap.GetBufferOfObject(input->GetId());
  EXPECT_EQ(buffer.memoryAffinity, dla::MemoryAffinity::kL1);
  EXPECT_EQ(buffer.addrGroupId.mGroupId, 7);
  EXPECT_EQ(result->mMemoryMap.GetObject(input->GetId()).offsetInBuffer, 4096u);
}

TEST_F(EDMATargetTest, LogsWhyAGraphCantBeCompiled) {
  host::TakeLogTexts();  // drops older texts

  // The graph has no layers yet, so there is nothing to compile.
  Tensor* input = AddInput(Shape(DataType::UInt8, {1, 4, 4, 16}));
  EXPECT_FALSE(Compile());
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Failed to generate eDMA command infos"));

  // The transfer for this layer can only make squares of 2 x 2 pixels, not of 4 x 4.
  Tensor* space = Add<DepthToSpaceLayer>(Shape(DataType::UInt8, {1, 16, 16, 1}), {input}, 4);
  AddOutput(space);
  EXPECT_FALSE(Compile());
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Failed to fill eDMA command"));

  // The engine can't convert 8-bit integers to floats.
  Add<CastLayer>({DataType::Float32, space->shape}, {space});
  EXPECT_FALSE(Compile());
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Unsupported eDMA data type conversion for cast layer",
                          "ERROR: Fail to run LowerQirToCommandInfoPass",
                          "ERROR: Fail to run QIR pipeline of EDMA_3_0"));
}

}  // namespace
}  // namespace quiren::edma::V3_0
