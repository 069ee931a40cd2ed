#include "proprietary/backends/zuna/FullyConnected.h"
#include "tests/support/GraphTest.h"

namespace quiren::zuna {
namespace {

class FullyConnectedTest : public test::GraphTest {
 protected:
  // Adds a convolution with stride 1 and new weights. `input` has the extents (batch, height,
  // width, channels), and `filter` has (outputs, height, width, channels). `padding` is that of
  // each side.
  qir::Conv2DLayer& AddConvolution(const qir::Dimensions& input, const qir::Dimensions& filter,
                                   uint32_t padding = 0) {
    const qir::Dimensions output{input[0], input[1] + 2 * padding - filter[1] + 1,
                                 input[2] + 2 * padding - filter[2] + 1, filter[0]};
    return *builder.Create<qir::Conv2DLayer>(
        qir::Shape(qir::DataType::Float32, output),
        {AddInput(input), MakeFloats(filter), MakeFloats({filter[0]})}, NNSize{1, 1},
        NNPadding{padding, padding, padding, padding}, NNSize{1, 1});
  }
};

// A convolution whose window covers the whole image computes a single pixel from all of it, so a
// fully connected layer can replace it.
TEST_F(FullyConnectedTest, ConvolutionsQualifyWhenTheirWindowCoversTheWholeImage) {
  constexpr uint32_t kLimit = 3 * 3 * 16 + 1;  // products for an output must stay below this
  const struct {
    qir::Dimensions input, filter;
    uint32_t padding;
    bool isFull;
  } cases[] = {
      {{1, 3, 3, 16}, {5, 3, 3, 16}, 0, true},
      {{1, 3, 3, 16}, {5, 3, 3, 16}, 1, false},  // the padding makes the image larger
      {{1, 3, 4, 4}, {5, 3, 3, 4}, 0, false},    // the image has a column more
      {{1, 3, 3, 4}, {5, 3, 3, 4}, 0, false},    // there are gaps in memory behind 4 channels
      {{1, 1, 1, 4}, {5, 1, 1, 4}, 0, true},
      {{2, 3, 3, 16}, {5, 3, 3, 16}, 0, false},  // two images
      {{1, 3, 3, 32}, {5, 3, 3, 32}, 0, false},  // too many products
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsFullWindowConv(AddConvolution(c.input, c.filter, c.padding), kLimit), c.isFull)
        << c.input << c.filter;
  }
}

TEST_F(FullyConnectedTest, TheEquivalentLayerGivesTheSameNumbersAndReadsOnePixel) {
  auto& convolution = AddConvolution({1, 3, 2, 4}, {5, 3, 2, 4});
  AddOutput(convolution.GetOutput());
  const auto before = test::GraphRunner::Run(graph);

  // Replace the convolution. The builder adds the new layer at the end of the graph, behind the
  // output that reads it, so move the layer to the beginning.
  auto* layer = builder.Insert(CreateEquivalentFullyConnected(context, convolution));
  graph.outputs[0]->SetInput(0, layer->GetOutput());
  graph.Erase(&convolution);
  graph.MoveBefore(graph.begin(), graph, layer);

  EXPECT_THAT(test::GraphRunner::Run(graph)[0],
              testing::Pointwise(testing::FloatNear(1e-5f), before[0]));

  // The layer's commands read its input in another shape: all pixels of the image together are one
  // pixel with 3 * 2 * 4 channels. A dynamic batch stays dynamic.
  EXPECT_EQ(MakeFullyConnectedInput4DType(*layer).dims(), (qir::Dimensions{1, 1, 1, 24}));
  layer->GetInput(0)->shape[0] = qir::kDynamic;
  EXPECT_EQ(MakeFullyConnectedInput4DType(*layer).dims(),
            (qir::Dimensions{qir::kDynamic, 1, 1, 24}));
}

}  // namespace
}  // namespace quiren::zuna
