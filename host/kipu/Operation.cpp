// The functions that the KIPU's libraries of operations export, and the objects through which the
// compiler uses an operation.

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

// The values of OpInfo::fusionClass and OpTilingInfo::tileType.
constexpr uint32_t kNeitherFusedNorCut = 0, kElementByElement = 1, kSlidingWindow = 2;

const Kind& FindKind(const KipuOpDesc& description) {
  const auto kind = std::ranges::find_if(GetKinds(), [&](const Kind& candidate) {
    return candidate.type == description.type && candidate.name == description.name;
  });
  Require(kind != GetKinds().end(), "there is no such operation");
  return *kind;
}

// Throws Unsupported if the kernels can't compute the operation that `maker` makes them for.
void Check(const KernelMaker& maker) {
  const KernelCommand kernel = maker.MakeWhole();
  std::vector<const kernels::Tensor*> inputs, outputs;
  for (const KernelOperand& input : kernel.inputs) inputs.push_back(&input.tensor);
  for (const KernelOperand& output : kernel.outputs) outputs.push_back(&output.tensor);
  const char* problem = kernels::Check(kernel.operation, inputs, outputs);
  Require(!problem, problem);
}

// An operation of a network, as the compiler sees it. It tells how the operation can be cut into
// tiles, and records the kernels for these tiles in a batch of commands.
class KernelOperation final : public quiren::kipu::Operation {
 public:
  KernelOperation(const KipuOpDesc& description, Handle<OperationContext> context)
      : context_(std::move(context)),
        info_{.description = description},
        kind_(FindKind(info_.description)),
        maker_(kind_, info_.description) {
    Check(maker_);
    info_.fusionClass = maker_.GetCut() == Cut::kElements ? kElementByElement
                        : maker_.GetCut() == Cut::kWindow ? kSlidingWindow
                                                          : kNeitherFusedNorCut;
    SetTilingInfo();
  }

  void Release() override { delete this; }

  // Gives the compiler the table by which the kernel computes, if it needs one. It becomes a
  // constant of the network.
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
    // When the compiler copies pixels of three bytes into a tile, it adds a fourth byte to each.
    if (hasThreeBytePixels_ && !pitches.empty() && !pitches[0].empty()) pitches[0].back() = 4;
    return pitches;
  }
  std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) override { return shapes; }
  void SetInputShapes(const std::vector<Shape>&) override {}  // each tile has its shape, too

  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) override;

  // Records the kernel that computes one tile of the operation, in the batch of `runtime`. The
  // kernel runs after the events in `waits`, and adds the event of its own end to `done`.
  bool EmitCommands(const RuntimeContext& runtime, const std::vector<BatchEvent>& waits,
                    std::vector<BatchEvent>& done, const KernelTiles& tiles) override {
    // A tile without results needs no kernel. Later commands wait for the events in `done`. Without
    // a kernel, these are the ones that it would have waited for.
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
  void SetTilingInfo();
  // Returns the name of a tile's kernel in profiles, such as "Conv2D_L3_T0": the first tile of
  // layer 3.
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
  bool hasThreeBytePixels_ = false;
};

// Tells the compiler how it may cut the operation into tiles: how small they can be, and for
// operations with windows, such as convolutions, the extents, strides and padding of these windows.
void KernelOperation::SetTilingInfo() {
  const Cut cut = maker_.GetCut();
  if (cut == Cut::kNever) return;
  const auto& inputs = info_.description.inputs;
  const auto& tileIndices = maker_.GetTileIndices();
  tiling_.tileType = info_.fusionClass;

  // Set the extents of the smallest tile of each input. Constants are never cut, and neither are
  // the last two dimensions of element-wise operations.
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!tileIndices[i]) continue;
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
  // The smallest tile of the image is as large as a window, or as a stride if that is larger.
  Shape& smallest = tiling_.basicTileShapes[0];
  smallest = {1, std::min(smallest[kH], std::max(window.height, stride.height)),
              std::min(smallest[kW], std::max(window.width, stride.width)), smallest[kC]};
  const auto& [top, bottom, left, right] = attributes.padding;
  tiling_.pads = {{0, 0}, {top, bottom}, {left, right}, {0, 0}};
  if (!maker_.ReadsPadding()) return;

  // The compiler has to fill the padding with zeros. For quantised 8-bit elements, that is their
  // zero point.
  tiling_.padEnable = std::max({top, bottom, left, right}) > 0;
  using quiren::kipu::DataType;
  const quiren::kipu::KipuTensorDesc& x = inputs[0];
  if (x.type != DataType::kUInt8 && x.type != DataType::kInt8) return;
  tiling_.padValue = static_cast<uint8_t>(x.quantisation.zeroPoints[0]);

  // GetInputPitches makes room for a fourth byte, which the compiler adds to pixels of three bytes.
  hasThreeBytePixels_ = x.dimensions[kC] == 3;
}

// Rows or columns from number `begin` on, and before number `end`.
struct Range {
  int32_t begin, end;
};

// Returns which rows of a convolution's or pool's result can be computed from the rows `part` of
// its image: those whose windows lie completely in this part, not counting the padding around the
// image. Columns work in the same way. `padding` is the number of rows that the first window begins
// before the image.
Range GetComputableRange(Range part, int32_t imageRows, int32_t resultRows, int32_t window,
                         int32_t stride, int32_t padding) {
  int32_t first = 0;
  if (part.begin != 0) first = (part.begin + padding + stride - 1) / stride;

  int32_t end = 0;
  if (part.end == imageRows) {
    end = resultRows;
  } else if (part.end + padding >= window) {
    end = (part.end + padding - window) / stride + 1;
  }

  first = std::min(first, resultRows);
  return {first, std::max(first, std::min(end, resultRows))};
}

// Returns which part of each output can be computed from these parts of the inputs. The compiler
// needs that to cut several operations in a row into tiles.
std::vector<TileRegion> KernelOperation::GetOutputShapeOffset(
    const std::vector<TileRegion>& inputs) {
  const KipuOpDesc& description = info_.description;
  std::vector<TileRegion> regions;
  for (const auto& output : description.outputs) {
    regions.push_back({output.dimensions, Shape(output.dimensions.size(), 0)});
  }

  if (maker_.GetCut() == Cut::kElements) {
    // An element-wise operation: the output has the same part as the first input that isn't
    // constant.
    for (size_t i = 0; i < description.inputs.size(); ++i) {
      const std::optional<size_t> tileIndex = maker_.GetTileIndices()[i];
      if (!tileIndex || description.inputs[i].role == quiren::kipu::Role::kConstant) continue;
      regions[0] = inputs.at(*tileIndex);
      break;
    }
  } else if (maker_.GetCut() == Cut::kWindow) {
    const TileRegion& x = inputs.at(0);
    const Shape& wholeShape = description.inputs[0].dimensions;
    TileRegion& result = regions[0];
    const auto setRange = [&](Dimension i, int32_t window, int32_t stride, int32_t padding) {
      const Range part = {x.offset[i], x.offset[i] + x.shape[i]};
      const Range computable =
          GetComputableRange(part, wholeShape[i], result.shape[i], window, stride, padding);
      result.offset[i] = computable.begin;
      result.shape[i] = computable.end - computable.begin;
    };
    const kernels::Attributes& attributes = maker_.GetAttributes();
    setRange(kH, tiling_.kernelH, tiling_.strideH, attributes.padding.top);
    setRange(kW, tiling_.kernelW, tiling_.strideW, attributes.padding.left);
    result.shape[kN] = x.shape[kN];
    result.offset[kN] = x.offset[kN];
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
    host::kipu::Check(KernelMaker(host::kipu::FindKind(description), description));
    return true;
  } catch (const std::exception& problem) {
    if (reason) *reason = problem.what();
    return false;
  }
}

// Returns whether an activation can be fused with the operation, so that one kernel computes both.
// The compiler asks that before it fuses them.
bool IsActivationSupported(const KipuOpDesc& description, uint32_t activation) {
  using kernels::Op;
  // The kernels of the operations that can have a fused activation.
  constexpr Op kWithBounds[] = {Op::kConv2D,      Op::kDepthwiseConv2D,
                                Op::kAveragePool, Op::kL2Pool,
                                Op::kMaxPool,     Op::kFullyConnected,
                                Op::kAdd,         Op::kSub,
                                Op::kMul,         Op::kDiv};
  return host::Guard(host::kipu::kLibrary, false, [&] {
    return activation <= static_cast<uint32_t>(FusedActivation::kReLU6) &&
           std::ranges::count(kWithBounds, host::kipu::FindKind(description).op) > 0;
  });
}

bool IsDynamicShapeSupported(const KipuOpDesc&) { return false; }

}  // namespace quiren::kipu
