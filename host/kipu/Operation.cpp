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

  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputParts) override;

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
  void SetWindowInfo();
  void SetPaddingInfo();
  TileRegion GetComputableRegion(const TileRegion& image) const;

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

// Tells the compiler how it may cut the operation into tiles, and how small the tiles of each input
// can be.
void KernelOperation::SetTilingInfo() {
  const Cut cut = maker_.GetCut();
  if (cut == Cut::kNever) return;  // `tiling_` says so by default

  tiling_.tileType = info_.fusionClass;  // tileType has the same values as fusionClass

  const auto& inputs = info_.description.inputs;
  for (size_t i = 0; i < inputs.size(); ++i) {
    // Some inputs have no tiles, such as the axis of ArgMax. These have no tile index.
    const bool hasTiles = maker_.GetTileIndices()[i].has_value();
    if (!hasTiles) continue;
    Shape& smallest = tiling_.basicTileShapes.emplace_back(inputs[i].dimensions);

    // Element-wise operations can be cut along all dimensions but the last two. Constants are never
    // cut.
    const bool isConstant = inputs[i].role == quiren::kipu::Role::kConstant;
    if (cut == Cut::kElements && !isConstant) {
      for (size_t k = 0; k + 2 < smallest.size(); ++k) smallest[k] = 1;
    }
  }
  if (cut == Cut::kWindow) SetWindowInfo();
}

// Tells the compiler which windows a convolution or pool has, and how small the tiles of its image
// can be.
void KernelOperation::SetWindowInfo() {
  const kernels::Attributes& attributes = maker_.GetAttributes();
  const kernels::Size window = maker_.GetWindow(), stride = attributes.stride;
  tiling_.strideW = stride.width;
  tiling_.strideH = stride.height;
  tiling_.kernelW = window.width;
  tiling_.kernelH = window.height;

  // The smallest tile of the image is as large as a window, or as a stride if that is larger. If
  // the image is smaller, it is the whole image.
  Shape& smallest = tiling_.basicTileShapes[0];
  smallest = {1, std::min(smallest[kH], std::max(window.height, stride.height)),
              std::min(smallest[kW], std::max(window.width, stride.width)), smallest[kC]};

  const auto& [top, bottom, left, right] = attributes.padding;
  tiling_.pads = {{0, 0}, {top, bottom}, {left, right}, {0, 0}};

  // The rest is only for convolutions, whose kernels read the padding from the image's buffer.
  if (!maker_.ReadsPadding()) return;
  SetPaddingInfo();

  // If pixels have three bytes, GetInputPitches asks the compiler for four bytes per pixel.
  const quiren::kipu::KipuTensorDesc& image = info_.description.inputs[0];
  hasThreeBytePixels_ = kernels::IsEightBit(ToType(image.type)) && image.dimensions[kC] == 3;
}

// Tells the compiler to fill the padding around a convolution's image with zeros, since the kernel
// reads it from the image's buffer.
void KernelOperation::SetPaddingInfo() {
  const auto& [top, bottom, left, right] = maker_.GetAttributes().padding;
  tiling_.padEnable = std::max({top, bottom, left, right}) > 0;

  // By default, `padValue` is 0. In quantised elements, the zero point stands for 0.
  const quiren::kipu::KipuTensorDesc& image = info_.description.inputs[0];
  if (kernels::IsEightBit(ToType(image.type))) {
    tiling_.padValue = static_cast<uint8_t>(image.quantisation.zeroPoints[0]);
  }
}

// Rows or columns from number `begin` on, and before number `end`.
struct Range {
  int32_t begin, end;
};

// Returns which rows of a convolution's or pool's result can be computed from the rows `part` of
// its image, or which columns from its columns. For example, rows 4 to 9 are enough for rows 4 to 7
// of the result if the windows have 3 rows, a stride of 1 and no padding.
Range GetComputableRange(Range part, int32_t imageRows, int32_t resultRows, int32_t window,
                         int32_t stride, int32_t paddingBefore) {
  // Count rows from the start of the padding, so that window i begins at row i * stride.
  const int32_t partBegin = part.begin + paddingBefore;
  const int32_t partEnd = part.end + paddingBefore;

  // Find the first window that doesn't begin before the part. At the top of the image, windows may,
  // since only padding is there.
  const bool isAtTop = part.begin == 0;
  const int32_t first = isAtTop ? 0 : (partBegin + stride - 1) / stride;  // rounded up

  // Count the windows that end inside the part or before it. At the bottom of the image, windows
  // may end behind the part, since only padding is there.
  const bool isAtBottom = part.end == imageRows;
  int32_t end = resultRows;
  if (!isAtBottom) {
    const int32_t lastBegin = partEnd - window;  // a window that begins later ends behind the part
    end = lastBegin < 0 ? 0 : lastBegin / stride + 1;
  }

  // The range is empty if no window fits.
  const int32_t clippedFirst = std::min(first, resultRows);
  return {clippedFirst, std::max(clippedFirst, std::min(end, resultRows))};
}

// Returns which part of a convolution's or pool's result can be computed from the part `image` of
// its image.
TileRegion KernelOperation::GetComputableRegion(const TileRegion& image) const {
  const Shape& wholeImage = info_.description.inputs[0].dimensions;
  const Shape& wholeResult = info_.description.outputs[0].dimensions;
  const kernels::Padding& padding = maker_.GetAttributes().padding;
  const auto getPart = [&](Dimension i) {
    return Range{image.offset[i], image.offset[i] + image.shape[i]};
  };
  const Range rows = GetComputableRange(getPart(kH), wholeImage[kH], wholeResult[kH],
                                        tiling_.kernelH, tiling_.strideH, padding.top);
  const Range columns = GetComputableRange(getPart(kW), wholeImage[kW], wholeResult[kW],
                                           tiling_.kernelW, tiling_.strideW, padding.left);
  return {.shape = {image.shape[kN], rows.end - rows.begin, columns.end - columns.begin,
                    wholeResult[kC]},
          .offset = {image.offset[kN], rows.begin, columns.begin, 0}};
}

// Returns the shape and the offset of the part of each output that can be computed from these parts
// of the inputs. `inputParts` lacks the inputs that have no tiles. The compiler needs this to cut
// several operations in a row into tiles.
std::vector<TileRegion> KernelOperation::GetOutputShapeOffset(
    const std::vector<TileRegion>& inputParts) {
  const KipuOpDesc& description = info_.description;
  const Cut cut = maker_.GetCut();
  if (cut == Cut::kWindow) return {GetComputableRegion(/*image=*/inputParts.at(0))};

  if (cut == Cut::kElements) {
    // The output is cut like the inputs, so return the part of the first input that is cut.
    for (size_t i = 0; i < description.inputs.size(); ++i) {
      // The index of input i in `inputParts`, or std::nullopt if the input has no tiles.
      const std::optional<size_t> partIndex = maker_.GetTileIndices()[i];
      const bool isConstant = description.inputs[i].role == quiren::kipu::Role::kConstant;
      const bool isCut = partIndex && !isConstant;  // constants are never cut
      if (isCut) return {inputParts.at(*partIndex)};
    }
  }

  // The operation can't be cut, so it computes the whole outputs.
  std::vector<TileRegion> wholeOutputs;
  for (const auto& output : description.outputs) {
    const Shape offset(output.dimensions.size(), 0);
    wholeOutputs.push_back({.shape = output.dimensions, .offset = offset});
  }
  return wholeOutputs;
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
  // No operation can be fused with kTanh, the only activation behind kReLU6.
  if (activation > static_cast<uint32_t>(FusedActivation::kReLU6)) return false;

  using kernels::Op;
  constexpr Op kOpsWithActivation[] = {Op::kConv2D,      Op::kDepthwiseConv2D,
                                       Op::kAveragePool, Op::kL2Pool,
                                       Op::kMaxPool,     Op::kFullyConnected,
                                       Op::kAdd,         Op::kSub,
                                       Op::kMul,         Op::kDiv};
  // FindKind throws if this library lacks the operation. Guard then logs that and returns
  // `failure`.
  return host::Guard(host::kipu::kLibrary, /*failure=*/false, [&] {
    const Op op = host::kipu::FindKind(description).op;
    return std::ranges::count(kOpsWithActivation, op) > 0;
  });
}

bool IsDynamicShapeSupported(const KipuOpDesc&) { return false; }

}  // namespace quiren::kipu
