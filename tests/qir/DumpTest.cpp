#include <gmock/gmock.h>

#include <regex>
#include <sstream>

#include "qir/Dump.h"
#include "qir/GraphBuilder.h"

namespace quiren::qir {
namespace {

using testing::HasSubstr;

// Returns the link of the network's input or output with this number.
IOLink MakeLink(uint32_t number) { return {number, /*linkId=*/0, /*frontend=*/true}; }

// Returns what a function such as PrintConstantValues prints for `value`.
template <typename T>
std::string PrintToText(std::ostream& (*print)(std::ostream&, const T&), const T& value) {
  std::ostringstream os;
  print(os, value);
  return os.str();
}

std::string PrintLayer(const Layer& layer) { return PrintToText(PrintLayerAttributes, layer); }

// Returns the text without the ids of tensors, which differ from run to run.
std::string RemoveIds(const std::string& text) {
  return std::regex_replace(text, std::regex("TensorId: [0-9]+"), "TensorId: #");
}

// A quantised convolution without a bias was made for the operation 12, "conv_3". The ReLU behind
// it belongs to no operation.
TEST(Dump, ListsTheLayersOfAGraphWithAllTheirProperties) {
  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  Tensor* x = graph.AddInput({DataType::UInt8Asymmetric, {1, 56, 56, 3}, 0.5f, 128}, MakeLink(0));
  GraphBuilder builder(graph);
  builder.origin = context.CreateOrigin(12, "conv_3");
  const std::vector<float> scales{0.5f, 0.25f};
  Tensor* filter =
      context.CreateTensor({DataType::Int8Symmetric, {2, 3, 3, 3}, QuantInfo(scales, {})});
  Tensor* bias = context.CreateInvalidTensor();
  const Shape result(DataType::UInt8Asymmetric, {1, 56, 56, 2}, 0.5f, 128);
  auto* conv = builder.Create<Conv2DLayer>(result, {x, filter, bias}, /*stride=*/NNSize{1, 1},
                                           NNPadding{1, 1, 1, 1}, /*dilationRate=*/NNSize{1, 1});
  builder.origin = context.CreateOrigin(LayerOrigin::kUnknown, "");
  auto* relu = builder.Create<ReLULayer>(result, {conv->GetOutput()});
  graph.AddOutput(relu->GetOutput(), MakeLink(0));

  std::ostringstream os;
  PrintGraphLayers(graph, os);
  EXPECT_EQ(RemoveIds(os.str()), R"(QIR[0]: Conv2DLayer<12>{conv_3}
  input ->
            [Input:0 TensorId: #]
            UInt8-Asymmetric<1 x 56 x 56 x 3> scale:0.5 offset:128

            [Auxiliary TensorId: #]
            Int8-Symmetric<2 x 3 x 3 x 3>
            Per-channel Scale:0.5,0.25 offset:0

            [Invalid TensorId: #]
            <invalid>

  output ->
            [Conv2DLayer<12>{conv_3}:0 TensorId: #]
            UInt8-Asymmetric<1 x 56 x 56 x 2> scale:0.5 offset:128

  stride: (W:1, H:1)
  padding: (T:1, R:1, B:1, L:1)
  dilationRate: (W:1, H:1)

QIR[1]: ReLULayer<Unknown>
  input ->
            [Conv2DLayer<12>{conv_3}:0 TensorId: #]
            UInt8-Asymmetric<1 x 56 x 56 x 2> scale:0.5 offset:128

  output ->
            [ReLULayer<Unknown>:0 TensorId: #]
            UInt8-Asymmetric<1 x 56 x 56 x 2> scale:0.5 offset:128


QIR[2]: OutputLayer
  input ->
            [ReLULayer<Unknown>:0 TensorId: #]
            UInt8-Asymmetric<1 x 56 x 56 x 2> scale:0.5 offset:128

  IO index: 0

)");
}

// Of the integers, only those of the type Int8 are printed with a sign. All others are printed as
// unsigned numbers, even if their type is signed. The lowest byte of a word is the first element.
TEST(Dump, ConstantsShowTheirValues) {
  Context context;
  const struct {
    DataType type;
    std::vector<int32_t> words;  // the memory, four bytes each
    const char* text;
  } cases[] = {
      {DataType::Int32, {-1}, "[4294967295 ]"},
      {DataType::Int8, {0x017F80FF}, "[-1 -128 127 1 ]"},
      {DataType::Int8Asymmetric, {0x017F80FF}, "[255 128 127 1 ]"},
      {DataType::Float16, {0x3C00C000}, "[-2 1 ]"},
      {DataType::Float32, {0x3F000000}, "[0.5 ]"},
  };
  for (const auto& c : cases) {
    const uint32_t count = 4 * c.words.size() / GetDataTypeSize(c.type);
    EXPECT_EQ(PrintToText(PrintConstantValues,
                          *context.CreateConstant({c.type, {count}}, c.words.data())),
              c.text);
  }
}

TEST(Dump, ShowsTheBoxesOfACropUnlessTheirDataIsMissing) {
  Context context;
  Tensor* image = context.CreateTensor({DataType::Float32, {1, 4, 4, 1}});
  const float boxes[] = {0, 0, 1, 1, 0, 0.5f, 1, 1};  // two boxes with four coordinates each
  const int32_t indexes[] = {0, 0};                   // both boxes are in image 0
  const Shape result(DataType::Float32, {2, 2, 2, 1});
  auto crop = context.CreateLayer<CropAndResizeLayer>(
      result,
      {image, context.CreateConstant({DataType::Float32, {2, 4}}, boxes),
       context.CreateConstant({DataType::Int32, {2}}, indexes)},
      /*extrapolationValue=*/0.0f, ResizeMode::kNearest);
  // The list of boxes always ends with an empty one.
  EXPECT_THAT(PrintLayer(*crop), HasSubstr("  mode -> NEAREST\n  number of boxes: 2\n"
                                           "  box: [[ 0 0 1 1 ], [0 0.5 1 1 ], []]\n"
                                           "  box index: [ 0 0 ]\n"));

  // The constants of a restored network have no data.
  for (uint32_t operand : {1, 2}) static_cast<Constant*>(crop->GetInput(operand))->data = nullptr;
  EXPECT_THAT(PrintLayer(*crop), Not(HasSubstr("box")));
}

// The label of a composite names its layers, here none at first and then a ReLU and a tanh. All
// were made for the operation 7. PrintLayerAttributes also prints each of these layers.
TEST(Dump, ACompositeListsItsLayers) {
  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder(graph);
  builder.origin = context.CreateOrigin(7, "");
  auto* composite = builder.Create<CompositeLayer>({}, {});
  EXPECT_EQ(GetLayerLabel(*composite), "CompositeLayer<7>:");
  GraphBuilder inside(context, composite->layers, builder.origin);
  const Shape shape(DataType::Float32, {4});
  Tensor* x = context.CreateTensor(shape);
  inside.Create<TanhLayer>(shape, {inside.Create<ReLULayer>(shape, {x})->GetOutput()});
  EXPECT_EQ(GetLayerLabel(*composite), "CompositeLayer<7>: ReLULayer<7> TanhLayer<7>");
  EXPECT_THAT(PrintLayer(*composite), HasSubstr("QIR[1]: TanhLayer<7>"));
}

// LayerKinds.def has a line LAYER(...) for each kind of layer. The macro makes a layer of this
// kind, and expects the same text, with the name of the kind, for the layer and its clone.
// Custom, composite, output and unknown layers are left out, since they can't be cloned.
TEST(Dump, PrintsEveryKindOfLayerLikeItsClone) {
  Context context;
  std::vector<uint8_t> data(4 * 4 * 4);
  Constant* operand = context.CreateConstant({DataType::Int32, {1, 4, 1, 4}}, data.data());
#define LAYER(id, name, family, inputs, results, params)                                     \
  if constexpr (!std::is_base_of_v<CustomBase, name> &&                                      \
                LayerKind::name != LayerKind::OutputLayer &&                                 \
                LayerKind::name != LayerKind::CompositeLayer &&                              \
                LayerKind::name != LayerKind::UnknownLayer) {                                \
    std::vector<Tensor*> operands(inputs == kAnyNumber ? 2 : inputs, operand);               \
    std::vector<Shape> shapes(results == kAnyNumber ? 2 : results, operand->shape);          \
    auto layer = context.CreateLayer<name>(shapes, operands);                                \
    EXPECT_EQ(RemoveIds(PrintLayer(*layer)), RemoveIds(PrintLayer(*context.Clone(*layer)))); \
    EXPECT_THAT(PrintLayer(*layer), HasSubstr(#name));                                       \
  }
#include "qir/LayerKinds.def"
}

}  // namespace
}  // namespace quiren::qir
