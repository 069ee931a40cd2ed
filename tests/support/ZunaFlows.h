#pragma once

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

// Describes flows of ZUNA 3.0 to the tile search, in place of the compiler's operations. A flow is
// what the engines do for a layer. Each flow reads the result of the one before:
//
//   TileContext context(options);
//   Flows flows(context, {32, 32, 16}, qir::DataType::UInt8Asymmetric);
//   flows.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/16);
//   flows.Activate();
//   if (DoTile(context)) DescribeTiles(context);

namespace quiren::zuna::V3_0 {

// The functions that add a flow return StepStatus::Joined, or why it can't join those before it.
class Flows {
 public:
  Flows(TileContext& context, const TileSize& input, qir::DataType type)
      : context_(context), tensor_(input), type_(type) {}

  // Adds a convolution with `kernel` x `kernel` taps, whose result has `outputs` channels.
  // `padding` is the sum of both sides: 2 stands for a pixel on each side. Fully connected layers
  // and transposed convolutions ignore it.
  StepStatus Convolve(uint32_t kernel, uint32_t stride, uint32_t padding, uint32_t outputs,
                      TileComputationKind kind = TileComputationKind::Conv, uint32_t dilation = 1) {
    // Fully connected layers can only read their input from memory.
    if (last_ && kind == TileComputationKind::FullyConnected) return StepStatus::Refused;
    const auto status = context_.AddStep();
    if (status != StepStatus::Joined) return status;
    TileCtx& step = Describe(kind);
    const uint32_t window = (kernel - 1) * dilation + 1;
    step.kernel = {kernel, kernel};
    step.stride = {stride, stride};
    step.dilation = {dilation, dilation};
    step.inputType = step.filterType = type_;
    step.parts[0].count = tensor_.c;
    const bool isDepthwise = IsDepthwise(kind),
               isFully = kind == TileComputationKind::FullyConnected;
    step.filterBytes = kernel * kernel * outputs * (isDepthwise ? 1 : tensor_.c) * step.elementSize;
    if (kind == TileComputationKind::TransposedConv) {
      // `kernel` taps for each phase, of which there are as many as pixels of the stride.
      const uint32_t before = (kernel - 1) / 2, after = kernel - 1 - before;
      SetOutput(step, {stride * tensor_.w, stride * tensor_.h, outputs},
                {before, after, after, before});
    } else if (isFully) {
      SetOutput(step, {1, 1, outputs}, {});
    } else {
      SetWindows(step, window, stride, padding, outputs);
    }
    const uint8_t stepSize = dilation != 1 ? dilation : isFully ? 1 : stride;
    const ConvData data = {.actMode = kNormalReadMode,
                           .strideX = stepSize,
                           .strideY = stepSize,
                           .paddingY = static_cast<uint8_t>(step.padding.top),
                           .paddingX = static_cast<uint8_t>(step.padding.left),
                           .fcBatch = isFully,
                           .isFullyConnected = isFully,
                           .isDepthwise = isDepthwise};
    EngLinkCtx* input = last_;
    if (input) {
      ConvData reads = data;
      reads.actMode = isDepthwise ? kDepthwiseReadMode : kNormalReadMode;
      Read(*input, kConv, reads);
      input->readerCfg = &context_.cfgs.back();
    }
    EngLinkCtx& connection = Write(kConv, data, input);
    connection.weightMode = &context_.weightModes.back();
    return Finish(connection, kConvolutionCost);
  }

  // Applies an activation function to the result of the flow before.
  StepStatus Activate() { return Compute(/*isSum=*/false); }
  // Adds a tensor from memory to the result of the flow before.
  StepStatus Add() { return Compute(/*isSum=*/true); }

  // Adds a pool with a window of `kernel` x `kernel` pixels. `padding` is the sum of both sides.
  StepStatus Pool(uint32_t kernel, uint32_t stride, uint32_t padding) {
    const auto status = context_.AddStep();
    if (status != StepStatus::Joined) return status;
    TileCtx& step = Describe(TileComputationKind::Pool);
    step.kernel = {kernel, kernel};
    step.stride = {stride, stride};
    SetWindows(step, kernel, stride, padding, tensor_.c);
    EngLinkCtx& input = GetInput();
    const uint8_t rows = kernel;
    Read(input, kPool, PoolData{.filterHeight = rows});
    return Finish(Write(kPool, PoolData{.filterHeight = rows, .isProducer = true}, &input),
                  kPoolCost);
  }

  // Resizes the image to `factor` times its height and width.
  StepStatus Resize(uint32_t factor) {
    const auto status = context_.AddStep();
    if (status != StepStatus::Joined) return status;
    TileCtx& step = Describe(TileComputationKind::Resize);
    step.scaleX = step.scaleY = 1.0 / factor;
    step.readsExactly = last_ != nullptr;
    SetOutput(step, {tensor_.w * factor, tensor_.h * factor, tensor_.c}, {});
    const ReszData data = {1.0f / factor};
    EngLinkCtx& input = GetInput();
    Read(input, kResz, data);
    return Finish(Write(kResz, data, &input), kResizeCost);
  }

  // Returns the extents of the last result.
  const TileSize& tensor() const { return tensor_; }

 private:
  // The ways in which a convolution reads the share buffer, as flows/TileSteps.cpp has them.
  static constexpr uint8_t kNormalReadMode = 1, kDepthwiseReadMode = 3;

  // How many cycles it takes to set up the engines of a flow, without its store. The numbers are
  // those of flows/TileSteps.cpp for flows that follow another one.
  static constexpr uint32_t kConvolutionCost = 717 + 603 + 315;  // its loader, input and tables
  static constexpr uint32_t kPoolCost = 305, kResizeCost = 305, kActivationCost = 369;
  static constexpr uint32_t kSumCost = 369 + 439;  // the engine, and loading the second operand
  static constexpr uint32_t kStoreCost = 324;

  // Describes the last flow's layer, but for its window and its result.
  TileCtx& Describe(TileComputationKind kind) {
    TileCtx& step = context_.steps.back();
    step.kind = kind;
    step.input = step.output = tensor_;
    step.elementSize = GetElementByteSize(type_);
    return step;
  }

  void SetOutput(TileCtx& step, const TileSize& output, const NNPadding& padding) {
    step.padding = padding;
    step.output = tensor_ = output;
  }
  // Sets the extents of the result, and the padding. That on the right and below reaches only to
  // the end of the last window.
  void SetWindows(TileCtx& step, uint32_t window, uint32_t stride, uint32_t padding,
                  uint32_t channels) {
    const uint32_t before = padding / 2;
    const TileSize in = tensor_;
    const auto count = [&](uint32_t size) { return (size + padding - window) / stride + 1; };
    const TileSize out = {count(in.w), count(in.h), channels};
    const auto getAfter = [&](uint32_t size, uint32_t outputs) {
      const uint32_t end = (outputs - 1) * stride + window;
      return end > size + before ? end - size - before : 0;
    };
    SetOutput(step, out, {before, getAfter(in.w, out.w), getAfter(in.h, out.h), before});
  }

  // Returns the connection from which the last flow reads: the result of the flow before, which
  // then needn't go through memory, or a new connection for the engine that loads a tensor. A
  // connection is the data that one engine hands to others.
  EngLinkCtx& GetInput() {
    if (last_) return *last_;
    EngLinkCtx& connection = context_.AddConnection();
    connection.sb.producer = kSbl;
    connection.sb.is16Bit = context_.steps.back().elementSize == 2;
    return connection;
  }
  // Lets an engine read the connection, in place of the store engine.
  void Read(EngLinkCtx& connection, Engine engine, const EngineData& data) {
    connection.sb.consumers = (connection.sb.consumers & ~kSte) | engine;
    llvm::erase_if(connection.sb.consumerData,
                   [](const EngineData& d) { return std::holds_alternative<SteData>(d); });
    connection.sb.consumerData.push_back(data);
    connection.sb.isNeverStored = connection.sb.producer != kSbl;
  }
  // Returns a new connection, which an engine writes.
  EngLinkCtx& Write(Engine engine, const EngineData& data, EngLinkCtx* input) {
    EngLinkCtx& connection = context_.AddConnection();
    connection.sb.producer = engine;
    connection.sb.producerData = data;
    connection.sb.is16Bit = context_.steps.back().elementSize == 2;
    if (input) connection.inputs.push_back(input);
    return connection;
  }
  // Lets the store engine read the result of the last flow.
  StepStatus Finish(EngLinkCtx& connection, uint32_t cost) {
    context_.flowCost += kStoreCost + cost;
    connection.sb.consumers = kSte;
    connection.sb.consumerData = {SteData{}};
    last_ = &connection;
    return context_.CheckStep();
  }

  // Adds a flow of the element-wise engine: a sum with a tensor from memory, or an activation.
  StepStatus Compute(bool isSum) {
    const auto status = context_.AddStep();
    if (status != StepStatus::Joined) return status;
    Describe(isSum ? TileComputationKind::ElementWiseOfTwo : TileComputationKind::ElementWise);
    EngLinkCtx& first = GetInput();
    const EweData data = {.firstInput = &first.sb, .isActivation = !isSum, .isElementWise = isSum};
    Read(first, kEwe, data);
    EngLinkCtx* second = nullptr;
    if (isSum) {
      last_ = nullptr;
      second = &GetInput();
      EweData reads = data;
      reads.isSecondInput = true;
      Read(*second, kEwe, reads);
    }
    EngLinkCtx& connection = Write(kEwe, data, &first);
    if (second) connection.inputs.push_back(second);
    return Finish(connection, isSum ? kSumCost : kActivationCost);
  }

  TileContext& context_;
  TileSize tensor_;
  const qir::DataType type_;
  EngLinkCtx* last_ = nullptr;
};

// Returns a line for each flow: its tiles, the rows of the convolution buffer that hold the input
// and the filter, and the banks of the share buffer for everything that its engines write. The line
// begins with the number of tiles along width, height and channels, and the size of the first tile:
// "1x4x1 of 32x8x16" stands for four tiles, one below the other.
inline std::string DescribeTiles(const TileContext& context) {
  std::string text;
  const auto describeRange = [](const UnitRange& range) {
    return fmt::format(" {}-{}", range.begin, range.end - 1);
  };
  // Tiles use two places in turn. Names both, or only one if they are the same.
  const auto describeHalves = [&](const CBPlace::Halves& halves) {
    return describeRange(halves.first) +
           (halves.first == halves.second ? "" : describeRange(halves.second));
  };
  for (size_t i = 0; i < context.steps.size(); ++i) {
    const TileCfg& cfg = context.cfgs[i];
    const TileSize& tile = cfg.output.first;
    text += fmt::format("{}x{}x{} of {}x{}x{}", cfg.counts.w, cfg.counts.h, cfg.counts.c, tile.w,
                        tile.h, tile.c);
    if (context.steps[i].UsesConvolutionBuffer()) {
      const CBPlace& place = context.cbPlaces[i];
      text += fmt::format(", input{}, filter{}", describeHalves(place.activations),
                          describeHalves(place.weights));
    }
    text += ", banks";
    auto place = context.connectionPlaces.begin();
    for (const EngLinkCtx& connection : context.connections) {
      if (connection.step == &context.steps[i])
        text += connection.sb.isDirectLink ? " none" : describeRange(*place);
      ++place;
    }
    text += "\n";
  }
  return text;
}

}  // namespace quiren::zuna::V3_0
