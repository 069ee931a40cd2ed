#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/target/CommandPatcher.h"
#include "proprietary/platforms/devices/vpu/DynamicShapes.h"
#include "qir/GraphBuilder.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"

namespace quiren::platforms::vpu {
namespace {

using qir::Dimensions;
using qir::kDynamic;
using quiren::vpu::CommandRecord;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Some layers of the VPU, a DSP for images, only find out during an inference how many boxes they
// return. They are called mutable. Before the inference, the buffers need an upper limit, and
// afterwards the caller gets the real dimensions.
//
// These tests build the graph of a compiled result, with one command for each layer. Each tensor is
// an object, which has the dimensions of the current inference.
class DynamicShapesTest : public testing::Test {
 protected:
  DynamicShapesTest() : graph_(MakeGraph()), builder_(graph_) { host::TakeLogTexts(); }

  // Adds an input that has the dimensions `runtimeDims` in this inference.
  qir::Tensor* AddInput(const Dimensions& dims, const Dimensions& runtimeDims) {
    qir::Input* input = graph_.AddInput(qir::Shape(qir::DataType::UInt8, dims),
                                        qir::IOLink(graph_.inputs.size(), 0, true));
    AddObject(*input, runtimeDims);
    return input;
  }

  // Adds a layer and a command for it. `results` has the dimensions of its outputs.
  template <class Layer, class... Parameters>
  Layer* Add(std::vector<Dimensions> results, std::vector<qir::Tensor*> inputs,
             Parameters... parameters) {
    std::vector<qir::Shape> shapes;
    for (const Dimensions& dims : results) shapes.emplace_back(qir::DataType::UInt8, dims);
    Layer* layer = builder_.Create<Layer>(shapes, inputs, parameters...);
    for (const qir::OpResult& output : layer->GetOutputs()) AddObject(output, {});
    commands_.emplace_back();
    return layer;
  }
  // Adds a mutable layer, which chooses boxes by their scores.
  qir::BoxNmsLimitLayer* AddBoxes(qir::Tensor* scores) {
    return Add<qir::BoxNmsLimitLayer>({{kDynamic}, {kDynamic, 4}, {kDynamic}, {kDynamic}},
                                      {scores, scores, scores});
  }

  // Returns the dimensions that the layer's outputs have in this inference.
  std::vector<Dimensions> GetOutputs(const qir::Layer& layer) {
    std::vector<Dimensions> dims;
    for (const qir::OpResult& output : layer.GetOutputs()) {
      dims.push_back(result_.GetObjectRuntimeDims(output.GetId()));
    }
    return dims;
  }

  dla::CompiledResult result_;
  std::vector<CommandRecord> commands_;

 private:
  qir::Graph& MakeGraph() {
    result_.mTargetData = std::make_unique<LoadedSections>();
    result_.mTargetData->mGraph = std::make_unique<LoadedGraph>();
    return result_.mTargetData->mGraph->graph;
  }
  void AddObject(const qir::Tensor& tensor, const Dimensions& dims) {
    dla::MemoryObject object;
    object.objId = tensor.GetId();
    object.objRuntimeDimensions = dims;
    result_.mMemoryMap.mObjectMap.push_back(object);  // ids ascend
  }

  qir::Graph& graph_;
  qir::GraphBuilder builder_;
};

// Each of 100 boxes has three scores, so at most 300 can be chosen. The DSP writes into the command
// how many there are. The test does that in its place, and writes 7.
TEST_F(DynamicShapesTest, BoxesHaveALimitBeforeTheRunAndTheirNumberAfterIt) {
  qir::Tensor* scores = AddInput({kDynamic, 3}, {100, 3});
  qir::Tensor* kept = Add<qir::ReLULayer>({{kDynamic, 3}}, {scores})->GetOutput();
  result_.mMemoryMap.GetObject(kept->GetId()).objRuntimeDimensions = {100, 3};
  const qir::Layer& boxes = *AddBoxes(kept);
  ASSERT_TRUE(HasMutableLayer(result_));
  ASSERT_TRUE(ShapeEstimator(result_, commands_));
  EXPECT_THAT(GetOutputs(boxes),
              ElementsAre(Dimensions{300}, Dimensions{300, 4}, Dimensions{300}, Dimensions{300}));

  // A command has its parameters at offset 72. There, BoxNmsParams::outNumRois is at offset 16.
  constexpr size_t kCountOffset = 72 + 16;
  const uint32_t found = 7;
  std::memcpy(reinterpret_cast<uint8_t*>(&commands_[1]) + kCountOffset, &found, sizeof(found));
  ASSERT_TRUE(ShapeObtainer(result_, commands_));
  EXPECT_THAT(GetOutputs(boxes),
              ElementsAre(Dimensions{7}, Dimensions{7, 4}, Dimensions{7}, Dimensions{7}));
}

// If the layer has no limit of its own (postNMSTopN), there is at most one proposal less than there
// are anchors: 10 * 10 * 9 - 1.
TEST_F(DynamicShapesTest, ProposalsAreLimitedByTheLayerOrItsAnchors) {
  qir::Tensor* scores = AddInput({1, 10, 10, 9}, {1, 10, 10, 9});
  auto* proposals = Add<qir::GenerateProposalsLayer>({{kDynamic}, {kDynamic, 4}, {kDynamic}},
                                                     {scores, scores, scores, scores});
  proposals->postNMSTopN = 0;  // no limit
  ASSERT_TRUE(ShapeEstimator(result_, commands_));
  EXPECT_THAT(GetOutputs(*proposals),
              ElementsAre(Dimensions{899}, Dimensions{899, 4}, Dimensions{899}));

  proposals->postNMSTopN = 1000;
  ASSERT_TRUE(ShapeEstimator(result_, commands_));
  EXPECT_EQ(GetOutputs(*proposals)[1], (Dimensions{1000, 4}));

  // After the run, the DSP's number counts: 12. The test writes it in place of the DSP. The
  // parameters begin at offset 72 of a command, and the number is in the last 4 of the 112 bytes of
  // ProposalParams.
  constexpr size_t kCountOffset = 72 + 108;
  const uint32_t found = 12;
  std::memcpy(reinterpret_cast<uint8_t*>(&commands_[0]) + kCountOffset, &found, sizeof(found));
  ASSERT_TRUE(ShapeObtainer(result_, commands_));
  EXPECT_EQ(GetOutputs(*proposals)[0], Dimensions{12});
}

// A mutable layer must be alone in its graph, and each layer needs a command.
TEST_F(DynamicShapesTest, FailsIfGraphAndCommandsDontMatch) {
  qir::Tensor* scores = AddInput({kDynamic, 3}, {100, 3});
  AddBoxes(scores);
  EXPECT_FALSE(ShapeEstimator(result_, /*commands=*/{}));
  AddBoxes(scores);  // a second mutable layer
  EXPECT_FALSE(ShapeEstimator(result_, commands_));
  EXPECT_THAT(
      host::TakeLogTexts(),
      ElementsAre("ERROR: ShapeEstimator: Estimating null command buffer",
                  HasSubstr("ERROR: Could not estimate qir graph: "),
                  "ERROR: ShapeEstimator: mutable layer should have a dedicated qir subgraph"));

  // CodePatcher calls `patch` for the command of each layer with dynamic shapes. It fails if there
  // is no such function.
  const auto patch = [](auto&&...) { return true; };
  EXPECT_TRUE(CodePatcher(result_, commands_, {}, patch));
  EXPECT_FALSE(CodePatcher(result_, commands_, {}, nullptr));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Failed to patch command for dynamic layer BoxNmsLimitLayer",
                          "ERROR: CodePatcher: Patch command fail"));

  // Now there are two layers, but only one command.
  commands_.pop_back();
  EXPECT_FALSE(CodePatcher(result_, commands_, {}, patch));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("ERROR: CodePatcher: there are fewer commands than layers"));

  // Keep only the objects of the input and of the first layer's first output.
  result_.mMemoryMap.mObjectMap.resize(2);
  EXPECT_FALSE(ShapeObtainer(result_, commands_));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("ERROR: Failed to obtain output shape for mutable layer BoxNmsLimitLayer"));
}

// The inputs have 5 images and 1 image in this inference. PatchCommand writes the larger number
// into the command.
TEST_F(DynamicShapesTest, CommandsGetTheBatchOfAnInference) {
  qir::Tensor* a = AddInput({kDynamic, 4, 4, 3}, {5, 4, 4, 3});
  qir::Tensor* b = AddInput({kDynamic, 4, 4, 3}, {1, 4, 4, 3});
  Add<qir::ElementWiseAddLayer>({{kDynamic, 4, 4, 3}}, {a, b});
  quiren::vpu::VPUCompiledOptions options;
  EXPECT_FALSE(CodePatcher(result_, commands_, options, quiren::vpu::PatchCommand));

  // PatchCommand must know how many bytes are free in each of the DSP's two memory banks.
  options.bankFreeSpace = {101040, 104448};
  ASSERT_TRUE(CodePatcher(result_, commands_, options, quiren::vpu::PatchCommand));
  EXPECT_EQ(commands_[0].Get<quiren::vpu::ElementwiseParams>().batch, 5u);
}

}  // namespace
}  // namespace quiren::platforms::vpu
