#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/IR/Builders.h>
#include <mlir/IR/BuiltinOps.h>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "tests/support/ZunaModule.h"

namespace quiren::test {

// Builds a function of flows for ZUNA 3.0, as the compiler makes it from layers. A flow is the
// chain of operations, from loads to a store, that the engines run for a layer. Functions such
// as Convolve add a flow, and return the tensor that it stores:
//
//   ZunaFlowModule flows(qir::DataType::Int8);
//   mlir::Value x = flows.AddInput({1, 8, 8, 16});
//   x = flows.Convolve(x, /*kernel=*/3, /*stride=*/1, /*padding=*/1, /*outputs=*/16);
//   flows.AddOutput(flows.Activate(x));
class ZunaFlowModule {
 public:
  using Value = mlir::Value;
  using Dimensions = qir::Dimensions;

  explicit ZunaFlowModule(qir::DataType type) : type_(type) {
    LoadZunaDialects(*context);
    module = mlir::ModuleOp::create(builder.getUnknownLoc());
    builder.setInsertionPointToEnd(module->getBody());
    function = builder.create<mlir::func::FuncOp>(builder.getUnknownLoc(), "test",
                                                  builder.getFunctionType({}, {}));
    entry_ = function.addEntryBlock();
    end_ = function.addBlock();
    builder.setInsertionPointToEnd(end_);
    Create<mlir::func::ReturnOp>();
    builder.setInsertionPointToEnd(entry_);
    Create<BranchOp>(end_);
    builder.setInsertionPointToStart(entry_);
  }

  template <typename Op, typename... Operands>
  Op Create(Operands&&... operands) {
    return builder.create<Op>(builder.getUnknownLoc(), std::forward<Operands>(operands)...);
  }
  mlir::qir::ShapeType GetType(const Dimensions& dims) {
    return mlir::qir::ShapeType::get(context.get(), qir::Shape(type_, dims));
  }

  Value AddInput(const Dimensions& dims) {
    builder.setInsertionPointToStart(entry_);
    return Create<InputTensorOp>(GetType(dims),
                                 mlir::qir::IOLinkAttr::get(context.get(), {inputs_++, 0, true}));
  }
  void AddOutput(Value tensor) {
    builder.setInsertionPointToStart(end_);
    Create<OutputTensorOp>(tensor, mlir::qir::IOLinkAttr::get(context.get(), {outputs_++, 0, true}),
                           mlir::TypeAttr::get(tensor.getType()));
  }

  // Adds a convolution with a window of `kernel` x `kernel` pixels, whose result has `outputs`
  // channels. `padding` is the number of pixels on each of the four sides. With `second`, the flow
  // reads both tensors as one, joined along their channels.
  Value Convolve(Value input, uint32_t kernel, uint32_t stride, uint32_t padding, uint32_t outputs,
                 ConvMode mode = ConvMode::Conv, Value second = nullptr) {
    Dimensions in = mlir::qir::GetValueShape(input).dims();
    if (second) in[3] += mlir::qir::GetValueShape(second)[3];
    const bool isDepthwise = mode == ConvMode::Dw, isFully = mode == ConvMode::Fc;
    const Dimensions weights = {isDepthwise ? 1 : outputs, kernel, kernel,
                                isDepthwise ? outputs : in[3]};
    builder.setInsertionPointToStart(entry_);
    auto data = mlir::qir::DataAttr::get(context.get(), weights.GetNumElements() * 2);
    Value filter = Create<ConstTensorOp>(GetType(weights), data);
    const auto count = [&](uint32_t size) { return (size + 2 * padding - kernel) / stride + 1; };
    const auto result = GetType({in[0], count(in[1]), count(in[2]), outputs});

    StartFlow();
    if (second) input = Create<FusedConcatOp>(GetType(in), input, second);
    auto cfg = Create<CbldCfgOp>();
    auto act = Create<CbldActOp>(cfg, input);
    const auto weightMode = isDepthwise ? ConvWeightMode::WgtDW
                            : isFully   ? ConvWeightMode::WgtFCBatch1248
                                        : ConvWeightMode::Wgt1OC;
    auto weight = Create<CbldWtOp>(cfg, filter, ConvWeightModeAttr::get(context.get(), weightMode));
    const auto getSize = [&](uint32_t size) {
      return mlir::qir::NNSizeAttr::get(context.get(), {size, size});
    };
    auto convolution = Create<ConvOp>(
        act, weight, nullptr, ConvModeAttr::get(context.get(), mode), getSize(stride),
        mlir::qir::NNPaddingAttr::get(context.get(), {padding, padding, padding, padding}),
        /*dilation=*/getSize(1), nullptr, mlir::TypeAttr::get(result),
        mlir::TypeAttr::get(input.getType()));
    // Let a fully connected layer compute one row at a time.
    if (isFully) convolution->setAttr(annotations::FcBatch, builder.getI32IntegerAttr(1));
    return EndFlow(result, Create<ConvToSbOp>(convolution));
  }

  // Applies a ReLU.
  Value Activate(Value input) {
    StartFlow();
    auto first = Create<SbToEweAct1Op>(Create<SbldAct1Op>(Create<SbldCfgOp>(), input));
    auto type = mlir::TypeAttr::get(mlir::qir::DataTypeType::get(context.get(), type_));
    auto engine = Create<EweActiOp>(first, nullptr, nullptr,
                                    ActiModeAttr::get(context.get(), ActiMode::Relu), type, type);
    return EndFlow(input.getType(), Create<EweToSbOp>(engine));
  }

  // Adds two tensors of the same extents, element by element.
  Value Add(Value input, Value other) {
    StartFlow();
    auto cfg = Create<SbldCfgOp>();
    auto load = Create<SbldAct1Op>(cfg, input);
    auto otherLoad = Create<SbldAct2Op>(cfg, other);
    auto first = Create<SbToEweAct1Op>(load);
    auto second = Create<SbToEweAct2Op>(otherLoad);
    return EndFlow(input.getType(), Create<EweToSbOp>(Calculate(ElwMode::ELW_Add, first, second)));
  }

  // Multiplies each channel by one of `factors`.
  Value Scale(Value input, Value factors) {
    StartFlow();
    auto load = Create<SbldAct1Op>(Create<SbldCfgOp>(), input);
    const uint32_t channels = mlir::qir::GetValueShape(input)[3];
    auto cfg =
        Create<CfldCfgOp>(builder.getIntegerAttr(builder.getIntegerType(32, false), channels));
    auto second = Create<CfldBnOp>(cfg, factors);
    auto first = Create<SbToEweAct1Op>(load);
    return EndFlow(input.getType(), Create<EweToSbOp>(Calculate(ElwMode::ELW_Mul, first, second)));
  }

  // Adds an average pool with a window of `kernel` x `kernel` pixels. Stride 0 stands for a pool
  // over the whole image, whose height and width must be `kernel`.
  Value Pool(Value input, uint32_t kernel, uint32_t stride) {
    const Dimensions in = mlir::qir::GetValueShape(input).dims();
    StartFlow();
    const auto getSize = [&](uint32_t size) {
      return mlir::qir::NNSizeAttr::get(context.get(), {size, size});
    };
    const uint32_t step = std::max(stride, 1u);
    auto pool = Create<PoolOp>(Create<SbldAct1Op>(Create<SbldCfgOp>(), input),
                               PoolModeAttr::get(context.get(), PoolMode::Avg), getSize(step),
                               mlir::qir::NNPaddingAttr::get(context.get(), {}), getSize(kernel),
                               /*offset=*/builder.getI8IntegerAttr(0),
                               /*globalPooling=*/builder.getBoolAttr(stride == 0));
    const auto count = [&](uint32_t size) { return (size - kernel) / step + 1; };
    return EndFlow(GetType({in[0], count(in[1]), count(in[2]), in[3]}), pool);
  }

  // Gives the tensor other extents. The elements keep their order.
  Value Reshape(Value input, const Dimensions& dims) {
    StartFlow();
    auto load = Create<SbldAct1Op>(Create<SbldCfgOp>(), input);
    auto store = Create<SteReshapeOp>(GetType(dims), load, input.getType());
    Create<FlowIndicatorOp>(/*coreId=*/uint8_t{0}, flows.back(), end_);
    return store;
  }

  // Resizes the image to twice its height and width.
  Value Enlarge(Value input) {
    const Dimensions in = mlir::qir::GetValueShape(input).dims();
    StartFlow();
    auto cfg = Create<SbldCfgOp>();
    auto load = Create<SbldAct1Op>(cfg, input);
    const auto get = [&](uint32_t value) {
      return builder.getIntegerAttr(builder.getIntegerType(32, false), value);
    };
    // From one pixel of the result to the next, the position in the input moves by half a pixel.
    // `fixedPointHalf` is this step in units of 2^-23.
    const auto half = builder.getF64FloatAttr(0.5);
    const auto fixedPointHalf = get(1 << 22);
    const auto start = get(0);
    auto places = Create<SbldBlOp>(
        cfg, half, half, /*scaleLayerStartXLow=*/start, /*scaleLayerStartXHigh=*/start,
        /*scaleLayerStartYLow=*/start, /*scaleLayerStartYHigh=*/start, fixedPointHalf,
        fixedPointHalf, mlir::qir::NNSizeAttr::get(context.get(), {in[2], in[1]}),
        mlir::qir::NNSizeAttr::get(context.get(), {2 * in[2], 2 * in[1]}),
        /*alignCorners=*/builder.getBoolAttr(false), /*scaleFactorIDF=*/builder.getBoolAttr(false));
    auto resize =
        Create<ResizeOp>(load, places, PoolModeAttr::get(context.get(), PoolMode::Bilinear));
    return EndFlow(GetType({in[0], 2 * in[1], 2 * in[2], in[3]}), resize);
  }

  std::unique_ptr<mlir::MLIRContext> context = qir::MakeContext();
  mlir::OpBuilder builder{context.get()};
  mlir::OwningOpRef<mlir::ModuleOp> module;
  mlir::func::FuncOp function;
  std::vector<mlir::Block*> flows;  // a block for each flow, in the order in which they were added

 private:
  // Adds the operation of the element-wise engine.
  Value Calculate(ElwMode mode, Value first, Value second) {
    auto type = mlir::qir::DataTypeType::get(context.get(), type_);
    return Create<EweElwOp>(ElwModeAttr::get(context.get(), mode), type, first, type, second, type);
  }

  // Adds a block for the next flow, and lets the one before lead there.
  void StartFlow() {
    flows.push_back(builder.createBlock(end_));
    mlir::Operation* before =
        flows.size() == 1 ? entry_->getTerminator() : flows.end()[-2]->getTerminator();
    before->setSuccessor(flows.back(), before->getNumSuccessors() - 1);
  }
  // Stores the result of the engines, which `sharedBuffer` holds.
  Value EndFlow(mlir::Type result, Value sharedBuffer) {
    auto store = Create<SteOp>(result, sharedBuffer);
    Create<FlowIndicatorOp>(/*coreId=*/uint8_t{0}, flows.back(), end_);
    return store;
  }

  const qir::DataType type_;
  mlir::Block* entry_;
  mlir::Block* end_;
  uint32_t inputs_ = 0, outputs_ = 0;
};

}  // namespace quiren::test
