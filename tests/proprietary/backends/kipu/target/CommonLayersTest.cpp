#include "api/Registrations.h"
#include "tests/support/AcceleratorTest.h"

namespace quiren::test {
namespace {

class KipuCommonLayersTest : public AcceleratorTest {
 protected:
  KipuCommonLayersTest() : AcceleratorTest(TargetId::KIPU) {
    RegisterOn(R"({"devices": {"KIPU": {}}})", RegisterAll);
  }
};

TEST_F(KipuCommonLayersTest, AllButNearestResizeRunTogether) {
  AddCommonLayers(AddInput(qir::Dimensions{4, 4, 6, 8}));
  // The KIPU can't resize to the nearest element.
  for (qir::OutputLayer* output : std::vector(graph.outputs.begin(), graph.outputs.end())) {
    qir::Layer* layer = output->GetInput(0)->GetProducer();
    const auto* resize = layer->As<qir::ResizeLayer>();
    if (!resize || resize->mode != qir::ResizeMode::kNearest) continue;
    llvm::erase(graph.outputs, output);
    graph.Erase(output);
    graph.Erase(layer);
  }
  for (uint32_t i = 0; i < graph.outputs.size(); ++i) graph.outputs[i]->link = {i, 0, true};
  ExpectSameNumbers();
  GetResult();
}

}  // namespace
}  // namespace quiren::test
