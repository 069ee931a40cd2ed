#include <gmock/gmock.h>

#include "compiler/CompilerOptions.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/QirConverter.h"
#include "tests/support/EveryLayer.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/LayerText.h"

namespace quiren::kipu {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class OpDescriptionTest : public testing::Test {
 protected:
  template <typename T>
  T* Make(const std::string& text) {
    return test::MakeLayer<T>(builder, text);
  }
  // Describes how a layer is described to the operation libraries, such as "45(32) 11[1 9] 4c[2] ->
  // 11[1 4]". These are the operation's type, the kind of its parameters, and for each tensor the
  // code of its type with its extents. "c" stands for a constant, "i" for an input of the graph,
  // and "_" for an operand that is left out. Returns "no" if the layer can't be described.
  //
  // The numbers are values of op::Type, params::Kind and DataType. Of the data types, 4 is kInt32,
  // 8 is kUInt32, and 11 is kFloat32.
  std::string Describe(const qir::Layer& layer) {
    KipuOpDesc description;
    const bool isConverted = ConvertLayer(context, layer, description);
    EXPECT_EQ(description.layer, &layer);
    EXPECT_EQ(description.type >= 0, isConverted);
    if (!isConverted) return "no";
    std::string text = std::to_string(description.type);
    if (description.parameters) text += fmt::format("({})", description.parameters->kind);
    if (!description.name.empty()) text += " " + description.name;
    const auto add = [&](const std::vector<KipuTensorDesc>& tensors) {
      for (const KipuTensorDesc& tensor : tensors) {
        if (tensor.type == DataType::kInvalid) {
          text += " _";
          continue;
        }
        const char* role = tensor.role == Role::kConstant     ? "c"
                           : tensor.role == Role::kGraphInput ? "i"
                                                              : "";
        text += fmt::format(" {}{}[{}]", static_cast<int>(tensor.type), role,
                            JoinInts(tensor.dimensions));
      }
    };
    add(description.inputs);
    text += " ->";
    add(description.outputs);
    return text;
  }
  qir::Tensor* Input(const qir::Shape& shape) { return context.CreateInput(shape, {}); }
  // Appends a layer with one result, which has the shape `result`.
  template <typename T, typename... Parameters>
  T* Add(const std::vector<qir::Tensor*>& inputs, const qir::Shape& result,
         Parameters... parameters) {
    return builder.Create<T>({result}, inputs, std::move(parameters)...);
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder{graph};
  const qir::Shape floats{qir::DataType::Float32, {1, 4, 4, 8}};
};

template <typename T>
const T& GetParameters(const KipuOpDesc& description) {
  return static_cast<const T&>(*description.parameters);
}

std::string ToText(uint32_t number) { return std::to_string(number); }
std::string ToText(int32_t number) { return std::to_string(number); }
std::string ToText(float number) { return fmt::format("{}", number); }
std::string ToText(bool value) { return value ? "true" : "false"; }
std::string ToText(const Size2D& size) { return fmt::format("{}x{}", size.width, size.height); }
std::string ToText(const Shape& shape) { return "[" + JoinInts(shape) + "]"; }
std::string ToText(const Borders& borders) { return "(" + JoinPairs(borders) + ")"; }
template <typename T>
  requires std::is_enum_v<T>
std::string ToText(T value) {
  return std::to_string(static_cast<uint32_t>(value));
}

// Lists the values of all parameters, in the order of their declaration.
std::string ToText(const KipuOpParams& parameters) {
  const auto list = [&]<typename Params, typename... T>(T Params::*... fields) {
    std::string text;
    ((text += " " + ToText(static_cast<const Params&>(parameters).*fields)), ...);
    return text;
  };
  switch (parameters.kind) {
    using C = ConvolutionParams;
    using P = PoolParams;
    using N = BoxNmsLimitParams;
    using L = QLSTMV2Params;
    using G = GenerateProposalsParams;
    case params::kConv2D:
    case params::kDepthwiseConv2D:
    case params::kTransposeConv2D:
      return list(&C::padding, &C::stride, &C::dilation, &C::depthMultiplier, &C::activation);
    case params::kPool2D:
      return list(&P::padding, &P::stride, &P::window, &P::activation);
    case params::kFullyConnected:
    case params::kAdd:
    case params::kMul:
    case params::kSub:
    case params::kDiv:
      return list(&ActivationParams::activation);
    case params::kSoftMax:
    case params::kLogSoftMax:
      return list(&SoftMaxParams::beta, &SoftMaxParams::axis);
    case params::kConcat:
      return list(&ConcatParams::axis, &ConcatParams::activation);
    case params::kLRN:
      return list(&LRNParams::radius, &LRNParams::bias, &LRNParams::alpha, &LRNParams::beta);
    case params::kResize:
      return list(&ResizeParams::alignCorners);
    case params::kReshape:
      return list(&ReshapeParams::dimensions);
    case params::kSpaceToDepth:
    case params::kDepthToSpace:
      return list(&BlockParams::blockSize);
    case params::kGather:
      return list(&GatherParams::axis);
    case params::kReduce:
      return list(&ReduceParams::keepDims);
    case params::kSplit:
      return list(&SplitParams::outputCount);
    case params::kCast:
      return list(&CastParams::input, &CastParams::output);
    case params::kBatchMatMul:
      return list(&BatchMatMulParams::transposesFirst, &BatchMatMulParams::transposesSecond);
    case params::kChannelShuffle:
      return list(&ChannelShuffleParams::numGroups, &ChannelShuffleParams::axis);
    case params::kRoiAlign:
      return list(&RoiAlignParams::heightRatio, &RoiAlignParams::widthRatio,
                  &RoiAlignParams::samplingHeight, &RoiAlignParams::samplingWidth);
    case params::kBoxNmsLimit:
      return list(&N::scoreThreshold, &N::maxNumBox, &N::kernelKind, &N::IoUThreshold, &N::sigma,
                  &N::nmsScoreThreshold);
    case params::kQLSTMV2:
      return list(&L::cellClip, &L::projectionClip, &L::scaleInputGate, &L::scaleForgetGate,
                  &L::scaleCellGate, &L::scaleOutputGate, &L::zeroPointHiddenState,
                  &L::scaleHiddenState, &L::selfUpdate);
    case params::kGenerateProposals:
      return list(&G::spatialHeight, &G::spatialWidth, &G::preNMSTopN, &G::postNMSTopN,
                  &G::iouThreshold, &G::minSize);
    case params::kCropAndResize:
      return list(&CropAndResizeParams::extrapolationValue, &CropAndResizeParams::method);
    default:
      return "";
  }
}

// The file Descriptions.txt has a line for each layer of AddEveryLayer() that can be described,
// such as:
//   SoftMaxLayer: 25(9) 4.5 1
// These are the operation's type, the kind of its parameters, and the value of each parameter, here
// beta and axis.
TEST_F(OpDescriptionTest, DescriptionsAreThoseInTheFile) {
  std::ostringstream text;
  test::AddEveryLayer(graph, *graph.AddInput({qir::DataType::Float16, {1, 2, 4, 4}}, {}));
  KipuOpDesc description;
  for (const qir::Layer& layer : graph) {
    if (!ConvertLayer(context, layer, description)) continue;
    text << layer.GetKindName() << ": " << description.type;
    if (description.parameters) {
      text << fmt::format("({}){}", description.parameters->kind, ToText(*description.parameters));
    }
    text << "\n";
  }

  // Add a line with the code of each type that an operand can have, such as "Int8: 2".
  for (const auto type : {qir::DataType::Boolean, qir::DataType::Int8, qir::DataType::Int16,
                          qir::DataType::Int32, qir::DataType::UInt8, qir::DataType::UInt16,
                          qir::DataType::UInt32, qir::DataType::Float16, qir::DataType::Float32}) {
    ASSERT_TRUE(
        ConvertLayer(context, *Add<qir::ReLULayer>({Input({type, {}})}, floats), description));
    text << qir::GetBaseTypeName(type) << ": " << ToText(description.inputs[0].type) << "\n";
  }
  test::ExpectText(text.str(), QUIREN_TEST_DATA "/Descriptions.txt");
}

TEST_F(OpDescriptionTest, LayersAreDescribedWithTheirOperands) {
  using namespace qir;  // NOLINT: all of it is about layers
  qir::Tensor* x = Input(floats);
  const qir::Shape scalar{qir::DataType::Int32, {}};
  const int32_t begin[] = {0, 1, 1, 0}, strides[] = {1, 2, 2, 1};
  const auto numbers = [&](llvm::ArrayRef<int32_t> values) {
    return context.CreateConstant<int32_t>({qir::DataType::Int32, {4}}, values);
  };
  EXPECT_EQ(Describe(*Add<ReLULayer>({x}, floats)), "19 11i[1 4 4 8] -> 11[1 4 4 8]");
  EXPECT_EQ(Describe(*Add<ReLULayer>({Input(scalar)}, scalar)), "19 4i[1] -> 4[1]");
  // The third operand of a PadLayer, the value of the padding, is optional.
  EXPECT_EQ(Describe(*Add<PadLayer>({x, numbers(begin)}, floats)),
            "34(22) 11i[1 4 4 8] 4c[4] _ -> 11[1 4 4 8]");

  // The axis is a parameter of the layer, but an operand of the KIPU's operation.
  KipuOpDesc description;
  const auto* argMax = Add<ArgMaxLayer>({x}, {qir::DataType::Int32, {1, 4, 4}}, /*axis=*/3u);
  EXPECT_EQ(Describe(*argMax), "56 11i[1 4 4 8] 8c[1] -> 4[1 4 4]");
  ASSERT_TRUE(ConvertLayer(context, *argMax, description));
  EXPECT_EQ(*static_cast<const uint32_t*>(description.inputs[1].data), 3);

  // The layer has the operands data, begin and stride. The KIPU's operation also needs the end, as
  // its third operand. For each axis, this is begin + extent of the result * stride:
  // 0 + 1 * 1, 1 + 4 * 2, 1 + 4 * 2, 0 + 8 * 1.
  auto* slice = Add<StridedSliceLayer>({x, numbers(begin), numbers(strides)}, floats);
  EXPECT_EQ(Describe(*slice), "45(32) 11i[1 4 4 8] 4c[4] 4c[4] 4c[4] -> 11[1 4 4 8]");
  ASSERT_TRUE(ConvertLayer(context, *slice, description));
  const auto* end = static_cast<const int32_t*>(description.inputs[2].data);
  EXPECT_THAT(std::vector(end, end + 4), ElementsAre(1, 9, 9, 8));
  EXPECT_EQ(description.inputs[3].data, AsConstant(slice->GetInput(2))->data);

  // If the begin, which is operand 1, isn't constant, the end can't be computed.
  slice->SetInput(1, x);
  EXPECT_EQ(Describe(*slice), "no");
}

TEST_F(OpDescriptionTest, LayersThatCantBeDescribedAreRefused) {
  using namespace qir;  // NOLINT: all of it is about layers
  qir::Tensor* x = Input(floats);

  // A resize must be bilinear, and can't have half-pixel centres.
  const auto resize = [&](ResizeMode mode, bool halfPixelCenters) {
    return Describe(*Add<ResizeLayer>({x}, floats, mode, /*alignCorners=*/true, halfPixelCenters));
  };
  EXPECT_EQ(resize(ResizeMode::kBilinear, /*halfPixelCenters=*/false),
            "23(15) 11i[1 4 4 8] -> 11[1 4 4 8]");
  EXPECT_EQ(resize(ResizeMode::kBilinear, /*halfPixelCenters=*/true), "no");
  EXPECT_EQ(resize(ResizeMode::kNearest, /*halfPixelCenters=*/false), "no");

  // A description lists the operands in the order of the layer's inputs. So it can't express that
  // the first input is subtracted from the second one.
  auto* difference = Add<ElementWiseSubLayer>({x, x}, floats);
  std::swap(difference->firstOperand, difference->secondOperand);
  EXPECT_EQ(Describe(*difference), "no");

  // A transposed convolution can't have a dilation.
  qir::Tensor* filter = context.CreateFilledConstant({qir::DataType::Float32, {8, 3, 3, 8}}, 1);
  for (const uint32_t dilation : {1, 2}) {
    const auto* layer =
        Add<TransposeConv2DLayer>({x, filter, nullptr}, floats, /*stride=*/NNSize{1, 1},
                                  NNPadding{}, /*dilationRate=*/NNSize{dilation, 1});
    EXPECT_EQ(Describe(*layer) == "no", dilation == 2);
  }

  // A BackendCustomLayer names the accelerator that it is made for. For the KIPU, this is "vpu".
  const auto custom = [&](const char* target) {
    return Describe(*Add<BackendCustomLayer>(
        {x}, floats, /*opName=*/std::string("mine"), /*vendorName=*/std::string(),
        /*targetName=*/std::string(target), /*customData=*/std::vector<uint8_t>()));
  };
  EXPECT_EQ(custom("vpu"), "32 mine 11i[1 4 4 8] -> 11[1 4 4 8]");
  EXPECT_EQ(custom("gpu"), "no");

  // The first three of these layers are refused with a message in the log.
  host::TakeLogRecords();
  // The mode 2 is neither bilinear nor nearest.
  EXPECT_EQ(Describe(*Add<CropAndResizeLayer>({x, x, x}, floats, /*extrapolationValue=*/0.5f,
                                              ResizeMode{2})),
            "no");
  // The KIPU's cast doesn't support UInt16, and no operation supports Int64.
  EXPECT_EQ(Describe(*Add<CastLayer>({x}, {qir::DataType::UInt16, {1}})), "no");
  EXPECT_EQ(Describe(*Add<ReLULayer>({Input({qir::DataType::Int64, {1}})}, floats)), "no");
  // The operand is neither an input of the graph, nor a constant, nor the result of a layer.
  EXPECT_EQ(Describe(*Add<ReLULayer>({context.CreateTensor(floats)}, floats)), "no");
  // The KIPU has no operation for this kind of layer.
  EXPECT_EQ(Describe(*Add<ClipLayer>({x}, floats)), "no");
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("INFO: QirConverter::CropAndResizeLayer: Unsupport Mode:2",
                          "INFO: QirConverter::CastLayer Not expected output type:23",
                          "INFO: GetTensorType: Unknown data type: 15"));
}

TEST_F(OpDescriptionTest, AnActivationIsDescribedWithTheLayerBeforeIt) {
  using namespace qir;  // NOLINT: all of it is about layers
  // Returns a CompositeLayer that consists of a layer of the type First and of layers of the types
  // Others, each of which reads the result of the one before.
  const auto fuse = [&]<typename First, typename... Others>(std::type_identity<First>,
                                                            std::type_identity<Others>...) {
    auto* composite = builder.Create<CompositeLayer>({}, {});
    GraphBuilder inner(context, composite->layers);
    qir::Tensor *x = Input(floats), *last;
    if constexpr (std::is_same_v<First, Conv2DLayer>) {
      qir::Tensor* filter = context.CreateFilledConstant({qir::DataType::Float32, {8, 1, 1, 8}}, 1);
      last = inner
                 .Create<First>({floats}, {x, filter, nullptr},
                                /*stride=*/NNSize{.width = 2, .height = 1},
                                NNPadding{.top = 1, .right = 2, .bottom = 3, .left = 4},
                                /*dilationRate=*/NNSize{1, 1})
                 ->GetOutput();
    } else {
      last = inner.Create<First>({floats}, {x, x})->GetOutput();
    }
    ((last = inner.Create<Others>({floats}, {last})->GetOutput()), ...);
    return composite;
  };

  // A convolution and a ReLU6 are described as one operation: a convolution with an activation.
  constexpr std::type_identity<Conv2DLayer> kConvolution;
  const auto* layer = fuse(kConvolution, std::type_identity<ReLU6Layer>());
  EXPECT_EQ(Describe(*layer), "3(1) 11i[1 4 4 8] 11c[8 1 1 8] _ -> 11[1 4 4 8]");
  KipuOpDesc description;
  ASSERT_TRUE(ConvertLayer(context, *layer, description));
  const auto& parameters = GetParameters<ConvolutionParams>(description);
  EXPECT_EQ(parameters.activation, FusedActivation::kReLU6);
  // The padding of the dimensions NHWC: {top, bottom} for H, and {left, right} for W.
  EXPECT_EQ(parameters.padding, (Borders{{0, 0}, {1, 3}, {4, 2}, {0, 0}}));
  EXPECT_EQ(parameters.stride.width, 2);

  // There is no FusedActivation for a sigmoid.
  EXPECT_EQ(Describe(*fuse(kConvolution, std::type_identity<SigmoidLayer>())), "no");
  // An operation can have only one activation.
  EXPECT_EQ(Describe(*fuse(kConvolution, std::type_identity<ReLULayer>(),
                           std::type_identity<ReLULayer>())),
            "no");
  // The description of a maximum has no field for an activation.
  EXPECT_EQ(
      Describe(*fuse(std::type_identity<ElementWiseMaxLayer>(), std::type_identity<ReLULayer>())),
      "no");
}

// Asks for each kind of layer, with operands of many types, whether the KIPU supports it. If it
// doesn't, there must be a message that tells the reason, and otherwise there must be none.
TEST_F(OpDescriptionTest, EveryLayerIsSupportedOrHasAReason) {
  KipuOpRegistrationTable operations;
  ASSERT_TRUE(operations.Load("libkipuop_vyk_nn.vyk.so"));
  ASSERT_TRUE(operations.Load("libkipuop_vyk_cv.vyk.so"));
  const CompilerOptions options;
  for (const qir::DataType type :
       {qir::DataType::Boolean, qir::DataType::Int8, qir::DataType::Int16, qir::DataType::Int32,
        qir::DataType::Int64, qir::DataType::UInt8, qir::DataType::UInt16, qir::DataType::UInt32,
        qir::DataType::Float16, qir::DataType::Float32, qir::DataType::Double,
        qir::DataType::Int8Symmetric, qir::DataType::Int8Asymmetric, qir::DataType::Int16Symmetric,
        qir::DataType::UInt8Asymmetric, qir::DataType::UInt16Asymmetric, qir::DataType::Raw}) {
    for (const bool isConstant : {false, true}) {
      qir::Context own;
      qir::Graph& every = *own.GetModule().AddGraph();
      const qir::Shape shape(type, {1, 2, 4, 8}, /*scale=*/0.5f, /*zeroPoint=*/3);
      static const uint64_t kZeros[64] = {};
      qir::Tensor* input = isConstant ? static_cast<qir::Tensor*>(own.CreateConstant(shape, kZeros))
                                      : every.AddInput(shape, {0, 0, true});
      if (!input) continue;  // no constant has this type
      test::AddEveryLayer(every, *input);

      QirConverter converter(options, every, operations);
      converter.VisitGraph();
      size_t i = 0;
      for (const qir::Layer& layer : every) {
        EXPECT_NE(converter.GetVerdicts()[i], !converter.GetMessages()[i].empty())
            << layer.GetKindName() << converter.GetMessages()[i];
        ++i;
      }
    }
  }
}

TEST(KipuOpRegistrationTable, LibrariesThatLackAFunctionAddNothing) {
  KipuOpRegistrationTable operations;
  // libsync.so isn't an operation library, and libkipuop_none.so doesn't exist.
  host::TakeLogRecords();
  EXPECT_FALSE(operations.Load("libsync.so"));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains("ERROR: Load function fail! func:CreateKipuOp"));
  EXPECT_FALSE(operations.Load("libkipuop_none.so"));
  EXPECT_EQ(operations.Find(op::kConv2D, "").type, -1);  // no library has the operation

  // An operation library can still be added. Its operations of the type kNamed are found by name.
  ASSERT_TRUE(operations.Load("libkipuop_vyk_nn.vyk.so"));
  EXPECT_EQ(operations.Find(op::kConv2D, "").library, "libkipuop_vyk_nn.vyk.so");
  EXPECT_EQ(operations.Find(op::kNamed, "VYK_REQUANTIZE").type, op::kNamed);
  EXPECT_EQ(operations.Find(op::kNamed, "").type, -1);
}

TEST_F(OpDescriptionTest, ReasonsNameTheLayerOrTheOperation) {
  using namespace qir;  // NOLINT: all of it is about layers
  qir::Tensor* x = Input(floats);
  // This layer can't be described, because its target isn't "vpu". So its description is empty, and
  // has the opcode -1.
  Add<BackendCustomLayer>({x}, floats);
  // This layer has the opcode 19, kReLU, but no operation library is loaded.
  Add<ReLULayer>({x}, {qir::DataType::Float32, {1, qir::kDynamic}});
  // An output is always supported, so its message is empty.
  graph.AddOutput(x, {0, 0, true});

  const CompilerOptions options;
  const KipuOpRegistrationTable none;
  QirConverter converter(options, graph, none);
  host::TakeLogTexts();
  converter.VisitGraph();
  // Only a layer with a dynamic shape also gets a warning in the log.
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("WARNING: Can't find kipu op in registration table. opcode(19), custom "
                          "op name(): ReLULayer"));
  EXPECT_THAT(
      converter.GetMessages(),
      ElementsAre(
          " ├ KIPU: BackendCustomLayerQIR Converter Fail.\n"
          " ├ KIPU: Can't find kipu op in registration table. opcode(-1), custom op name()\n",
          " ├ KIPU: ReLULayer: Dynamic shape not supported.\n"
          " ├ KIPU: Can't find kipu op in registration table. opcode(19), custom op name()\n",
          ""));
}

}  // namespace
}  // namespace quiren::kipu
