#include "tests/proprietary/backends/kipu/RandomNetwork.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <numeric>

#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/Csv.h"
#include "tests/support/KipuGroups.h"

namespace quiren::kipu::test {
namespace {

using Kind = TestOperation::Kind;

constexpr uint32_t kChannelsFirst = 2;  // a value of OpTilingInfo::layout; 0 and 1: channels last

// Which dimensions of a tensor are its height, width and channels; -1 for none.
struct Axes {
  int32_t height, width, channels;
};
Axes GetAxes(uint32_t layout, size_t rank) {
  const auto last = static_cast<int32_t>(rank) - 1;
  if (rank == 2) return {0, 1, -1};
  return layout == kChannelsFirst ? Axes{last - 1, last, last - 2} : Axes{last - 2, last - 1, last};
}

KipuTensorDesc MakeDescription(const qir::Tensor& tensor) {
  KipuTensorDesc description;
  description.dimensions = MakeShape(tensor.shape);
  description.quantisation = MakeQuantInfo(tensor.shape);
  if (tensor.IsConstant()) description.role = Role::kConstant;
  return description;
}

std::string ToText(const Shape& shape) { return fmt::format("{}", fmt::join(shape, "x")); }
std::string ToText(const qir::Tensor& tensor) {
  return fmt::format("{}: {} of {} bytes", tensor.GetId(), ToText(MakeShape(tensor.shape)),
                     qir::GetDataTypeSize(tensor.shape.type));
}

// Describes an operation that was drawn, for messages about faults: what it reads, its windows,
// and what it has told the compiler about its tiles.
std::string ToText(const TestOperation& operation, const qir::Layer& layer) {
  std::string text = operation.kind == Kind::kElements ? "elements of"
                     : operation.kind == Kind::kWindow ? "window over"
                                                       : "whole of";
  for (const qir::Tensor* operand : layer.GetInputTensors()) {
    text += fmt::format(" {}{}", operand->GetId(), operand->IsConstant() ? " (constant)" : "");
  }
  // A window looks like "3 by 2 with 1+0": size 3, stride 2, and a border of 1 in front.
  for (const TestOperation::Window& window : operation.windows) {
    if (operation.kind != Kind::kWindow) break;
    text += fmt::format(", {} by {} with {}+{}", window.size, window.stride, window.before,
                        window.after);
  }
  const OpTilingInfo& tiling = operation.tiling;
  if (tiling.padEnable) text += fmt::format(", to be filled in mode {}", tiling.padMode);
  if (operation.ownConstants != 0) text += fmt::format(", {} own", operation.ownConstants);
  if (operation.rowUnit != 1) text += fmt::format(", rows by {}", operation.rowUnit);
  if (!tiling.basicTileShapes.empty()) text += ", cut to " + ToText(tiling.basicTileShapes[0]);
  if (tiling.skipSearch) text += ", no search";
  if (!operation.info.keepsIOInL1) text += ", not in L1";
  text += " ->";
  for (const qir::OpResult& result : layer.GetOutputs()) text += ' ' + ToText(result);
  return text;
}

}  // namespace

int32_t RandomNetwork::Draw(int32_t from, int32_t to) {
  return from + static_cast<int32_t>(random_() % (to - from + 1));
}

// Draws the chip's memory, the tuning keys, and a network of up to six operations. The same seed
// always gives the same network.
RandomNetwork::RandomNetwork(uint32_t seed) : random_(seed) {
  DrawMemory();
  DrawKeys();

  layout_ = DrawOneIn(4) ? kChannelsFirst : Draw(0, 1);
  rank_ = DrawOneIn(6) ? Draw(2, 3) : 4;
  isChain_ = DrawOneIn(2);
  if (DrawOneIn(4)) window_ = DrawWindow(/*extent=*/8);

  for (int32_t i = DrawOneIn(3) ? 2 : 1; i != 0; --i) AddInput();
  for (int32_t i = Draw(1, 6); i != 0; --i) AddOperation();
  AddOutputs();

  network = NetworkInfo(graph_);
  AddConstants();
  DrawGroups();
}

RandomNetwork::~RandomNetwork() {
  operations.clear();  // they release what made_ holds
  host::ResetSystemProperties();
}

// Draws the sizes of L1 and L2 in bytes, and the alignment of buffers in them. About one network in
// three has no L2.
void RandomNetwork::DrawMemory() {
  config.l1Alignment = 1 << Draw(0, 6);
  config.l2Alignment = 1 << Draw(0, 6);
  config.l1Size = Draw(512, DrawOneIn(2) ? 2048 : 16384);
  config.l2Size = DrawOneIn(3) ? 0 : Draw(0, 65536);
  config.l1Capacity = config.l1Size * 3 / 4;
  config.l2Capacity = config.l2Size;
  text_ += fmt::format("L1 {} bytes by {}, L2 {} bytes by {}\n", config.l1Size, config.l1Alignment,
                       config.l2Size, config.l2Alignment);
}

void RandomNetwork::SetKey(const char* name, int32_t value) {
  host::SetSystemProperty(std::string("debug.quiren.kipu.") + name, std::to_string(value));
  text_ += fmt::format("{}={}\n", name, value);
}

// Sets some tuning keys to random values. They change how the network is cut into tiles and
// where its buffers lie, but must never change its results.
void RandomNetwork::DrawKeys() {
  SetKey("KIPUMemoryPlanAlgorithm", Draw(0, 2));
  // Any power of two from 64 to 4096, but most often 64.
  SetKey("KIPUInitTileSize", 64 << std::max(Draw(-9, 6), 0));
  // One in `networks` networks sets the key to one of these values, instead of its default.
  struct Key {
    const char* name;
    int32_t networks;
    std::vector<int32_t> values;
  };
  for (const Key& key : {
           Key{"KIPUPingPongMemPreference", 3, {2, 3}},
           Key{"KIPUTempBufferL1Threshold", 3, {0, 64, 512}},
           Key{"KIPUKeepBufferL1First", 2, {1}},
           Key{"KIPUPreloadPropConst", 4, {0}},
           Key{"KIPUReusePreloadPropConst", 3, {1}},
           Key{"KIPUMaxReusePreloadSize", 3, {0, 64}},
           Key{"KIPUPreloadMemPreference", 3, {2, 3}},
           Key{"KIPUFusionIOToL1", 3, {0}},
           Key{"KIPUMaxPreloadSize", 2, {0, 64, 512}},
           Key{"KIPUAutoTiling", 12, {0}},
           Key{"KIPUAdjustInitTileSize", 2, {0}},
           Key{"KIPUMaxATLoop", 4, {1, 8}},
           Key{"KIPUATMemHeuristic", 3, {1000}},
           Key{"KIPUMinATNum", 4, {1, 32}},
           Key{"KIPUPreferDMATile", 4, {0}},
           Key{"KIPUAddExtraTile", 12, {1}},
           Key{"KIPUInPitchShift", 12, {1, 5}},
           Key{"KIPUOutPitchShift", 12, {1, 5}},
       }) {
    if (!DrawOneIn(key.networks)) continue;
    SetKey(key.name, key.values[Draw(0, static_cast<int32_t>(key.values.size()) - 1)]);
  }
}

// Returns a tensor type with the extents `shape`, a random integer type, and the scale 1.
qir::Shape RandomNetwork::DrawType(const Shape& shape) {
  using enum qir::DataType;
  const qir::DataType type = std::array{UInt8Asymmetric, UInt8, Int16, Int32}[Draw(0, 3)];
  const int32_t zeroPoint = type == UInt8Asymmetric ? Draw(0, 255) : 0;
  return {type, qir::Dimensions(std::vector<uint32_t>(shape.begin(), shape.end())), 1, zeroPoint};
}

void RandomNetwork::AddInput() {
  const Axes axes = GetAxes(layout_, rank_);
  Shape shape(rank_, 1);
  shape[axes.height] = DrawOneIn(2) ? Draw(8, 24) : Draw(1, 10);
  shape[axes.width] = DrawOneIn(2) ? Draw(6, 16) : Draw(1, 8);
  if (axes.channels >= 0) shape[axes.channels] = Draw(1, 3);
  // The input is often as large as the one before it, so that an operation can read both.
  if (!tensors_.empty() && !DrawOneIn(3)) shape = MakeShape(tensors_.back()->shape);
  tensors_.push_back(graph_.AddInput(DrawType(shape), {uint32_t(tensors_.size()), 0, true}));
  text_ += "input " + ToText(*tensors_.back()) + '\n';
}

// Draws a tensor for an operation to read. Most often, this is the latest one.
qir::Tensor* RandomNetwork::DrawOperand() {
  const auto last = static_cast<int32_t>(tensors_.size()) - 1;
  return tensors_[!isChain_ && DrawOneIn(3) ? Draw(0, last) : last];
}

// Draws a sliding window along a dimension with `extent` elements. In some networks, all
// operations share one window, `window_`, as long as it fits.
RandomNetwork::Window RandomNetwork::DrawWindow(int32_t extent) {
  const auto fits = [&](const Window& window) {
    return window.size <= extent + window.before + window.after;
  };
  if (window_ && fits(*window_)) return *window_;
  for (;;) {
    Window window;
    window.size = DrawOneIn(3) ? Draw(1, 7) : Draw(1, 3);
    window.stride = DrawOneIn(2) ? Draw(1, 4) : 1;
    if (DrawOneIn(2)) window.before = Draw(0, window.size - 1);
    if (DrawOneIn(2)) window.after = Draw(0, window.size - 1);
    if (fits(window)) return window;
  }
}

// Draws the smallest tile that an operation accepts for an input.
Shape RandomNetwork::DrawTile(const Shape& whole, Kind kind) {
  Shape tile = whole;
  const Axes axes = GetAxes(layout_, rank_);
  const auto cut = [&](int32_t axis) { tile[axis] = DrawOneIn(2) ? 1 : Draw(1, whole[axis]); };
  if (!DrawOneIn(6)) cut(axes.height);
  if (DrawOneIn(2)) cut(axes.width);
  if (kind == Kind::kElements && axes.channels >= 0 && DrawOneIn(6)) cut(axes.channels);
  return tile;
}

// Draws which tensors an operation reads: one or two of those that exist already, and sometimes
// a constant besides.
std::vector<qir::Tensor*> RandomNetwork::DrawOperands(Kind kind) {
  std::vector<qir::Tensor*> operands = {DrawOperand()};

  // An operation that works element by element needs operands of the same size.
  if (kind != Kind::kWindow && DrawOneIn(2)) {
    std::vector<qir::Tensor*> others;
    for (qir::Tensor* tensor : tensors_) {
      if (kind == Kind::kWhole || tensor->shape.extents() == operands[0]->shape.extents()) {
        others.push_back(tensor);
      }
    }
    operands.push_back(others[Draw(0, static_cast<int32_t>(others.size()) - 1)]);
  }

  if (DrawOneIn(4)) {
    Shape shape(rank_, 1);
    shape.back() = Draw(1, 9);
    operands.push_back(context_.CreateFilledConstant(DrawType(shape), 0));
  }
  return operands;
}

// Adds a layer and the operation that computes it. The operation computes element by element, by
// sliding windows, or from whole tensors; only the first two kinds can be cut into tiles.
void RandomNetwork::AddOperation() {
  const Kind kind = !isChain_ && DrawOneIn(4) ? Kind::kWhole
                    : DrawOneIn(2)            ? Kind::kElements
                                              : Kind::kWindow;
  const Axes axes = GetAxes(layout_, rank_);
  const std::vector<qir::Tensor*> operands = DrawOperands(kind);

  // Find out how large the results are.
  std::vector<Window> windows(rank_);
  Shape shape = MakeShape(operands[0]->shape);
  if (kind == Kind::kWhole) {
    std::swap(shape[axes.height], shape[axes.width]);
  } else if (kind == Kind::kWindow) {
    for (const int32_t axis : {axes.height, axes.width}) {
      windows[axis] = DrawWindow(shape[axis]);
      shape[axis] = windows[axis].CountResults(shape[axis]);
    }
    if (axes.channels >= 0) shape[axes.channels] = Draw(1, 3);
  }

  // Add the layer. One in eight has two results.
  std::vector<qir::Shape> results = {DrawType(shape)};
  if (DrawOneIn(8)) results.push_back(DrawType(shape));
  auto* layer = qir::GraphBuilder(graph_).Create<qir::CommonCustomLayer>(results, operands);

  // Make the operation, and draw what it tells the compiler about itself.
  TestOperation& made = made_.emplace_back(kind, windows, axes.channels);
  for (const qir::Tensor* operand : operands) {
    made.info.description.inputs.push_back(MakeDescription(*operand));
  }
  for (qir::OpResult& result : layer->GetOutputs()) {
    made.info.description.outputs.push_back(MakeDescription(result));
    tensors_.push_back(&result);
  }
  made.info.fusionClass = kind == Kind::kElements ? 1 : kind == Kind::kWindow ? 2 : 0;
  made.info.keepsIOInL1 = !DrawOneIn(3);
  made.info.preloadsConstants = !DrawOneIn(3);
  if (DrawOneIn(6)) made.rowUnit = Draw(2, 8);
  if (DrawOneIn(4)) made.ownConstants = Draw(1, 2);
  DrawTiling(made, qir::GetDataTypeSize(operands[0]->shape.type));
  text_ += fmt::format("{}: {}\n", made_.size() - 1, ToText(made, *layer));
}

// Draws how a border is filled, a PadMode. The modes from kPadWithEdge on repeat elements of the
// tensor, so they are only chosen if the tensor is larger than its border in each dimension.
uint32_t RandomNetwork::DrawPadMode(const TestOperation& operation) {
  const Shape& extents = operation.info.description.inputs[0].dimensions;
  for (size_t i = 0; i < extents.size(); ++i) {
    const Window& window = operation.windows[i];
    if (std::max(window.before, window.after) >= extents[i]) {
      return Draw(kPadWithValue, kPadWithZeroPoint);
    }
  }
  return Draw(kPadWithZeroPoint, kPadAlternating);
}

// Draws what an operation tells the compiler about its tiles, such as the border of its first
// operand and the smallest tile that it accepts. `elementBytes` is the size of an element of
// that operand.
void RandomNetwork::DrawTiling(TestOperation& operation, uint32_t elementBytes) {
  const Axes axes = GetAxes(layout_, rank_);
  OpTilingInfo& tiling = operation.tiling;
  tiling.tileType = operation.info.fusionClass;
  tiling.layout = layout_;
  tiling.strideH = operation.windows[axes.height].stride;
  tiling.strideW = operation.windows[axes.width].stride;
  tiling.kernelH = operation.windows[axes.height].size;
  tiling.kernelW = operation.windows[axes.width].size;
  for (const Window& window : operation.windows) {
    tiling.pads.emplace_back(window.before, window.after);
  }
  tiling.padEnable = operation.kind == Kind::kWindow && !DrawOneIn(3);
  tiling.padValue = Draw(0, elementBytes == 1 ? 0xFF : 0x7FFF);
  if (tiling.padEnable && DrawOneIn(2)) tiling.padMode = DrawPadMode(operation);
  if (DrawOneIn(4)) tiling.tileDim = Draw(0, static_cast<int32_t>(rank_) - 1);
  if (DrawOneIn(3)) tiling.extraBytes = Draw(0, 255);
  tiling.skipSearch = DrawOneIn(3);
  if (DrawOneIn(8)) return;  // no tiles
  const std::vector<KipuTensorDesc>& inputs = operation.info.description.inputs;
  const Shape tile = DrawTile(inputs[0].dimensions, operation.kind);
  for (const KipuTensorDesc& input : inputs) {
    tiling.basicTileShapes.push_back(input.role == Role::kConstant ? input.dimensions : tile);
  }
}

// Makes results of the operations outputs of the graph: all that no operation reads, and some
// others.
void RandomNetwork::AddOutputs() {
  text_ += "outputs:";
  for (qir::Tensor* tensor : tensors_) {
    const qir::Layer* producer = tensor->GetProducer();
    if (!producer) continue;
    // Only the first result of an operation has to be read by something.
    const bool isNeeded = tensor->uses.empty() && producer->GetOutput(0) == tensor;
    if (!isNeeded && !DrawOneIn(6)) continue;
    graph_.AddOutput(tensor, {static_cast<uint32_t>(graph_.outputs.size()), 0, true});
    text_ += fmt::format(" {}", tensor->GetId());
  }
  text_ += '\n';
}

// Adds the constants that the operations make for themselves, and draws the contents of all
// inputs and constants.
void RandomNetwork::AddConstants() {
  for (uint32_t layer = 0; layer < made_.size(); ++layer) {
    for (uint32_t i = 0; i < made_[layer].ownConstants; ++i) {
      network.AddProprietaryConst(layer, qir::TakeTensorId(), Draw(1, DrawOneIn(2) ? 16 : 300));
    }
  }
  for (uint32_t layer = 0; layer < made_.size(); ++layer) {
    for (const Id id : network.GetLayerInputs(layer)) {
      if (network.GetProducer(id) >= 0) continue;
      std::vector<uint8_t>& bytes = contents[id];
      bytes.resize(GetByteSize(network, id));
      for (uint8_t& byte : bytes) byte = random_();
    }
  }
}

// Hands the operations to the compiler, and decides which of them run together, tile by tile.
// The compiler groups them itself in some networks; in the others, the groups are random.
void RandomNetwork::DrawGroups() {
  for (TestOperation& operation : made_) {
    KipuOp& op = operations.emplace_back();
    op.operation.reset(&operation);
    op.context = &contexts_.emplace_back();
    op.info = operation.info;
    op.tiling = operation.tiling;
  }

  // 0: the compiler groups the operations; 1: random groups, in a random order; 2 and 3: random
  // groups, in the order of the layers; 4 and 5: each operation runs alone.
  const int32_t kind = Draw(0, 5);
  if (kind == 0) {
    host::SetSystemProperty("debug.quiren.kipu.KIPUAutoFusion", "1");
    groups = *quiren::test::GroupOperations(graph_, operations);
  } else {
    // Make groups as a developer's file can list them: in any order in which each operation comes
    // after those whose results it reads.
    std::vector<uint32_t> order(made_.size());
    std::iota(order.begin(), order.end(), 0);
    for (size_t i = 1; i < order.size() && kind == 1; ++i) {
      const std::vector<Id>& inputs = network.GetLayerInputs(order[i]);
      const bool isReader = std::any_of(inputs.begin(), inputs.end(), [&](Id id) {
        return network.GetProducer(id) == static_cast<int32_t>(order[i - 1]);
      });
      if (!isReader && DrawOneIn(2)) std::swap(order[i - 1], order[i]);
    }
    for (const uint32_t layer : order) {
      if (groups.empty() || kind > 3 || DrawOneIn(3)) groups.emplace_back();
      groups.back().push_back(layer);
    }
  }
  text_ += "groups: " + std::string(kind == 0   ? "automatic "
                                    : kind == 1 ? "in another order "
                                                : "");
  for (const std::vector<uint32_t>& group : groups) {
    for (const uint32_t layer : group) contexts_[layer].group = group;
    text_ += fmt::format("[{}]", fmt::join(group, " "));
  }
  text_ += '\n';
}

Kernel RandomNetwork::GetKernel() const {
  return [this](uint32_t operation, const auto& inputs, const auto& outputs) {
    made_[operation].Compute(inputs, outputs);
  };
}

// Computes the right results, to compare others with: operation by operation, on whole tensors.
std::map<Id, std::vector<uint8_t>> RandomNetwork::Compute() const {
  Memory memory;
  const auto getView = [&](Id id) {
    const auto [region, isNew] = memory.regions.try_emplace(id);
    if (isNew) {
      region->second = {memory.bytes.size(), GetByteSize(network, id)};
      const auto known = contents.find(id);
      if (known != contents.end()) {
        memory.bytes.insert(memory.bytes.end(), known->second.begin(), known->second.end());
      }
      memory.bytes.resize(region->second.begin + region->second.size);
    }
    return TileView(memory, id, network.GetShape(id), GetElementBytes(network, id));
  };
  for (uint32_t layer = 0; layer < made_.size(); ++layer) {
    std::vector<TileView> inputs, outputs;
    for (const Id id : network.GetLayerInputs(layer)) inputs.push_back(getView(id));
    for (const Id id : network.GetLayerOutputs(layer)) outputs.push_back(getView(id));
    inputs[0].border = made_[layer].GetBorder();
    made_[layer].Compute(inputs, outputs);
  }
  std::map<Id, std::vector<uint8_t>> results;
  for (const qir::OutputLayer* output : graph_.outputs) {
    const Id id = output->GetInput(0)->GetId();
    results[id] = memory.Get(id);
  }
  return results;
}

}  // namespace quiren::kipu::test
