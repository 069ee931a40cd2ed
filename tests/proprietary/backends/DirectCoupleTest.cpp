#include "host/platform/LogRecords.h"
#include "proprietary/backends/DirectCouple.h"
#include "qir/serialization/BinaryReader.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// The annotation "packId" of a layer is the number of its pack. The layers of a pack exchange tiles
// with the camera's image processor while both work.
TEST_F(GraphTest, AGraphHasAPackIfItsLayersAgreeOnIt) {
  qir::Tensor* tensor = AddInput({2});
  for (int i = 0; i < 3; ++i) tensor = Add<qir::ReLULayer>({tensor});
  const auto setPackId = [&](qir::Layer& layer, qir::AnnotationKind kind, uint32_t value) {
    layer.annotations.Set(context.InternString("packId"), context.CreateAnnotation(kind, value));
  };
  qir::Layer &first = *graph.begin(), &last = *tensor->GetProducer();
  host::TakeLogTexts();  // drops older texts

  // No layer has a pack. Then only the first one has.
  EXPECT_EQ(GetPackId(graph), std::nullopt);
  setPackId(first, qir::AnnotationKind::UInt32, 3);
  EXPECT_EQ(GetPackId(graph), 3u);
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());

  // Two layers have different packs, which causes the first warning below.
  setPackId(last, qir::AnnotationKind::UInt32, 4);
  EXPECT_EQ(GetPackId(graph), std::nullopt);
  // Both layers have pack 4, but the first annotation has the wrong type: it must be a UInt32. This
  // causes the second warning.
  setPackId(first, qir::AnnotationKind::Int8, 4);
  EXPECT_EQ(GetPackId(graph), std::nullopt);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("WARNING: packId has inconsistent values in graph",
                          "WARNING: Failed to assert packId to be a quiren::qir::AttrUint32"));
}

// The section tells the device how large L1 is, which pack the result belongs to, and whether the
// network exchanges tiles with the camera's image processor.
TEST(DirectCoupleSection, IsWrittenOnce) {
  const CompilerOptions options(*GlobalOptions().Parse(
      std::vector<std::string>{"test", "--l1-size-kb=2", "--direct-couple=isp"}));
  dla::CompiledResult result;
  WriteDirectCoupleSection(result, options, /*packId=*/7);
  WriteDirectCoupleSection(result, options, /*packId=*/8);  // does nothing: there is a section
  ASSERT_EQ(result.mRawSections.size(), 1u);
  const auto info = FromBytes<zuna::DirectCoupleInfo>(result.mRawSections[0].mData);
  ASSERT_TRUE(info);
  // In mWords, key 0 is the size of L1 and key 1 the pack. In mBytes, key 0 is direct couple and
  // key 1 the mode of the hardware semaphores.
  EXPECT_THAT(info->mWords, ElementsAre(Pair(0, 2048), Pair(1, 7)));
  EXPECT_THAT(info->mBytes, ElementsAre(Pair(0, 1), Pair(1, 2)));
}

}  // namespace
}  // namespace quiren::test
