#pragma once

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

// Flows of ZUNA 3.0 as their operations describe them, one behind the other. Each reads what the
// one before has made.

namespace quiren::zuna::V3_0 {

class Flows {
 public:
  // `padding` is the sum of both sides.
  Flows(TileContext& context, const TileSize& input, qir::DataType type)
      : context_(context), tensor_(input), type_(type) {}

  StepStatus Convolve(uint32_t kernel, uint32_t stride, uint32_t padding, uint32_t outputs,
                      TileComputationKind kind = TileComputationKind::Conv, uint32_t dilation = 1) {
    // These load from memory alone.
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
    const uint8_t move = dilation != 1 ? dilation : isFully ? 1 : stride;
    const ConvData data = {.actMode = 1,
                           .strideX = move,
                           .strideY = move,
                           .paddingY = static_cast<uint8_t>(step.padding.top),
                           .paddingX = static_cast<uint8_t>(step.padding.left),
                           .fcBatch = isFully,
                           .isFullyConnected = isFully,
                           .isDepthwise = isDepthwise};
    EngLinkCtx* input = last_;
    if (input) {
      ConvData reads = data;
      reads.actMode = isDepthwise ? 3 : 1;
      Read(*input, kConv, reads);
      input->readerCfg = &context_.cfgs.back();
    }
    EngLinkCtx& link = Write(kConv, data, input);
    link.weightMode = &context_.weightModes.back();
    return Finish(link, 1635);
  }

  StepStatus Activate() { return Compute(/*isSum=*/false); }
  // Of the tensor and one that is loaded.
  StepStatus Add() { return Compute(/*isSum=*/true); }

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
    return Finish(Write(kPool, PoolData{.filterHeight = rows, .isProducer = true}, &input), 305);
  }

  // To `factor` times the size.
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
    return Finish(Write(kResz, data, &input), 305);
  }

  const TileSize& tensor() const { return tensor_; }

 private:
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
  // Padding on the right and below ends with the last window.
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

  // What was stored is handed on instead, or what comes from memory is loaded.
  EngLinkCtx& GetInput() {
    if (last_) return *last_;
    EngLinkCtx& link = context_.AddLink();
    link.sb.producer = kSbl;
    link.sb.is16Bit = context_.steps.back().elementSize == 2;
    return link;
  }
  void Read(EngLinkCtx& link, Engine engine, const EngineData& data) {
    link.sb.consumers = (link.sb.consumers & ~kSte) | engine;
    llvm::erase_if(link.sb.consumerData,
                   [](const EngineData& d) { return std::holds_alternative<SteData>(d); });
    link.sb.consumerData.push_back(data);
    link.sb.isFused = link.sb.producer != kSbl;
  }
  EngLinkCtx& Write(Engine engine, const EngineData& data, EngLinkCtx* input) {
    EngLinkCtx& link = context_.AddLink();
    link.sb.producer = engine;
    link.sb.producerData = data;
    link.sb.is16Bit = context_.steps.back().elementSize == 2;
    if (input) link.inputs.push_back(input);
    return link;
  }
  // `cost`: cycles that it takes to tell the engines, but for the store.
  StepStatus Finish(EngLinkCtx& link, uint32_t cost) {
    context_.flowCost += 324 + cost;
    link.sb.consumers = kSte;
    link.sb.consumerData = {SteData{}};
    last_ = &link;
    return context_.CheckStep();
  }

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
    EngLinkCtx& link = Write(kEwe, data, &first);
    if (second) link.inputs.push_back(second);
    return Finish(link, isSum ? 808 : 369);
  }

  TileContext& context_;
  TileSize tensor_;
  const qir::DataType type_;
  EngLinkCtx* last_ = nullptr;
};

// A line for each flow: its tiles, rows of the convolution buffer for input and filter, and banks
// of the share buffer for all that its engines write.
inline std::string DescribeTiles(const TileContext& context) {
  std::string text;
  const auto getRange = [](const UnitRange& range) {
    return fmt::format(" {}-{}", range.begin, range.end - 1);
  };
  const auto getHalves = [&](const CBPlace::Halves& halves) {
    return getRange(halves.first) + (halves.first == halves.second ? "" : getRange(halves.second));
  };
  for (size_t i = 0; i < context.steps.size(); ++i) {
    const TileCfg& cfg = context.cfgs[i];
    const TileSize& tile = cfg.output.first;
    text += fmt::format("{}x{}x{} of {}x{}x{}", cfg.counts.w, cfg.counts.h, cfg.counts.c, tile.w,
                        tile.h, tile.c);
    if (context.steps[i].UsesConvolutionBuffer()) {
      const CBPlace& place = context.cbPlaces[i];
      text += fmt::format(", input{}, filter{}", getHalves(place.activations),
                          getHalves(place.weights));
    }
    text += ", banks";
    auto place = context.linkPlaces.begin();
    for (const EngLinkCtx& link : context.links) {
      if (link.step == &context.steps[i]) text += link.sb.isDirectLink ? " none" : getRange(*place);
      ++place;
    }
    text += "\n";
  }
  return text;
}

}  // namespace quiren::zuna::V3_0
