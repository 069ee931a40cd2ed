#include <mlir/IR/Verifier.h>
#include <mlir/Pass/PassManager.h>

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"
#include "tests/support/FlowMachine.h"
#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using namespace mlir::zuna::V3_0;  // NOLINT: operations
using mlir::qir::GetValueShape;
using qir::DataType;
using qir::Dimensions;
using qir::Tensor;
using testing::ElementsAre;

// The tests convert layers to operations of ZUNA 3.0. Most layers become a flow: operations that
// load the input, compute, and store the result. Each kind of operation has a class: SbldAct1Op,
// for example, loads the first operand of most layers, and SteOp stores the result.
class Conversion : public GraphTest {
 protected:
  Conversion() {
    LoadZunaDialects(*mlir);
    mlir->getDiagEngine().registerHandler([&](mlir::Diagnostic& diagnostic) {
      error = diagnostic.str();
      return mlir::success();
    });
  }

  // Converts the graph to operations in `module`, and returns whether that succeeds. If it doesn't,
  // expects the module to be unchanged.
  bool Convert(const zuna::V3_0::ConversionOptions& options = {}) {
    module = qir::ImportModule(*mlir, graph);
    const std::string before = Print(*module);
    const bool succeeds = mlir::succeeded(zuna::V3_0::ConvertQIRToZUNA(*module, options));
    EXPECT_TRUE(succeeds ? mlir::succeeded(mlir::verify(*module)) : Print(*module) == before);
    return succeeds;
  }
  // Runs the next pass of the compiler: arguments of the function become operations, too.
  void Legalize() {
    mlir::PassManager passes(mlir.get());
    passes.addNestedPass<mlir::func::FuncOp>(zuna::V3_0::CreateLegalizeZUNAPass());
    ASSERT_TRUE(mlir::succeeded(passes.run(*module)));
  }
  // Returns all operations of this kind.
  template <typename Op>
  std::vector<Op> Find() {
    std::vector<Op> found;
    module->walk([&](Op op) { found.push_back(op); });
    return found;
  }
  // Return the value of a numeric annotation.
  template <typename Op>
  static int64_t GetInteger(Op op, const Annotation& annotation) {
    return op->template getAttrOfType<mlir::IntegerAttr>(annotation).getValue().getZExtValue();
  }
  template <typename Op>
  static float GetFloat(Op op, const Annotation& annotation) {
    return op->template getAttrOfType<mlir::FloatAttr>(annotation).getValueAsDouble();
  }
  static std::string Print(mlir::ModuleOp op) {
    std::string text;
    llvm::raw_string_ostream(text) << op;
    return text;
  }

  // Return constants in which all elements are `value`.
  Tensor* MakeBytes(const qir::Shape& shape, uint8_t value = 1) {
    return context.CreateConstant<uint8_t>(shape,
                                           std::vector<uint8_t>(shape.GetNumElements(), value));
  }
  Tensor* MakeBias(uint32_t channels, int32_t value = 0, float scale = 1) {
    return context.CreateConstant<int32_t>({DataType::Int32Symmetric, {channels}, scale},
                                           std::vector<int32_t>(channels, value));
  }

  std::unique_ptr<mlir::MLIRContext> mlir = qir::MakeContext();
  mlir::OwningOpRef<mlir::ModuleOp> module;
  std::string error;
};

// There is no conversion for a softmax. Convert checks that the module doesn't change, although the
// layers before and behind the softmax could be converted.
TEST_F(Conversion, AFailureLeavesTheModuleAsItWas) {
  Tensor* x = Add<qir::ReLULayer>({AddInput({1, 4, 4, 8})});
  x = Add<qir::SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/3u);
  AddOutput(Add<qir::ReLULayer>({x}));
  EXPECT_FALSE(Convert());
  EXPECT_EQ(error, "failed to legalize operation 'qir.SoftMaxLayer'");
}

// The first input of the graph, `a`, is the second operand of the difference. Its operation must
// still come first.
TEST_F(Conversion, InputsBecomeOperationsInTheOrderOfTheGraph) {
  Tensor *a = AddInput({DataType::Float16, {1, 4, 4, 8}}), *b = AddInput(a->shape);
  AddOutput(Add<qir::ElementWiseSubLayer>({b, a}));
  ASSERT_TRUE(Convert());
  Legalize();
  auto inputs = Find<InputTensorOp>();
  ASSERT_EQ(inputs.size(), 2);
  EXPECT_EQ(inputs[0]->getPrevNode(), nullptr);  // nothing comes before the inputs
  EXPECT_EQ(inputs[0].getIolink(), graph.inputs[0]->link);
  EXPECT_EQ(inputs[1].getIolink(), graph.inputs[1]->link);

  // The loader of the first operand reads `b`, and that of the second operand reads `a`.
  EXPECT_EQ(Find<SbldAct1Op>()[0].getInput(), inputs[1].getResult());
  EXPECT_EQ(Find<SbldAct2Op>()[0].getInput(), inputs[0].getResult());
}

// To the engine, a fully connected layer is a convolution of single pixels, so its weights need
// four axes. A sum reads the same weights in the shape that they have in the network.
TEST_F(Conversion, FullyConnectedLayersHaveFiltersOfOnePixel) {
  const DataType type = DataType::Int8Symmetric;
  Tensor* weights = MakeBytes({type, {10, 32}});
  Tensor* rows = Add<qir::FullyConnectedLayer>({type, {4, 10}},
                                               {AddInput({type, {4, 32}}), weights, MakeBias(10)});
  AddOutput(Add<qir::ReLULayer>({rows}));
  // The sum reads the same weights, but as an image of one row.
  AddOutput(Add<qir::ElementWiseAddLayer>({AddInput({type, {10, 32}}), weights}));
  // These weights have no other reader, and the result has four axes.
  AddOutput(Add<qir::FullyConnectedLayer>({type, {1, 1, 4, 10}},
                                          {AddInput({type, {4, 32}}), weights, MakeBias(10)}));

  // Both fully connected layers compute 4 rows at once. Their filters have 10 outputs and 32
  // inputs.
  ASSERT_TRUE(Convert());
  for (ConvOp convolution : Find<ConvOp>()) {
    EXPECT_EQ(GetInteger(convolution, annotations::FcBatch), 4);
    auto loader = convolution.getWeight().getDefiningOp<CbldWtOp>();
    EXPECT_EQ(GetValueShape(loader.getInput()).dims(), (Dimensions{10, 1, 1, 32}));
  }
  EXPECT_EQ(GetValueShape(Find<SbldAct2Op>()[0].getInput()).dims(), (Dimensions{1, 1, 10, 32}));
}

// From 2 x 2 pixels the convolution makes 5 x 5: with a zero between the pixels and 2 of padding at
// each end, there are 2 + 1 + 2 + 2 = 7 rows, which have room for 5 windows of 3 rows. No tap
// reaches the sixth row and column of its result, so they have just the bias.
TEST_F(Conversion, PixelsThatATransposedConvolutionDoesNotReachHaveTheBias) {
  const auto make = [](const Dimensions& dims) {
    return qir::Shape(DataType::UInt8Asymmetric, dims, /*scale=*/1, /*zeroPoint=*/100);
  };
  constexpr int32_t kBias = 3;
  AddOutput(Add<qir::TransposeConv2DVariant>(
      make({1, 6, 6, 1}),
      {AddInput(make({1, 2, 2, 1})), MakeBytes(make({1, 3, 3, 1}), /*value=*/101),
       MakeBias(1, kBias)},
      /*stride=*/NNSize{1, 1}, NNPadding{2, 2, 2, 2}, /*dilationRate=*/NNSize{1, 1},
      /*deconvRate=*/NNSize{1, 1}));
  ASSERT_TRUE(Convert());

  // Run the operations on a simulated memory, whose contents are random.
  Legalize();
  auto function = *module->getOps<mlir::func::FuncOp>().begin();
  CopyForOtherViews(function);
  FlowMachine machine(function);
  machine.Run();
  Numbers result = machine.Read(Find<OutputTensorOp>()[0].getInput());

  for (uint32_t i = 0; i < 6; ++i) {
    EXPECT_EQ(result.At(0, 5, i, 0), kBias);
    EXPECT_EQ(result.At(0, i, 5, 0), kBias);
  }
  EXPECT_NE(result.At(0, 4, 4, 0), kBias);  // the last pixel that a tap reaches
}

// A tensor of one channel may lie in memory with gaps between its rows but none between pixels. A
// view can't give it another shape then, so it is copied.
TEST_F(Conversion, ReshapesOfOneChannelAreCopies) {
  const DataType type = DataType::Int8Symmetric;
  Tensor* x = Add<qir::ReshapeLayer>({type, {1, 4, 8, 1}}, {AddInput({type, {1, 8, 4, 1}})});
  AddOutput(Add<qir::ElementWiseMulLayer>({AddInput({type, {1, 4, 8, 16}}), x}));
  ASSERT_TRUE(Convert());
  EXPECT_EQ(Find<SteReshapeOp>().size(), 1);       // copies
  EXPECT_EQ(Find<ReshapeLoadViewOp>().size(), 0);  // views
}

// Depth to space turns each pixel with 12 channels into 2 x 2 pixels with 3. The caller gets an
// output without gaps between pixels, so the layer can write it in this form, which kDenseCMode
// stands for.
TEST_F(Conversion, DepthToSpaceWritesAnOutputWithoutGaps) {
  const DataType type = DataType::Int8Symmetric;
  AddOutput(Add<qir::DepthToSpaceLayer>({type, {1, 8, 8, 3}}, {AddInput({type, {1, 4, 4, 12}})},
                                        /*blockSize=*/2));
  ASSERT_TRUE(Convert());
  EXPECT_EQ(GetInteger(Find<D2sSingleReshapeStoreViewOp>()[0], annotations::BufferCModeRequirement),
            kDenseCMode);
}

// The layer cuts boxes out of images and resizes them. The first box is the whole second image, the
// other one a part of the first image.
TEST_F(Conversion, EachBoxIsCutOutOfItsOwnImage) {
  // Each box has the corners y1, x1, y2 and x2, which go from 0 to 1 over the whole image.
  Tensor* boxes = context.CreateConstant<float>({DataType::Float32, {2, 4}},
                                                {0, 0, 1, 1, 0.5f, 0.25f, 1, 0.75f});
  AddOutput(Add<qir::CropAndResizeLayer>(
      {DataType::Float16, {2, 3, 5, 8}},
      {AddInput({DataType::Float16, {2, 9, 17, 8}}), boxes, MakeInts({1, 0})},
      /*extrapolationValue=*/0.0f, qir::ResizeMode::kBilinear));
  ASSERT_TRUE(Convert());

  // A view of each image. The first number of its offset is the index of the image.
  auto views = Find<TensorLoadViewOp>();
  ASSERT_EQ(views.size(), 2);
  EXPECT_EQ(views[0].getOffsets(), (NNTesseract{1, 0, 0, 0}));
  EXPECT_EQ(views[1].getOffsets(), (NNTesseract{0, 0, 0, 0}));

  // Scales and positions have 23 fractional bits. The first box has 9 rows, which become 3, so the
  // scale is (9 - 1) / (3 - 1) = 4. The second box has half the height, and begins at a quarter of
  // the width, which is column 0.25 * (17 - 1) = 4.
  auto places = Find<SbldBlOp>();
  EXPECT_EQ(places[0].getScaleFactorYInt(), 4 << 23);
  EXPECT_EQ(places[1].getScaleFactorYInt(), 2 << 23);
  EXPECT_EQ(places[1].getScaleLayerStartXLow(), 4 << 23);
}

// The network computes the corners of the box. Commands compute from them, along each axis, where
// the box begins, and leave that in registers for the resize.
TEST_F(Conversion, ComputedBoxesHaveTheirScalesInRegisters) {
  Tensor* box = Add<qir::ReLULayer>({AddInput({DataType::Float32, {1, 4}})});
  AddOutput(Add<qir::CropAndResizeLayer>(
      {DataType::Float16, {1, 3, 5, 8}},
      {AddInput({DataType::Float16, {2, 9, 17, 8}}), box, MakeInts({1})},
      /*extrapolationValue=*/0.0f, qir::ResizeMode::kBilinear));
  ASSERT_TRUE(Convert());

  // There is a command for the columns, and then one for the rows. The resize reads their
  // registers.
  auto commands = Find<CalSfOp>();
  auto places = Find<SbldBlOp>()[0];
  ASSERT_EQ(commands.size(), 2);
  EXPECT_EQ(places.getCtrlX(), commands[0].getResult());
  EXPECT_EQ(places.getCtrlY(), commands[1].getResult());
  EXPECT_TRUE(places.getScaleFactorIDF());
  EXPECT_EQ(places.getScaleLayerStartYLow(), commands[1].getLayerStartLow());

  // Corners are y1, x1, y2 and x2. The command for the columns reads them from x1 on. The image has
  // 17 columns, and the result has 3 rows.
  EXPECT_EQ(commands[0].getInput().getDefiningOp<TensorLoadViewOp>().getOffsets().c, 1);
  EXPECT_EQ(commands[0].getInputLen(), 17);
  EXPECT_EQ(commands[1].getOutputLen(), 3);
}

// Both resizes count positions from the centres of pixels. So the first pixel of the result doesn't
// lie on the first pixel of the input. The first resize turns 12 rows and columns into 24, the
// second one turns them into 4.
TEST_F(Conversion, ResizesCanBeginBetweenPixels) {
  const auto resize = [&](qir::ResizeMode mode, uint32_t size) {
    AddOutput(Add<qir::ResizeLayer>({DataType::Float16, {1, size, size, 8}},
                                    {AddInput({DataType::Float16, {1, 12, 12, 8}})}, mode,
                                    /*alignCorners=*/false,
                                    /*halfPixelCenters=*/true));
  };
  resize(qir::ResizeMode::kBilinear, 24);
  resize(qir::ResizeMode::kNearest, 4);
  ASSERT_TRUE(Convert());
  auto places = Find<SbldBlOp>();
  // These numbers have 23 fractional bits: the first scale is 0.5, and the positions are -0.25 and
  // 1.5. A position has 37 bits, in two parts.
  EXPECT_EQ(places[0].getScaleFactorXInt(), 1 << 22);
  EXPECT_EQ(places[0].getScaleLayerStartXLow(), 0xFFE00000);
  EXPECT_EQ(places[0].getScaleLayerStartXHigh(), 0x1F);
  EXPECT_EQ(places[1].getScaleLayerStartXLow(), 3 << 22);
  EXPECT_EQ(Find<ResizeOp>()[1].getMode(), PoolMode::NearestFloor);

  // The second resize has 3 input rows for each row of its result. With more than 2.5, each
  // pixel of the input must fill whole lines of memory, which mode 16 stands for.
  EXPECT_FALSE(Find<SbldAct1Op>()[0]->hasAttr(annotations::BufferCModeRequirement));
  EXPECT_EQ(GetInteger(Find<SbldAct1Op>()[1], annotations::BufferCModeRequirement), 16);
}

// The first two activations are bounded by the range of their type, the last one by 6. Only
// integers must be brought to the scale of the result (EnableActRqu).
TEST_F(Conversion, ActivationsKnowTheirLargestResult) {
  AddOutput(
      Add<qir::ReLULayer>({AddInput({DataType::Int16Symmetric, {1, 4, 4, 8}, /*scale=*/0.02f})}));
  AddOutput(Add<qir::ReLULayer>(
      {AddInput({DataType::Int8Asymmetric, {1, 4, 4, 8}, /*scale=*/4, /*zeroPoint=*/-1})}));
  AddOutput(Add<qir::ReLU6Layer>({AddInput({DataType::Float16, {1, 4, 4, 8}})}));
  ASSERT_TRUE(Convert());
  auto engines = Find<EweActiOp>();
  EXPECT_FLOAT_EQ(GetFloat(engines[0], annotations::realMax), 655.34f);  // 32,767 * 0.02
  EXPECT_FLOAT_EQ(GetFloat(engines[1], annotations::realMax), 512);      // (127 + 1) * 4
  EXPECT_FLOAT_EQ(GetFloat(engines[2], annotations::realMax), 6);
  EXPECT_TRUE(engines[0]->hasAttr(annotations::EnableActRqu));
  EXPECT_FALSE(engines[2]->hasAttr(annotations::EnableActRqu));
}

// The slopes are those of a PReLU, which multiplies negative numbers by them: one for all channels,
// or one for each.
TEST_F(Conversion, OneSlopeIsPartOfTheCommandAndSeveralAreATable) {
  const auto add = [&](std::vector<uint16_t> slopes) {
    const uint32_t count = slopes.size();
    AddOutput(Add<qir::PReluLayer>(
        {AddInput({DataType::Float16, {1, 4, 4, 2}}),
         context.CreateConstant<uint16_t>({DataType::Float16, {count}}, slopes)}));
  };
  constexpr uint16_t kQuarter = 0x3400, kHalf = 0x3800;  // in half precision
  add({kQuarter});
  add({kQuarter, kHalf});
  ASSERT_TRUE(Convert());
  auto engines = Find<EweActiOp>();
  EXPECT_EQ(GetInteger(engines[0], annotations::negMulConst), kQuarter);
  EXPECT_FALSE(engines[0].getSlope());
  EXPECT_TRUE(engines[1].getSlope());
  EXPECT_FALSE(Find<CfldPreluOp>()[0].getShift());  // only slopes for integers have shifts
}

// A convolution can read two tensors as one, so that they needn't be concatenated in memory. The
// conversion asks a function that its caller provides, `fits`, whether there is room for both on
// the chip.
TEST_F(Conversion, AConvolutionReadsAConcatenationAsTwoTensorsIfTheyFit) {
  const DataType type = DataType::Int8Symmetric;
  Tensor* both = Add<qir::ConcatLayer>(
      {type, {1, 4, 4, 20}}, {AddInput({type, {1, 4, 4, 12}}), AddInput({type, {1, 4, 4, 8}})},
      /*axis=*/3u);
  AddOutput(Add<qir::Conv2DLayer>({type, {1, 4, 4, 16}},
                                  {both, MakeBytes({type, {16, 1, 1, 20}}), MakeBias(16)},
                                  NNSize{1, 1}, NNPadding{}, NNSize{1, 1}));
  uint32_t channels = 0;  // of the input that `fits` is asked about
  const auto fits = [&](const qir::Shape& input, const qir::Shape&, NNSize) {
    channels = input[Dimensions::C];
    return true;
  };
  const struct {
    zuna::V3_0::ConversionOptions options;
    size_t fused;  // concatenations that the convolution reads as two tensors
  } cases[] = {{{.enableConcatFusion = true}, 0},  // there is no function to ask whether they fit
               {{.enableConcatFusion = false, .fitsConvolutionBuffer = fits}, 0},
               {{.enableConcatFusion = true, .fitsConvolutionBuffer = fits}, 1}};
  for (const auto& c : cases) {
    ASSERT_TRUE(Convert(c.options));
    EXPECT_EQ(Find<FusedConcatOp>().size(), c.fused);
  }
  EXPECT_EQ(channels, 20);  // of both tensors together
}

// The input of a 3-D convolution consists of several images. Their number is its depth.
TEST_F(Conversion, ThreeDimensionalConvolutionsHaveADepthOfUpToFifteen) {
  const DataType type = DataType::Int8Symmetric;
  const auto convolve = [&](uint32_t depth) {
    return Add<qir::Conv3DLayer>(
        {type, {1, depth, 4, 4, 16}},
        {AddInput({type, {1, depth, 4, 4, 8}}), MakeBytes({type, {16, 3, 1, 1, 8}}), MakeBias(16)},
        NNSize3D{1, 1, 1}, NNPadding3D{.front = 1, .back = 1}, NNSize3D{1, 1, 1});
  };
  AddOutput(convolve(15));
  ASSERT_TRUE(Convert());
  auto convolution = Find<ConvOp>()[0];
  EXPECT_EQ(GetInputDepth(convolution), 15);
  EXPECT_EQ(GetFilterDepth(convolution), 3);
  EXPECT_EQ(GetDepthPadding(convolution), 0x101);  // a byte for each end: one image at both

  // The command has four bits for the depth.
  AddOutput(convolve(16));
  EXPECT_FALSE(Convert());
}

// The graph has a layer that waits for a signal, and one that gives a signal. Its activation
// belongs to branch 7, which later decides on which core it runs.
TEST_F(Conversion, KeepsTheSignalsAndBranchIdsOfTheGraph) {
  const auto annotate = [&](qir::Layer& layer, const char* name, int64_t value) {
    layer.annotations.Set(context.InternString(name),
                          context.CreateAnnotation(qir::AnnotationKind::Int64, value));
  };
  Tensor* x = AddInput({DataType::Float16, {1, 4, 4, 8}});
  annotate(*builder.Create<qir::WaitLayer>({}, {}), "HSEID", 5);
  x = Add<qir::ReLULayer>({x});
  annotate(*x->GetProducer(), "BranchId", 7);
  annotate(*builder.Create<qir::WakeLayer>({}, {}), "HSEID", 6);
  AddOutput(x);
  ASSERT_TRUE(Convert());
  EXPECT_EQ(GetInteger(Find<WaitOp>()[0], annotations::hseId), 5);
  EXPECT_EQ(GetInteger(Find<WakeUpOp>()[0], annotations::hseId), 6);

  // Each flow ends with a FlowIndicatorOp: that of the activation, and that of the signal.
  auto flows = Find<FlowIndicatorOp>();
  ASSERT_EQ(flows.size(), 2);
  EXPECT_EQ(GetInteger(flows[0], annotations::BranchId), 7);
  EXPECT_FALSE(flows[1]->hasAttr(annotations::BranchId));

  // A flow has itself and the block behind it as successors. The second flow only stores a byte: an
  // accelerator can't signal without storing something. The byte is a constant in the block
  // between.
  EXPECT_EQ(flows[0]->getSuccessor(0), flows[0]->getBlock());
  EXPECT_EQ(flows[0]->getSuccessor(1)->getSuccessor(0), flows[1]->getBlock());
}

// Each case is a layer that the engines can't compute, or only with operands that are constants.
TEST_F(Conversion, FailsForLayersThatCannotBecomeFlows) {
  const std::function<Tensor*()> cases[] = {
      [&] {  // a slice that begins where the network computes
        return Add<qir::SliceLayer>({DataType::Float16, {1, 2, 4, 8}},
                                    {AddInput({DataType::Float16, {1, 4, 4, 8}}),
                                     AddInput({DataType::Int32, {4}}), MakeInts({1, 2, 4, 8})});
      },
      [&] {  // a slice in five dimensions: views have four
        return Add<qir::SliceLayer>({DataType::Float16, {1, 1, 2, 4, 8}},
                                    {AddInput({DataType::Float16, {1, 2, 4, 4, 8}}),
                                     MakeInts({0, 1, 0, 0, 0}), MakeInts({1, 1, 2, 4, 8})});
      },
      [&] {  // a slice of every second channel: a view can't skip channels
        return Add<qir::StridedSliceLayer>({DataType::Float16, {1, 4, 4, 4}},
                                           {AddInput({DataType::Float16, {1, 4, 4, 8}}),
                                            MakeInts({0, 0, 0, 0}), MakeInts({1, 1, 1, 2})});
      },
      [&] {  // a window of more than 8 x 8 pixels that doesn't cover the whole image
        return Add<qir::MaxPool2DLayer>({DataType::Float16, {1, 2, 2, 8}},
                                        {AddInput({DataType::Float16, {1, 10, 10, 8}})},
                                        NNSize{9, 9}, NNSize{1, 1}, NNPadding{});
      },
      [&] {  // a concatenation along the first of five axes
        Tensor* x = AddInput({DataType::Float16, {1, 2, 4, 4, 8}});
        return Add<qir::ConcatLayer>({DataType::Float16, {2, 2, 4, 4, 8}}, {x, x}, 0u);
      },
      [&] {  // a store of two operands that only has an offset for one
        Tensor* x = AddInput({DataType::Float16, {1, 4, 4, 8}});
        return Add<qir::StoreLayer>({DataType::Float16, {1, 8, 4, 8}}, {x, x},
                                    std::vector<NNTesseract>{{}}, std::vector<NNMultiplier>{{}});
      },
      [&] {  // a transpose that moves the batch
        return Add<qir::TransposeLayer>(
            {DataType::Float16, {4, 2, 4, 8}},
            {AddInput({DataType::Float16, {2, 4, 4, 8}}), MakeInts({1, 0, 2, 3})});
      },
      [&] {  // a resize from 512 rows to one: the command only holds scales below 512
        return Add<qir::ResizeLayer>({DataType::Float16, {1, 1, 1, 8}},
                                     {AddInput({DataType::Float16, {1, 512, 4, 8}})},
                                     qir::ResizeMode::kBilinear, false, false);
      },
      [&] {  // a sum with a row that would have to be repeated: only channels and images can be
        return Add<qir::ElementWiseAddLayer>({AddInput({DataType::Float16, {1, 4, 4, 8}}),
                                              AddInput({DataType::Float16, {1, 1, 4, 8}})});
      },
      [&] {  // a custom layer that this backend doesn't know
        return Add<qir::BackendCustomLayer>({AddInput({DataType::Float16, {1, 4, 4, 8}})},
                                            "Median2D", "", "", std::vector<uint8_t>());
      }};
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(i);  // a failure names the index of the case
    Tensor* result = cases[i]();
    EXPECT_FALSE(Convert());
    graph.Erase(result->GetProducer());  // so that the next case only has its own layer
  }
}

}  // namespace
}  // namespace quiren::test
