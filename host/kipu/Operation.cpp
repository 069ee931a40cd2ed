// The objects that stand for operations, and the entry points of their libraries.

#include <algorithm>
#include <cstring>

#include "host/kipu/KernelMaker.h"
#include "host/platform/StandInLog.h"

namespace quiren::host::kipu {
namespace {

using quiren::kipu::BatchEvent;
using quiren::kipu::Handle;
using quiren::kipu::KernelTiles;
using quiren::kipu::KipuOpDesc;
using quiren::kipu::OperationContext;
using quiren::kipu::OpInfo;
using quiren::kipu::OpTilingInfo;
using quiren::kipu::RuntimeContext;
using quiren::kipu::Shape;
using quiren::kipu::TileBufferDesc;
using quiren::kipu::TileRegion;

constexpr char kLibrary[] = "kipu_operations";

const Kind& Find(const KipuOpDesc& description) {
  const auto kind = std::ranges::find_if(GetKinds(), [&](const Kind& candidate) {
    return candidate.type == description.type && candidate.name == description.name;
  });
  Require(kind != GetKinds().end(), "there is no such operation");
  return *kind;
}

// What keeps the whole operation from being computed is thrown.
void Check(const KernelMaker& maker) {
  const KernelCommand kernel = maker.MakeWhole();
  std::vector<const kernels::Tensor*> inputs, outputs;
  for (const KernelOperand& input : kernel.inputs) inputs.push_back(&input.tensor);
  for (const KernelOperand& output : kernel.outputs) outputs.push_back(&output.tensor);
  const char* problem = kernels::Check(kernel.operation, inputs, outputs);
  Require(!problem, problem);
}

class KernelOperation final : public quiren::kipu::Operation {
 public:
  KernelOperation(const KipuOpDesc& description, Handle<OperationContext> context)
      : context_(std::move(context)),
        info_{.description = description},
        kind_(Find(info_.description)),
        maker_(kind_, info_.description) {
    Check(maker_);
    info_.fusionClass = maker_.GetCut() == Cut::kElements ? 1
                        : maker_.GetCut() == Cut::kWindow ? 2
                                                          : 0;
    Describe();
  }

  void Release() override { delete this; }

  void Prepare() override {
    const std::vector<uint8_t> table = maker_.MakeTable();
    if (table.empty()) return;
    void* memory = context_->memory->AddProprietaryConstTensor(
        static_cast<int32_t>(context_->index), static_cast<uint32_t>(table.size()), "table");
    if (memory) std::memcpy(memory, table.data(), table.size());
  }

  const OpInfo* GetOpInfo() override { return &info_; }
  const OpTilingInfo* GetTileInfo() override { return &tiling_; }

  std::vector<Shape> GetInputPitches(const std::vector<Shape>& paddedShapes) override {
    std::vector<Shape> pitches = paddedShapes;
    // Pixels of three bytes are brought in as pixels of four.
    if (isOfThreeBytes_ && !pitches.empty() && !pitches[0].empty()) pitches[0].back() = 4;
    return pitches;
  }
  std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) override { return shapes; }
  void SetInputShapes(const std::vector<Shape>&) override {}  // each tile says it, too

  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) override;

  bool EmitCommands(const RuntimeContext& runtime, const std::vector<BatchEvent>& waits,
                    std::vector<BatchEvent>& done, const KernelTiles& tiles) override {
    const auto isEmpty = [](const TileBufferDesc& tile) {
      return tile.handle == quiren::kipu::kNoId || std::ranges::count(tile.bufferShape, 0) > 0;
    };
    if (std::ranges::all_of(tiles.outputs, isEmpty)) {
      done.insert(done.end(), waits.begin(), waits.end());
      return true;
    }
    return Guard(kLibrary, false, [&] {
      KernelCommand kernel = maker_.Make(tiles, context_->memory);
      kernel.name = MakeName(tiles);
      const BatchEvent event = RecordKernel(runtime.batch.get(), kernel, waits);
      if (event) done.push_back(event);
      return event != nullptr;
    });
  }

 private:
  void Describe();
  std::string MakeName(const KernelTiles& tiles) const {
    uint32_t tile = 0;
    for (size_t i = 0; i < std::min(tiles.tileIndexes.size(), tiles.tileCounts.size()); ++i) {
      tile = tile * tiles.tileCounts[i] + tiles.tileIndexes[i];
    }
    return fmt::format("{}_L{}_T{}", *kind_.name ? kind_.name : kernels::NameOf(kind_.op),
                       context_->index, tile);
  }

  const Handle<OperationContext> context_;
  OpInfo info_;
  const Kind& kind_;
  KernelMaker maker_;
  OpTilingInfo tiling_;
  bool isOfThreeBytes_ = false;
};

void KernelOperation::Describe() {
  const Cut cut = maker_.GetCut();
  if (cut == Cut::kNever) return;
  const auto& inputs = info_.description.inputs;
  const auto& places = maker_.GetPlaces();
  tiling_.tileType = info_.fusionClass;
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!places[i]) continue;
    Shape& smallest = tiling_.basicTileShapes.emplace_back(inputs[i].dimensions);
    if (cut == Cut::kWindow || inputs[i].role == quiren::kipu::Role::kConstant) continue;
    for (size_t k = 0; k + 2 < smallest.size(); ++k) smallest[k] = 1;
  }
  if (cut != Cut::kWindow) return;

  const kernels::Attributes& attributes = maker_.GetAttributes();
  const kernels::Size window = maker_.GetWindow(), stride = attributes.stride;
  tiling_.strideW = stride.width;
  tiling_.strideH = stride.height;
  tiling_.kernelW = window.width;
  tiling_.kernelH = window.height;
  Shape& smallest = tiling_.basicTileShapes[0];
  smallest = {1, std::min(smallest[1], std::max(window.height, stride.height)),
              std::min(smallest[2], std::max(window.width, stride.width)), smallest[3]};
  const auto& [top, bottom, left, right] = attributes.padding;
  tiling_.pads = {{0, 0}, {top, bottom}, {left, right}, {0, 0}};
  if (!maker_.ReadsBorder()) return;

  tiling_.padEnable = std::max({top, bottom, left, right}) > 0;
  using quiren::kipu::DataType;
  const quiren::kipu::KipuTensorDesc& x = inputs[0];
  if (x.type != DataType::kUInt8 && x.type != DataType::kInt8) return;
  tiling_.padValue = static_cast<uint8_t>(x.quantisation.zeroPoints[0]);
  isOfThreeBytes_ = x.dimensions[3] == 3;
}

std::vector<TileRegion> KernelOperation::GetOutputShapeOffset(
    const std::vector<TileRegion>& inputs) {
  const KipuOpDesc& description = info_.description;
  std::vector<TileRegion> regions;
  for (const auto& output : description.outputs) {
    regions.push_back({output.dimensions, Shape(output.dimensions.size(), 0)});
  }
  if (maker_.GetCut() == Cut::kElements) {
    for (size_t i = 0; i < description.inputs.size(); ++i) {
      const std::optional<size_t> place = maker_.GetPlaces()[i];
      if (!place || description.inputs[i].role == quiren::kipu::Role::kConstant) continue;
      regions[0] = inputs.at(*place);
      break;
    }
  } else if (maker_.GetCut() == Cut::kWindow) {
    const TileRegion& x = inputs.at(0);
    const Shape& whole = description.inputs[0].dimensions;
    TileRegion& result = regions[0];
    const auto cut = [&](size_t i, int32_t window, int32_t stride, int32_t border) {
      const int32_t all = result.shape[i], begin = x.offset[i], end = begin + x.shape[i];
      const int32_t first = begin == 0 ? 0 : (begin + border + stride - 1) / stride;
      const int32_t last = end == whole[i]         ? all
                           : end + border < window ? 0
                                                   : (end + border - window) / stride + 1;
      result.offset[i] = std::min(first, all);
      result.shape[i] = std::max(0, std::min(last, all) - result.offset[i]);
    };
    const kernels::Attributes& attributes = maker_.GetAttributes();
    cut(1, tiling_.kernelH, tiling_.strideH, attributes.padding.top);
    cut(2, tiling_.kernelW, tiling_.strideW, attributes.padding.left);
    result.shape[0] = x.shape[0];
    result.offset[0] = x.offset[0];
  }
  return regions;
}

}  // namespace
}  // namespace quiren::host::kipu

namespace quiren::kipu {

using host::kipu::KernelMaker;

void GetKipuOpList(std::vector<KipuOpListEntry>* list) {
  for (const host::kipu::Kind& kind : host::kipu::GetKinds()) {
    list->push_back({static_cast<uint32_t>(kind.type), kind.name, ""});
  }
}

void CreateKipuOp(uint32_t, std::string, const KipuOpDesc& description,
                  Handle<OperationContext> context, Handle<Operation>& operation,
                  std::function<void*(size_t)>) {
  host::Guard(host::kipu::kLibrary, false, [&] {
    operation = Handle<Operation>(new host::kipu::KernelOperation(description, std::move(context)),
                                  [](Operation* made) { made->Release(); });
    return true;
  });
}

bool IsSupportedOp(const KipuOpDesc& description, std::string* reason) {
  try {
    host::kipu::Check(KernelMaker(host::kipu::Find(description), description));
    return true;
  } catch (const std::exception& problem) {
    if (reason) *reason = problem.what();
    return false;
  }
}

bool IsActivationSupported(const KipuOpDesc& description, uint32_t activation) {
  using kernels::Op;
  constexpr Op kWithBounds[] = {Op::kConv2D,      Op::kDepthwiseConv2D,
                                Op::kAveragePool, Op::kL2Pool,
                                Op::kMaxPool,     Op::kFullyConnected,
                                Op::kAdd,         Op::kSub,
                                Op::kMul,         Op::kDiv};
  return host::Guard(host::kipu::kLibrary, false, [&] {
    return activation <= static_cast<uint32_t>(FusedActivation::kReLU6) &&
           std::ranges::count(kWithBounds, host::kipu::Find(description).op) > 0;
  });
}

bool IsDynamicShapeSupported(const KipuOpDesc&) { return false; }

}  // namespace quiren::kipu
