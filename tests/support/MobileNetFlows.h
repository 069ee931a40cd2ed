#pragma once

#include <functional>

#include "bench/MobileNet.h"
#include "tests/support/ZunaFlows.h"

// Cuts the flows of a MobileNet into tiles for ZUNA 3.0. A flow is what the engines do for a layer.
// Several flows can be joined: the accelerator then computes them together, tile by tile.
//
//   const std::vector<NamedFlow> flows = MakeMobileNetFlows(bench::MobileNetV1());
//   TileInGroups(flows, type, level, [&](const TileContext& context, size_t begin, size_t end) {});

namespace quiren::zuna::V3_0 {

struct NamedFlow {
  std::string name;
  TileSize input;  // the extents of the tensor that the flow reads
  // Joins the flow to a group. Returns StepStatus::Joined, or why the flow can't join.
  std::function<StepStatus(Flows&)> add;
};

// Returns a flow for each layer of the network but the softmax, and one more for each ReLU6.
inline std::vector<NamedFlow> MakeMobileNetFlows(const std::vector<bench::Layer>& layers) {
  using bench::Layer;
  using Kind = TileComputationKind;
  std::vector<NamedFlow> flows;
  // What the next layer reads: first the image, which has three channels.
  TileSize tensor = {bench::kImageSize, bench::kImageSize, 3};
  for (const Layer& layer : layers) {
    const uint32_t window = layer.window, stride = layer.stride, channels = layer.channels;
    const bench::Same padding = bench::SamePadding(tensor.w, layer);
    const uint32_t paddingSum = padding.before + padding.after;
    switch (layer.kind) {
      case Layer::kConvolution:
      case Layer::kDepthwise: {
        const bool isDepthwise = layer.kind == Layer::kDepthwise;
        const Kind kind = isDepthwise ? Kind::Depthwise : Kind::Conv;
        flows.push_back({isDepthwise ? "depthwise" : "convolution", tensor, [=](Flows& f) {
                           return f.Convolve(window, stride, paddingSum, channels, kind);
                         }});
        break;
      }
      case Layer::kAdd:
        flows.push_back({"sum", tensor, &Flows::Add});
        break;
      case Layer::kAveragePool:
        flows.push_back({"pool", tensor,
                         [=](Flows& f) { return f.Pool(window, /*stride=*/1, /*padding=*/0); }});
        break;
      case Layer::kFullyConnected:
        flows.push_back({"fully connected", tensor, [=](Flows& f) {
                           return f.Convolve(/*kernel=*/1, /*stride=*/1, /*padding=*/0, channels,
                                             Kind::FullyConnected);
                         }});
        break;
      case Layer::kSoftmax:
        break;
    }
    const uint32_t size = layer.size;
    tensor = {size, size, channels};
    if (layer.relu6) flows.push_back({"ReLU", tensor, &Flows::Activate});
  }
  return flows;
}

// The rules for joining flows at a level of optimisation.
struct JoinRules {
  TileOptions options;
  bool mayBypassBuffer = false;  // whether results of convolutions may bypass the share buffer
  // How many flows of a group may use the convolution buffer, not counting the group's first flow.
  uint32_t maxFused = 0;
};

// Returns the rules that the compiler has at this level of optimisation, in DLFPass.cpp.
inline JoinRules GetJoinRules(uint32_t level) {
  switch (level) {
    case 0:
      return {.options = {.maxSteps = 1}};  // each flow is a group of its own
    case 1:
      return {.options = {.maxSteps = 32}, .mayBypassBuffer = true, .maxFused = 0};
    case 2:
      return {.options = {.maxSteps = 32}, .mayBypassBuffer = true, .maxFused = 1};
    default:
      return {.options = {.keepsHistory = true, .reusesInputs = true, .fusesResizes = true},
              .mayBypassBuffer = true,
              .maxFused = 24};
  }
}

// Joins flows to groups, as far as the rules of `level` allow it and there are tiles for them.
// Calls `report(context, begin, end)` for each group: the context has the tiles of the flows from
// `begin` up to `end`. Returns how many flows can't be cut into tiles, not even alone.
template <typename Report>
uint32_t TileInGroups(const std::vector<NamedFlow>& flows, qir::DataType type, uint32_t level,
                      Report&& report) {
  const JoinRules rules = GetJoinRules(level);
  TileContext context(rules.options);
  uint32_t untiled = 0;
  for (size_t begin = 0; begin < flows.size();) {
    size_t end = begin + 1;
    // Find the longest group that begins here. A flow with the status NeedsNextFlow only belongs to
    // it if the next flow can join as well, so `end` stays in front of such a flow until then.
    {
      context.Reset();
      Flows group(context, flows[begin].input, type);
      flows[begin].add(group);
      for (size_t next = end; next < flows.size(); ++next) {
        const StepStatus status = flows[next].add(group);
        if (status != StepStatus::Joined && status != StepStatus::NeedsNextFlow) break;
        context.SetLinksInFlow(rules.mayBypassBuffer);
        const bool isTiled = status == StepStatus::Joined && DoTile(context);
        if (status == StepStatus::Joined && !isTiled) break;
        if (context.fusedSteps > rules.maxFused) break;
        if (isTiled) end = next + 1;
      }
    }

    // Cut the group into tiles once more, without the flows that were tried in vain.
    context.Reset();
    Flows group(context, flows[begin].input, type);
    for (size_t i = begin; i < end; ++i) flows[i].add(group);
    context.SetLinksInFlow(rules.mayBypassBuffer);
    if (DoTile(context)) {
      report(context, begin, end);
    } else {
      ++untiled;
    }
    begin = end;
  }
  return untiled;
}

}  // namespace quiren::zuna::V3_0
