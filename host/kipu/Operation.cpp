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

// Returns the number that stands for `cut` in OpInfo::fusionClass and OpTilingInfo::tileType. The
// compiler reads these two fields.
uint32_t GetNumberForCompiler(Cut cut) {
  switch (cut) {
    case Cut::kElements:
      return 1;
    case Cut::kWindow:
      return 2;
    default:
      return 0;
  }
}

const Kind& FindKind(const KipuOpDesc& description) {
  const auto kind = std::ranges::find_if(GetKinds(), [&](const Kind& candidate) {
    return candidate.type == description.type && candidate.name == description.name;
  });
  Require(kind != GetKinds().end(), "there is no such operation");
  return *kind;
}

// Throws Unsupported if there is no kernel that can compute the operation of `maker`.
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
    info_.fusionClass = GetNumberForCompiler(maker_.GetCut());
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
    // If the pixels of the image have three bytes, make room for a fourth byte in each pixel of the
    // tile's buffer. The command that copies pixels into this buffer can then add the fourth byte.
    if (HasThreeBytePixels() && !pitches.empty() && !pitches[0].empty()) pitches[0].back() = 4;
    return pitches;
  }
  std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) override { return shapes; }
  void SetInputShapes(const std::vector<Shape>&) override {}  // each tile has its shape, too

  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputParts) override;

  // Records the kernel that computes one tile of the operation, in the batch of `runtime`. The
  // kernel runs after the events in `waits`. The event of its end is added to `done`.
  bool EmitCommands(const RuntimeContext& runtime, const std::vector<BatchEvent>& waits,
                    std::vector<BatchEvent>& done, const KernelTiles& tiles) override {
    // Later commands wait for the events in `done`. A tile without results needs no kernel, so
    // there is no event of its end. Let later commands wait for the events in `waits` instead.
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
  const TileRegion& FindCutPart(const std::vector<TileRegion>& inputParts) const;
  TileRegion GetComputableRegion(const TileRegion& imagePart) const;

  // Returns whether the operation is a convolution on an 8-bit image with three channels, and can
  // be cut into tiles. ReadsPadding returns true only for convolutions that can be cut.
  bool HasThreeBytePixels() const {
    if (!maker_.ReadsPadding()) return false;
    const quiren::kipu::KipuTensorDesc& image = info_.description.inputs[0];
    return kernels::IsEightBit(ToType(image.type)) && image.dimensions[kC] == 3;
  }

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
};

// Returns the smallest tile of an input of an element-wise operation.
Shape GetSmallestTile(const quiren::kipu::KipuTensorDesc& input) {
  Shape tile = input.dimensions;
  if (IsConstant(input)) return tile;  // constants are never cut

  // The last two dimensions are never cut. All others can be cut down to an extent of 1.
  for (size_t i = 0; i + 2 < tile.size(); ++i) tile[i] = 1;
  return tile;
}

// Tells the compiler how it may cut the operation into tiles, and how small the tiles of each input
// can be.
void KernelOperation::SetTilingInfo() {
  const Cut cut = maker_.GetCut();
  if (cut == Cut::kNever) return;  // `tiling_` says so by default
  tiling_.tileType = GetNumberForCompiler(cut);

  const auto& inputs = info_.description.inputs;
  for (size_t i = 0; i < inputs.size(); ++i) {
    // An optional input that is left out has no tiles, and so no tile index.
    const bool hasTiles = maker_.GetTileIndices()[i].has_value();
    if (!hasTiles) continue;
    const Shape smallest =
        cut == Cut::kElements ? GetSmallestTile(inputs[i]) : inputs[i].dimensions;
    tiling_.basicTileShapes.push_back(smallest);
  }
  // For a convolution or pool, `basicTileShapes` now has the shapes of the whole inputs. But the
  // first input, the image, can be cut. SetWindowInfo replaces its shape by that of its smallest
  // tile.
  if (cut == Cut::kWindow) SetWindowInfo();
  if (maker_.ReadsPadding()) SetPaddingInfo();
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

  const auto& [top, bottom, left, right] = attributes.padding;
  tiling_.pads = {{0, 0}, {top, bottom}, {left, right}, {0, 0}};

  // The smallest tile of the image is as high and wide as a window, or as a stride if that is
  // larger, but never higher or wider than the image.
  const Shape& image = info_.description.inputs[0].dimensions;
  const int32_t rows = std::min(image[kH], std::max(window.height, stride.height));
  const int32_t columns = std::min(image[kW], std::max(window.width, stride.width));
  tiling_.basicTileShapes[0] = {1, rows, columns, image[kC]};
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

// The windows of a convolution or pool along one dimension of its image. Row i of the result is
// computed from `window` rows of the image, from row i * stride - paddingBefore on. Columns work in
// the same way.
struct WindowedDimension {
  int32_t window, stride, paddingBefore;
  int32_t imageExtent, resultExtent;
};

// Returns how many windows begin above row `row` of the image, or 0 if `row` is 0. Some windows can
// begin above row 0, but only padding lies there.
int32_t CountWindowsThatBeginAbove(int32_t row, const WindowedDimension& dimension) {
  if (row == 0) return 0;
  // In the image with its padding, `row` is `paddedRow`, and the windows begin at rows 0, stride,
  // 2 * stride and so on.
  const int32_t paddedRow = row + dimension.paddingBefore;
  const int32_t count = (paddedRow + dimension.stride - 1) / dimension.stride;  // rounded up
  return std::min(count, dimension.resultExtent);
}

// Returns how many windows end above row `row` of the image. If `row` is the end of the image,
// returns the number of all windows. Some of them can end farther below, but only padding lies
// there.
int32_t CountWindowsThatEndAbove(int32_t row, const WindowedDimension& dimension) {
  if (row == dimension.imageExtent) return dimension.resultExtent;
  const int32_t paddedRow = row + dimension.paddingBefore;
  if (paddedRow < dimension.window) return 0;  // even the first window ends farther below
  const int32_t count = (paddedRow - dimension.window) / dimension.stride + 1;
  return std::min(count, dimension.resultExtent);
}

// Returns which rows of the result can be computed from the rows `part` of the image, or which
// columns from its columns. For example, rows 4 to 9 are enough for rows 4 to 7 of the result if
// the windows have 3 rows, a stride of 1 and no padding.
Range GetComputableRange(Range part, const WindowedDimension& dimension) {
  // Row i of the result needs all rows of the image that window i covers. So leave out the windows
  // that begin above `part`, and those that end below it.
  const int32_t begin = CountWindowsThatBeginAbove(part.begin, dimension);
  const int32_t end = CountWindowsThatEndAbove(part.end, dimension);
  return {begin, std::max(begin, end)};  // empty if there is no such window
}

// Returns the part of the result that a convolution or pool can compute from the part `imagePart`
// of its image.
TileRegion KernelOperation::GetComputableRegion(const TileRegion& imagePart) const {
  const Shape& image = info_.description.inputs[0].dimensions;
  const Shape& result = info_.description.outputs[0].dimensions;
  const auto& [shape, offset] = imagePart;
  const auto getRange = [&](Dimension i, int32_t window, int32_t stride) {
    const Range part = {.begin = offset[i], .end = offset[i] + shape[i]};
    return GetComputableRange(part, {.window = window,
                                     .stride = stride,
                                     .paddingBefore = tiling_.pads[i].first,
                                     .imageExtent = image[i],
                                     .resultExtent = result[i]});
  };
  const Range rows = getRange(kH, tiling_.kernelH, tiling_.strideH);
  const Range columns = getRange(kW, tiling_.kernelW, tiling_.strideW);
  return {.shape = {shape[kN], rows.end - rows.begin, columns.end - columns.begin, result[kC]},
          .offset = {offset[kN], rows.begin, columns.begin, 0}};
}

// Returns the entry of `inputParts` for the first input that isn't constant. Only serves
// element-wise operations. `inputParts` has no entries for inputs without tiles, such as an
// optional input that is left out.
const TileRegion& KernelOperation::FindCutPart(const std::vector<TileRegion>& inputParts) const {
  const std::vector<std::optional<size_t>>& tileIndices = maker_.GetTileIndices();
  // Skip constants, which are never cut, and inputs without tiles. At least one input remains,
  // since KernelMaker only lets an operation be cut if it has an input that isn't constant.
  size_t input = 0;
  while (!tileIndices[input] || IsConstant(info_.description.inputs[input])) ++input;
  return inputParts.at(*tileIndices[input]);
}

// Returns which part of each output can be computed from `inputParts`, the parts of the inputs. The
// compiler uses the returned parts as the tiles of the outputs.
std::vector<TileRegion> KernelOperation::GetOutputShapeOffset(
    const std::vector<TileRegion>& inputParts) {
  const Cut cut = maker_.GetCut();
  // For an element-wise operation, the part of the output has the same shape and offset as the part
  // of the first input that isn't constant.
  if (cut == Cut::kElements) return {FindCutPart(inputParts)};
  // A convolution or pool has an image as its first input. Only the image is cut.
  if (cut == Cut::kWindow) return {GetComputableRegion(/*imagePart=*/inputParts.at(0))};

  // All other operations are never cut, and compute their whole outputs.
  std::vector<TileRegion> wholeOutputs;
  for (const auto& output : info_.description.outputs) {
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
  // No operation can be fused with kTanh, the only activation with a greater number than kReLU6.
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
