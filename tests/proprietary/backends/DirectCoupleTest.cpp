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

TEST_F(GraphTest, AGraphHasAPackIfItsLayersAgreeOnIt) {
  qir::Tensor* tensor = AddInput({2});
  for (int i = 0; i < 3; ++i) tensor = Add<qir::ReLULayer>({tensor});
  const auto note = [&](qir::Layer& layer, qir::AnnotationKind kind, uint32_t value) {
    layer.annotations.Set(context.InternString("packId"), context.CreateAnnotation(kind, value));
  };
  host::TakeLogTexts();
  EXPECT_EQ(GetPackId(graph), std::nullopt);
  note(*graph.begin(), qir::AnnotationKind::UInt32, 3);
  EXPECT_EQ(GetPackId(graph), 3u);
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());
  note(*tensor->GetProducer(), qir::AnnotationKind::UInt32, 4);
  EXPECT_EQ(GetPackId(graph), std::nullopt);
  note(*graph.begin(), qir::AnnotationKind::Int8, 4);
  EXPECT_EQ(GetPackId(graph), std::nullopt);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("WARNING: packId has inconsistent values in graph",
                          "WARNING: Failed to assert packId to be a quiren::qir::AttrUint32"));
}

TEST(DirectCoupleSection, IsWrittenOnce) {
  const CompilerOptions options(*GlobalOptions().Parse(
      std::vector<std::string>{"test", "--l1-size-kb=2", "--direct-couple=isp"}));
  dla::CompiledResult result;
  WriteDirectCoupleSection(result, options, 7);
  WriteDirectCoupleSection(result, options, 8);
  ASSERT_EQ(result.mRawSections.size(), 1u);
  const auto info = FromBytes<zuna::DirectCoupleInfo>(result.mRawSections[0].mData);
  ASSERT_TRUE(info);
  EXPECT_THAT(info->mWords, ElementsAre(Pair(0, 2048), Pair(1, 7)));
  EXPECT_THAT(info->mBytes, ElementsAre(Pair(0, 1), Pair(1, 2)));
}

}  // namespace
}  // namespace quiren::test
