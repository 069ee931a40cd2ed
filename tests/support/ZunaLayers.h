/*
 * Builds small graphs around one tested layer, and turns what a caller reports about them into a
 * text that is compared with a file. The functions in `zuna_layers` create the inputs and
 * constants of a layer in a ZunaGraph, with extents and number ranges worked out by hand. The
 * entries of `kLayers` wrap them, so that a layer can be added to any fresh graph.
 * ExpectLayerTable walks through generations, layers and element types, calls back for the text of
 * each combination, and merges those that agree before it compares the whole.
 */
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaGraph.h"

// `kLayers` has examples of layers that ZUNA may run. Tests write a table of what each generation
// does with them, and compare it with a file: see ExpectLayerTable.

namespace quiren::test {

// An example layer. `add` is a plain function pointer, so the lambdas in `kLayers` can't capture
// anything: what they need comes from the graph, such as its element type and options. The tensor
// that `add` returns isn't an output of the graph yet; the caller has to make it one, or its
// numbers aren't compared.
struct ZunaLayer {
  const char* name;
  qir::Tensor* (*add)(ZunaGraph&);  // returns nullptr if the layer can't have the graph's type
  // How far results may be off, in the units that ZunaGraph::LegalizeAndCompare explains.
  float steps = 1;
};

namespace zuna_layers {

using qir::DataType;
using qir::Dimensions;
using qir::Tensor;

// Adds a layer that reads a new input with the extents `from`, and then the tensors in `others`.
// Its result has the extents `to`.
template <typename T, typename... Parameters>
Tensor* Make(ZunaGraph& g, const Dimensions& from, const Dimensions& to,
             std::vector<Tensor*> others = {}, Parameters&&... parameters) {
  // The new input becomes operand 0. The tensors in `others` already exist by now, since arguments
  // are evaluated before the call: for Pack, the second and third operands are created before the
  // first.
  others.insert(others.begin(), g.AddInput(from));
  // The result gets the default range of -1 to 1. Layers with larger results, such as Sum, call
  // Add themselves and pass a wider type.
  return g.Add<T>(g.Type(to), others, std::forward<Parameters>(parameters)...);
}

// Adds a transposition. Axis i of its result is the axis `order[i]` of its operand.
inline Tensor* Transpose(ZunaGraph& g, const std::vector<int32_t>& order) {
  // The extents all differ, so a mix-up of two axes shows in the shape: the order 3 0 1 2 must
  // give {6, 2, 4, 5}.
  const Dimensions from{2, 4, 5, 6};
  Dimensions to;
  for (int32_t axis : order) to.push_back(from[axis]);
  return Make<qir::TransposeLayer>(g, from, to, {g.MakeInts(order)});
}

// Adds a fully connected layer from 32 numbers per row to 16. Weights have the extents {results,
// inputs}, and there is one bias for each of the 16 results.
inline Tensor* FullyConnected(ZunaGraph& g, uint32_t rows) {
  Tensor *x = g.AddInput({rows, 32}), *weights = g.MakeConstant({16, 32});
  // In theory, 32 products and a bias can add up to 33. The range of 6 is close to what
  // ZunaGraph::Convolve would choose for as many inputs, 1 + sqrt(32) = 6.7, and keeps the steps
  // of 8-bit types finer: 6 / 120 = 0.05.
  return g.Add<qir::FullyConnectedLayer>(g.Type({rows, 16}, 6),
                                         {x, weights, g.MakeBias(x, weights, 16)});
}

// Adds a convolution of a new input with the extents `image`. Its result has `channels` channels.
template <typename T>
Tensor* Convolve(ZunaGraph& g, const Dimensions& image, uint32_t channels,
                 const ZunaGraph::Window& window, uint32_t groups = 1) {
  // ZunaGraph::Convolve derives the weights, the bias and the extents of the result. For 14 x 14
  // pixels, a 3 x 3 window and a stride of 4, that is (14 - 3) / 4 + 1 = 3 in both directions.
  // With 4 groups, a filter for 16 input channels has 16 / 4 = 4 of them.
  return g.Convolve<T>(g.AddInput(image), channels, window, groups);
}

// Adds a 3D convolution with a window of 2 x 3 x 3. `groups` must divide the 6 input channels,
// because the filter holds 6 / groups of them.
inline Tensor* Conv3D(ZunaGraph& g, uint32_t groups) {
  Tensor *x = g.AddInput({1, 4, 8, 8, 6}), *filter = g.MakeConstant({10, 2, 3, 3, 6 / groups});
  // The extents are written out, so they must change with the window: the depth is 4 - 2 + 1 = 3,
  // the height with one row of padding 8 + 1 - 3 + 1 = 7, and the width 8 - 3 + 1 = 6. The range
  // of 12 follows from 1 + sqrt(2 * 3 * 3 * 6), about 11.4.
  return g.Add<qir::Conv3DLayer>(g.Type({1, 3, 7, 6, 10}, 12),
                                 {x, filter, g.MakeBias(x, filter, 10)}, NNSize3D{1, 1, 1},
                                 NNPadding3D{.top = 1}, NNSize3D{1, 1, 1});
}

// Adds a transposed convolution that doubles height and width. With a stride of 2, the 4 pixels
// spread over (4 - 1) * 2 + 3 = 9, and the padding takes one away, which leaves 8.
inline Tensor* TransposeConv2D(ZunaGraph& g) {
  Tensor *x = g.AddInput({1, 4, 4, 8}), *filter = g.MakeConstant({16, 3, 3, 8});
  return g.Add<qir::TransposeConv2DLayer>(g.Type({1, 8, 8, 16}, 9),
                                          {x, filter, g.MakeBias(x, filter, 16)}, NNSize{2, 2},
                                          NNPadding{0, 1, 1, 0}, NNSize{1, 1});
}

// Adds a layer that cuts its operand into `count` parts. Returns the first part, and makes outputs
// of the others.
template <typename T, typename... Parameters>
Tensor* Cut(ZunaGraph& g, const Dimensions& from, const Dimensions& to, uint32_t count,
            Parameters... parameters) {
  qir::GraphBuilder builder(g.graph);
  // All parts have the same shape `to`, so `count` times its extent along the cut axis must give
  // the extent of `from`: three parts of {1, 8, 4} come from {1, 8, 12}.
  const auto* layer = builder.Create<T>(std::vector<qir::Shape>(count, g.Type(to)),
                                        {g.AddInput(from)}, std::move(parameters)...);
  // ExpectNumbers compares nothing but outputs of the graph, so the other parts must become
  // outputs here. Part 0 is left to the caller, which puts it after them in the list of outputs.
  for (uint32_t i = 1; i < count; ++i) g.AddOutput(layer->GetOutput(i));
  return layer->GetOutput();
}

// Adds a pool of a new input. The window should keep its dilation of 1, as the layer takes no
// dilation, while the extents of the result are computed with it. A 15 x 15 window on 40 x 40
// pixels gives 40 - 15 + 1 = 26 in both directions.
template <typename T>
Tensor* Pool(ZunaGraph& g, const Dimensions& image, const ZunaGraph::Window& window) {
  return g.Pool<T>(g.AddInput(image), window);
}

// Adds a quantised LSTM, whose operands can only have the types below.
inline Tensor* QLSTM(ZunaGraph& g, float weightScale, uint32_t batch = 2) {
  // A null result tells the caller to skip this type. Nothing has been added to the graph at this
  // point.
  if (g.type != DataType::UInt8Asymmetric) return nullptr;
  const uint32_t inputs = 16, cells = 16;
  // These types don't come from ZunaGraph::Type: a scale of 1/128 and a zero point of 128 cover -1
  // to 127/128 with all 256 values.
  const qir::Shape x(g.type, {batch, inputs}, 1.0f / 128, 128),
      output(g.type, {batch, cells}, 1.0f / 128, 128);
  // A step of 2^-11 lets the 16-bit cell state reach from -16 to almost 16.
  const qir::Shape state(DataType::Int16Symmetric, {batch, cells}, 0x1p-11f);
  // A bias is added to products of weights and inputs, so its scale is the product of theirs:
  // weightScale * 1/128.
  const qir::Shape bias(DataType::Int32Symmetric, {cells}, weightScale / 128);
  // The order of the operands is fixed: the input is 0, its weights are 1 to 4, the weights of the
  // previous output 5 to 8, the biases 9 to 12, then come the cell state at 13 and the previous
  // output at 14. Code that picks an operand by its index relies on this.
  std::vector<Tensor*> operands{g.AddInput(x)};
  const auto add = [&](const qir::Shape& type) {
    for (int gate = 0; gate < 4; ++gate) {
      // The number of operands so far shifts the sine, so that the four gates get different
      // numbers. It is read before push_back adds the new constant: the first set of weights uses
      // 1, the next 2.
      operands.push_back(g.MakeConstant(type, [&](size_t i) {
        // Weights lie up to 100 steps from their zero point of 120, so they are stored as 20 to
        // 220 and fit in 8 bits. Biases reach the same real numbers in steps that are 128 times
        // finer, up to 12800, which needs their 32-bit type.
        return 100 * weightScale * std::sin(i * 1.3f + operands.size());
      }));
    }
  };
  add({g.type, {cells, inputs}, weightScale, 120});
  add({g.type, {cells, cells}, weightScale, 120});
  add(bias);
  operands.push_back(g.AddInput(state));
  operands.push_back(g.AddInput(output));
  qir::GraphBuilder builder(g.graph);
  // The results have the same types as the last two operands, the state and the output before this
  // step.
  const auto* layer = builder.Create<qir::QLSTMLayer>({state, output}, operands);
  // As in Cut, the second result becomes an output here, and the first is left to the caller.
  g.AddOutput(layer->GetOutput(1));
  return layer->GetOutput(0);
}

// Adds a layer with two operands, neither of which is a constant.
template <typename T>
Tensor* Combine(ZunaGraph& g, const Dimensions& a, const Dimensions& b, float range = 2) {
  // Extents are matched from the last axis backwards, and the larger one wins. With {1, 4, 4, 8}
  // and {8}, the 8 meets axis 0 + 4 - 1 = 3. `b` must not have more axes than `a`, or the index
  // would wrap around; thus a single number as first operand is written as {1, 1, 1, 1}.
  Dimensions result = a;
  for (size_t i = 0; i < b.size(); ++i) {
    uint32_t& extent = result[a.size() - b.size() + i];
    extent = std::max(extent, b[i]);
  }
  // The default range of 2 is enough for sums and differences of two numbers between -1 and 1.
  return g.Add<T>(g.Type(result, range), {g.AddInput(a), g.AddInput(b)});
}

// The layers, each with its name, a function that adds it, and `ZunaLayer::steps` if that isn't 1.
// ZunaGraph::Window explains the braces that describe a window, such as {3, 3, {4, 4}}: 3 x 3
// pixels with a stride of 4. MakePairs has two numbers for each axis, such as the padding on both
// sides.
//
// Some layers exceed a limit. They are replaced by several layers, or refused:
// - 300 images: a command of ZUNA 1.5 to 2.1 computes at most 255.
// - Windows of 13 or 15 pixels: a pool has at most 8, unless it covers the whole image.
inline const ZunaLayer kLayers[] = {
    // Convolutions
    {"Conv2D 3 x 3", [](auto& g) { return Convolve<qir::Conv2DLayer>(g, {1, 8, 8, 16}, 16, {}); }},
    {"Conv2D 1 x 1, stride 2",
     [](auto& g) { return Convolve<qir::Conv2DLayer>(g, {1, 8, 8, 16}, 16, {1, 1, {2, 2}}); }},
    {"Conv2D 3 x 3, stride 4",
     [](auto& g) { return Convolve<qir::Conv2DLayer>(g, {1, 14, 14, 16}, 16, {3, 3, {4, 4}}); }},
    {"Conv2D 1 x 1, 272 channels",
     [](auto& g) { return Convolve<qir::Conv2DLayer>(g, {1, 4, 4, 272}, 48, {1, 1}); }},
    {"Conv2D 1 x 1, 300 images",
     [](auto& g) { return Convolve<qir::Conv2DLayer>(g, {300, 1, 1, 16}, 16, {1, 1}); }},
    {"Conv2D 3 x 3, dilation 2",
     [](auto& g) {
       // With a dilation of 2, three taps span 5 pixels. Two pixels of padding on every side make
       // up for that: 8 + 4 - 5 + 1 = 8, so the image keeps its extents.
       return Convolve<qir::Conv2DLayer>(g, {1, 8, 8, 16}, 16,
                                         {3, 3, {1, 1}, {2, 2, 2, 2}, {2, 2}});
     }},
    {"Conv2D 3 x 3, dilation 2, --use-sw-dilated-conv",
     [](auto& g) {
       // The option has no effect on the layer that is added, which equals the one above.
       // ZunaGraph::Legalize passes the options on later, so it is enough to set them before that.
       g.options.softwareDilatedConv = true;
       return Convolve<qir::Conv2DLayer>(g, {1, 8, 8, 16}, 16,
                                         {3, 3, {1, 1}, {2, 2, 2, 2}, {2, 2}});
     }},
    {"DepthwiseConv2D, 1 channel to 8",
     [](auto& g) { return Convolve<qir::DepthwiseConv2DLayer>(g, {1, 8, 8, 1}, 8, {}); }},
    {"DepthwiseConv2D, 4 channels to 64",
     [](auto& g) { return Convolve<qir::DepthwiseConv2DLayer>(g, {1, 8, 8, 4}, 64, {}); }},
    {"GroupConv2D, 4 groups",
     [](auto& g) { return Convolve<qir::GroupConv2DLayer>(g, {1, 8, 8, 16}, 16, {}, 4); }},
    {"Conv3D 2 x 3 x 3", [](auto& g) { return Conv3D(g, 1); }},
    {"FullyConnected, 4 rows", [](auto& g) { return FullyConnected(g, 4); }},
    {"FullyConnected, 3 rows", [](auto& g) { return FullyConnected(g, 3); }},
    {"TransposeConv2D", TransposeConv2D},
    {"TransposeConv2D, --use-sw-deconv",
     [](auto& g) {
       g.options.softwareDeconv = true;
       return TransposeConv2D(g);
     }},

    // Pools
    {"MaxPool2D 2 x 2",
     [](auto& g) { return Pool<qir::MaxPool2DLayer>(g, {1, 8, 8, 16}, {2, 2, {2, 2}}); }},
    {"MaxPool2D 1 x 1, stride 2",
     [](auto& g) { return Pool<qir::MaxPool2DLayer>(g, {1, 8, 8, 16}, {1, 1, {2, 2}}); }},
    {"MaxPool2D 15 x 15",
     [](auto& g) { return Pool<qir::MaxPool2DLayer>(g, {1, 40, 40, 8}, {15, 15}); }},
    {"MaxPool2D 13 x 13, padding 6",
     [](auto& g) {
       // The padding keeps the extents, 13 + 12 - 13 + 1 = 13, so the window has many positions
       // although it is as large as the image.
       return Pool<qir::MaxPool2DLayer>(g, {1, 13, 13, 8}, {13, 13, {1, 1}, {6, 6, 6, 6}});
     }},
    {"MaxPool2D of a whole image",
     [](auto& g) { return Pool<qir::MaxPool2DLayer>(g, {1, 20, 20, 8}, {20, 20}); }},
    {"L2Pool2D 1 x 1, stride 2",
     [](auto& g) { return Pool<qir::L2Pool2DLayer>(g, {1, 8, 8, 16}, {1, 1, {2, 2}}); }},
    {"AvgPool2D of 300 images",
     [](auto& g) { return Pool<qir::AvgPool2DLayer>(g, {300, 2, 2, 4}, {2, 2}); }},

    {"MaxPool3D",
     [](auto& g) {
       return Make<qir::MaxPool3DLayer>(g, {1, 4, 8, 8, 3}, {1, 2, 4, 4, 3}, {}, NNSize3D{2, 2, 2},
                                        NNSize3D{2, 2, 2}, NNPadding3D{});
     }},
    {"MaxPool3D, 2 x 9 x 9, stride 2",
     [](auto& g) {
       // The result has (4 - 2) / 2 + 1 = 2 slices, and (11 - 9) / 2 + 1 = 2 rows and columns.
       return Make<qir::MaxPool3DLayer>(g, {1, 4, 11, 11, 3}, {1, 2, 2, 2, 3}, {},
                                        NNSize3D{2, 9, 9}, NNSize3D{2, 2, 2}, NNPadding3D{});
     }},
    {"AvgPool3D, padded, 300 images",
     [](auto& g) {
       // The 300 images are 3 batches of 100 slices. With one element of padding on every side,
       // the extents become 100 + 2 - 2 + 1 = 101, 4 + 2 - 3 + 1 = 4 and 4 + 2 - 2 + 1 = 5.
       return Make<qir::AvgPool3DLayer>(g, {3, 100, 4, 4, 2}, {3, 101, 4, 5, 2}, {},
                                        NNSize3D{2, 3, 2}, NNSize3D{1, 1, 1},
                                        NNPadding3D{1, 1, 1, 1, 1, 1});
     }},
    {"L2Pool3D",
     [](auto& g) {
       return Make<qir::L2Pool3DLayer>(g, {1, 4, 8, 8, 3}, {1, 2, 4, 4, 3}, {}, NNSize3D{2, 2, 2},
                                       NNSize3D{2, 2, 2}, NNPadding3D{});
     },
     2},

    {"AvgPool2D of 20 x 20 pixels, --cascaded-pooling=8",
     [](auto& g) {
       // This option is looked up among the parsed ones and has no field that is set here, so it
       // goes through the parser. The result is dereferenced at once, so the text must be a valid
       // option.
       g.options.parsed =
           *GlobalOptions().Parse(std::vector<std::string>{"", "--cascaded-pooling=8"});
       return Pool<qir::AvgPool2DLayer>(g, {1, 20, 20, 8}, {20, 20});
     }},

    // Movements
    {"Pad",
     [](auto& g) {
       // Pairs are the padding before and after an axis: the height becomes 1 + 4 + 2 = 7, and the
       // channels 1 + 8 = 9.
       return Make<qir::PadLayer>(g, {1, 4, 4, 8}, {1, 7, 4, 9},
                                  {g.MakePairs({0, 0, 1, 2, 0, 0, 1, 0})});
     }},
    {"Pad with a value",
     [](auto& g) {
       // The value has no dimensions. MakeConstant starts with sin(1), about 0.84, so the padding
       // can be told from zeros.
       return Make<qir::PadLayer>(g, {4, 8}, {7, 8},
                                  {g.MakePairs({1, 2, 0, 0}), g.MakeConstant({})});
     }},
    {"MirrorPad, reflected",
     [](auto& g) {
       // Reflection doesn't repeat the pixel at the edge, so 4 rows allow at most 3 rows of
       // padding, which is what the lower side has.
       return Make<qir::MirrorPadLayer>(g, {1, 4, 4, 8}, {1, 9, 6, 8},
                                        {g.MakePairs({0, 0, 2, 3, 1, 1, 0, 0})},
                                        qir::MirrorPadMode::kReflect);
     }},
    {"MirrorPad, symmetric",
     [](auto& g) {
       return Make<qir::MirrorPadLayer>(g, {1, 4, 4, 8}, {1, 9, 4, 8},
                                        {g.MakePairs({0, 0, 2, 3, 0, 0, 0, 0})},
                                        qir::MirrorPadMode::kSymmetric);
     }},
    {"BatchToSpace",
     [](auto& g) {
       return Make<qir::BatchToSpaceLayer>(g, {4, 2, 2, 8}, {1, 4, 4, 8},
                                           {g.MakeInts({2, 2}), g.MakePairs({0, 0, 0, 0})});
     }},
    {"BatchToSpace, cropped",
     [](auto& g) {
       // The 12 images make 12 / (2 * 3) = 2. Cropping then leaves 2 * 2 - 1 = 3 rows and 3 * 3 -
       // 2 - 3 = 4 columns.
       return Make<qir::BatchToSpaceLayer>(g, {12, 2, 3, 8}, {2, 3, 4, 8},
                                           {g.MakeInts({2, 3}), g.MakePairs({1, 0, 2, 3})});
     }},
    {"SpaceToBatch",
     [](auto& g) {
       return Make<qir::SpaceToBatchLayer>(g, {1, 4, 6, 8}, {4, 2, 3, 8},
                                           {g.MakeInts({2, 2}), g.MakePairs({0, 0, 0, 0})});
     }},
    {"SpaceToBatch, padded",
     [](auto& g) {
       // Padding comes before the division into blocks: (3 + 1) / 2 = 2 rows and (4 + 2) / 2 = 3
       // columns.
       return Make<qir::SpaceToBatchLayer>(g, {1, 3, 4, 8}, {4, 2, 3, 8},
                                           {g.MakeInts({2, 2}), g.MakePairs({1, 0, 0, 2})});
     }},
    {"DepthToSpace",
     [](auto& g) { return Make<qir::DepthToSpaceLayer>(g, {1, 3, 4, 16}, {1, 6, 8, 4}, {}, 2); }},
    {"SpaceToDepth",
     [](auto& g) { return Make<qir::SpaceToDepthLayer>(g, {1, 4, 6, 3}, {1, 2, 3, 12}, {}, 2); }},
    {"Pack",
     [](auto& g) {
       return Make<qir::PackLayer>(g, {2, 3}, {2, 3, 3}, {g.AddInput({2, 3}), g.AddInput({2, 3})},
                                   1u);
     }},
    {"Unpack", [](auto& g) { return Cut<qir::UnpackLayer>(g, {4, 3, 8}, {4, 8}, 3, 1u); }},
    {"Split", [](auto& g) { return Cut<qir::SplitLayer>(g, {1, 8, 12}, {1, 8, 4}, 3, 2u, true); }},
    {"Tile",
     [](auto& g) {
       return Make<qir::TileLayer>(g, {2, 3, 4}, {2, 15, 8}, {g.MakeInts({1, 5, 2})});
     }},
    {"Reverse",
     [](auto& g) {
       // Axis -2 counts from the end, and is axis 1 of the three.
       return Make<qir::ReverseLayer>(g, {5, 4, 8}, {5, 4, 8}, {g.MakeInts({0, -2})});
     }},
    {"Slice of two dimensions",
     [](auto& g) {
       // The operands are the start and the size, not the end: rows 2 to 4 and columns 5 to 8.
       return Make<qir::SliceLayer>(g, {5, 12}, {3, 4}, {g.MakeInts({2, 5}), g.MakeInts({3, 4})});
     }},
    {"StridedSlice, every second row",
     [](auto& g) {
       // The operands are the start and the stride, and the result's extents say where to stop:
       // rows 1, 3, 5 and 7, and columns 1 to 7.
       return Make<qir::StridedSliceLayer>(g, {1, 8, 8, 16}, {1, 4, 7, 16},
                                           {g.MakeInts({0, 1, 1, 0}), g.MakeInts({1, 2, 1, 1})});
     }},
    {"StridedSlice, every third channel of two dimensions",
     [](auto& g) {
       return Make<qir::StridedSliceLayer>(g, {10, 12}, {5, 4},
                                           {g.MakeInts({1, 0}), g.MakeInts({2, 3})});
     }},
    {"Transpose 0 2 1 3", [](auto& g) { return Transpose(g, {0, 2, 1, 3}); }},
    {"Transpose 1 0 2 3", [](auto& g) { return Transpose(g, {1, 0, 2, 3}); }},
    {"Transpose 2 3 0 1", [](auto& g) { return Transpose(g, {2, 3, 0, 1}); }},
    {"Transpose 3 0 1 2", [](auto& g) { return Transpose(g, {3, 0, 1, 2}); }},
    {"Reshape from 8 channels to 2",
     [](auto& g) {
       // The ReLU reads the reshaped tensor, so that the new extents matter to a computation.
       // `template` is needed here and below because the type of `g` is a template parameter of
       // the lambda.
       return g.template Add<qir::ReLULayer>(
           {Make<qir::ReshapeLayer>(g, {1, 4, 4, 8}, {1, 8, 8, 2})});
     }},

    // Two operands
    {"Add of equal extents",
     [](auto& g) { return Combine<qir::ElementWiseAddLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}); }},
    {"Add of a computed value for each channel",
     [](auto& g) { return Combine<qir::ElementWiseAddLayer>(g, {1, 4, 4, 8}, {8}); }},
    {"Sub from a single computed value",
     [](auto& g) { return Combine<qir::ElementWiseSubLayer>(g, {1, 1, 1, 1}, {1, 2, 2, 16}); }},
    {"Add of [2, 3, 4, 5] and [1, 1, 4, 5]",
     [](auto& g) { return Combine<qir::ElementWiseAddLayer>(g, {2, 3, 4, 5}, {1, 1, 4, 5}); }},
    {"Max with a constant",
     [](auto& g) {
       return Make<qir::ElementWiseMaxLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8},
                                             {g.MakeConstant({1}, 0.5f)});
     }},
    {"Sub of constants for each channel",
     [](auto& g) {
       return Make<qir::ElementWiseSubLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8},
                                             {g.MakeConstant({8}, 0.1f)});
     }},
    {"Div by a constant",
     [](auto& g) {
       // The divisor is 0.5 * sin(1), about 0.42, so this multiplies by about 2.4.
       return Make<qir::ElementWiseDivLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8},
                                             {g.MakeConstant({1}, 0.5f)});
     },
     2},
    {"SquaredDifference",
     [](auto& g) {
       // The largest result is (1 - (-1))^2 = 4.
       return Combine<qir::SquaredDifferenceLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}, 4);
     }},

    // Whole rows
    {"SoftMax over 10 classes",
     [](auto& g) { return Make<qir::SoftMaxLayer>(g, {3, 10}, {3, 10}, {}, 1.0f, 1u); }},
    {"SoftMax over 1001 classes, beta 0.5",
     [](auto& g) { return Make<qir::SoftMaxLayer>(g, {1, 1001}, {1, 1001}, {}, 0.5f, 1u); }},
    {"LayerNorm",
     [](auto& g) {
       // Normalised numbers can be well above 1, so the result needs a wider range than Make would
       // give it.
       return g.template Add<qir::LayerNormLayer>(
           g.Type({2, 5, 16}, 4),
           {g.AddInput({2, 5, 16}), g.MakeConstant({16}), g.MakeConstant({16})}, -1, -1);
     }},
    {"InstanceNorm",
     [](auto& g) {
       return g.template Add<qir::InstanceNormLayer>(
           g.Type({2, 6, 6, 8}, 4),
           {g.AddInput({2, 6, 6, 8}), g.MakeConstant({8}), g.MakeConstant({8})}, 0.01f);
     }},

    {"QLSTM", [](auto& g) { return QLSTM(g, 0.005f); }, 2},
    {"QLSTM with large weights", [](auto& g) { return QLSTM(g, 0.05f); }, 4},
    {"QLSTM with a gate of another scale",
     [](auto& g) {
       Tensor* state = QLSTM(g, 0.005f);
       // Operand 3 is the third of the four weights for the input. Its stored bytes stay as they
       // are, so the doubled scale doubles its real numbers, from at most 0.5 to at most 1. The
       // check is needed because QLSTM returns nullptr for other types.
       if (state) state->GetProducer()->GetInput(3)->shape.quant = qir::QuantInfo(0.01f, 120);
       return state;
     }},

    // Conversions
    {"Quantize of two dimensions",
     [](auto& g) -> Tensor* {
       // The lambda declares its return type, since nullptr and the result of Add would otherwise
       // give it two different ones.
       if (!IsQuantized(g.type)) return nullptr;
       return g.template Add<qir::QuantizeLayer>(g.Type({4, 10}),
                                                 {g.AddInput({DataType::Float16, {4, 10}})});
     }},
    {"Dequantize",
     [](auto& g) -> Tensor* {
       if (!IsQuantized(g.type)) return nullptr;
       return g.template Add<qir::DequantizeLayer>({DataType::Float16, {1, 4, 4, 8}},
                                                   {g.AddInput({1, 4, 4, 8})});
     }},
    {"Dequantize of 512 channels",
     [](auto& g) -> Tensor* {
       if (!IsQuantized(g.type)) return nullptr;
       return g.template Add<qir::DequantizeLayer>({DataType::Float16, {1, 2, 2, 512}},
                                                   {g.AddInput({1, 2, 2, 512})});
     }},
    {"Requantize from Int8",
     [](auto& g) -> Tensor* {
       if (!IsQuantized(g.type)) return nullptr;
       // The operand's type reaches from (-128 - 7) * 0.01 = -1.35 to 1.2, beyond what the result
       // can hold, so numbers near the ends have to be clamped.
       return g.template Add<qir::RequantizeLayer>(
           g.Type({1, 4, 4, 8}), {g.AddInput({DataType::Int8Asymmetric, {1, 4, 4, 8}, 0.01f, 7})});
     }},

    // Arithmetic
    {"Mean of an image",
     [](auto& g) {
       return Make<qir::MeanLayer>(g, {1, 7, 7, 16}, {1, 1, 1, 16}, {g.MakeInts({1, 2})}, true);
     }},
    {"Mean of two images, without their dimensions",
     [](auto& g) {
       return Make<qir::MeanLayer>(g, {2, 7, 7, 8}, {2, 8}, {g.MakeInts({1, 2})}, false);
     }},
    {"Mean of channels",
     [](auto& g) { return Make<qir::MeanLayer>(g, {2, 10}, {2}, {g.MakeInts({1})}, false); }},
    {"Mean of 128 x 96 pixels",
     [](auto& g) {
       return Make<qir::MeanLayer>(g, {1, 128, 96, 8}, {1, 1, 1, 8}, {g.MakeInts({2, 1})}, true);
     }},
    {"ReduceMax",
     [](auto& g) {
       // Axis -1 is axis 3, so the axes 0 and 2 remain, with the extents 2 and 5.
       return Make<qir::ReduceMaxLayer>(g, {2, 4, 5, 8}, {2, 5}, {g.MakeInts({-1, 1})}, false);
     }},
    {"ReduceMin",
     [](auto& g) {
       return Make<qir::ReduceMinLayer>(g, {4, 5, 8}, {1, 5, 8}, {g.MakeInts({0})}, true);
     }},
    {"Sum of pixels",
     [](auto& g) {
       // A sum of 49 pixels could reach 49. The range of 16 trades that extreme for finer steps.
       return g.template Add<qir::SumLayer>(g.Type({2, 8}, 16),
                                            {g.AddInput({2, 7, 7, 8}), g.MakeInts({1, 2})}, false);
     },
     2},
    {"Sum of two channels and images",
     [](auto& g) {
       return g.template Add<qir::SumLayer>(g.Type({1, 4, 5, 1}, 8),
                                            {g.AddInput({2, 4, 5, 8}), g.MakeInts({0, 3})}, true);
     },
     2},
    {"Pow 2",
     [](auto& g) {
       // The exponent's shape is made without ZunaGraph::Type, whose default range ends at 1: in
       // UInt8, a 2 would be stored as 2 * 120 + 125 = 365, which doesn't fit.
       return Make<qir::PowLayer>(
           g, {1, 4, 4, 8}, {1, 4, 4, 8},
           {g.MakeConstant(qir::Shape(g.type, {1}), [](size_t) { return 2; })});
     }},
    {"Pow 7",
     [](auto& g) {
       return Make<qir::PowLayer>(
           g, {1, 4, 4, 8}, {1, 4, 4, 8},
           {g.MakeConstant(qir::Shape(g.type, {1}), [](size_t) { return 7; })});
     }},
    {"HardSwish", [](auto& g) { return Make<qir::HardSwishLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}); }},
    {"Square", [](auto& g) { return Make<qir::SquareLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}); }},
    {"PRelu with slopes of four dimensions",
     [](auto& g) {
       return Make<qir::PReluLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}, {g.MakeConstant({1, 1, 1, 8})});
     }},
    {"ChannelWiseMul by one number",
     [](auto& g) {
       return Make<qir::ChannelWiseMulLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}, {g.MakeConstant({1})});
     }},
    {"Resize",
     [](auto& g) {
       return Make<qir::ResizeLayer>(g, {1, 4, 4, 8}, {1, 8, 12, 8}, {}, qir::ResizeMode::kBilinear,
                                     false, false);
     }},
};

}  // namespace zuna_layers
using zuna_layers::kLayers;

// A generation of ZUNA: the target that networks are compiled for, and its name in the tables.
struct ZunaGeneration {
  compiler::TargetId::Kind target;
  const char* name;
};
constexpr ZunaGeneration kZunaGenerations[] = {{compiler::TargetId::ZUNA_1_5, "1.5"},
                                               {compiler::TargetId::ZUNA_1_7, "1.7"},
                                               {compiler::TargetId::ZUNA_2_0, "2.0"},
                                               {compiler::TargetId::ZUNA_2_1, "2.1"}};

// Returns the generations above and ZUNA 3.0, which has a compiler of its own.
inline std::vector<ZunaGeneration> AllZunaGenerations() {
  // The order matters: ExpectLayerTable lists generations in the order in which it meets them.
  std::vector<ZunaGeneration> all(std::begin(kZunaGenerations), std::end(kZunaGenerations));
  all.push_back({compiler::TargetId::ZUNA_3_0, "3.0"});
  return all;
}

// Expects `file` to have what `describe` returns for each layer, generation and element type. That
// is a line of text, or std::nullopt if the layer can't have the type. Types and generations with
// the same text share a line: "Float16, UInt8: ReLU".
using DescribeLayer = std::function<std::optional<std::string>(const ZunaLayer&, qir::DataType,
                                                               compiler::TargetId::Kind)>;
// Texts are merged twice: first the element types within a generation, then the generations of a
// layer. Because the second step compares finished texts, generations share an entry if they agree
// for all types.
inline void ExpectLayerTable(const std::string& file, const DescribeLayer& describe) {
  using compiler::TargetId;
  using qir::DataType;
  using Cases = std::vector<std::pair<std::string, std::string>>;
  // Adds a case, or only its name if there is one with the same text.
  const auto note = [](Cases& cases, const std::string& name, const std::string& text) {
    // The search keeps the order of first appearance. If 1.5, 1.7 and 2.1 agree but 2.0 differs,
    // the names become "1.5, 1.7, 2.1" and then "2.0".
    const auto known = llvm::find_if(cases, [&](const auto& c) { return c.second == text; });
    if (known == cases.end()) {
      cases.emplace_back(name, text);
    } else {
      known->first += ", " + name;
    }
  };

  std::vector<Cases> table(std::size(kLayers));
  for (const ZunaGeneration& generation : AllZunaGenerations()) {
    for (size_t i = 0; i < std::size(kLayers); ++i) {
      // Adds the name of the layer to the message of any failure inside `describe`.
      SCOPED_TRACE(kLayers[i].name);
      Cases types;
      for (DataType type : {DataType::Float16, DataType::UInt8Asymmetric, DataType::Int8Asymmetric,
                            DataType::Int16Symmetric}) {
        const auto line = describe(kLayers[i], type, generation.target);
        // A fatal failure ends just the function in which it occurs, so it must be checked here.
        // Returning also avoids a comparison of an incomplete table with the file.
        if (testing::Test::HasFatalFailure()) return;
        if (line) note(types, std::string(GetBaseTypeName(type)), *line);
      }
      std::string text;
      for (const auto& [names, line] : types) {
        // Names are left out if there is a single text, even if it doesn't hold for all types: a
        // layer that exists in UInt8 alone, such as QLSTM, gets a line without a name.
        text += "    " + (types.size() == 1 ? "" : names + ": ") + line + "\n";
      }
      // If no type can have the layer, the text is empty, and is noted like any other.
      note(table[i], generation.name, text);
    }
  }

  std::ostringstream text;
  for (size_t i = 0; i < std::size(kLayers); ++i) {
    text << kLayers[i].name << "\n";
    for (const auto& [generations, lines] : table[i]) {
      // The heading is dropped if all generations have the same text, so a layer without headings
      // behaves alike everywhere.
      if (table[i].size() != 1) text << "  ZUNA " << generations << "\n";
      text << lines;
    }
  }
  ExpectText(text.str(), file);
}

}  // namespace quiren::test
