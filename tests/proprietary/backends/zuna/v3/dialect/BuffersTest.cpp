#include <random>

#include "tests/support/ZunaModule.h"

namespace quiren::test {
namespace {

using mlir::ModuleOp;
using mlir::OwningOpRef;
using mlir::Value;
using qir::DataType;
using qir::Dimensions;

// The position of an element along N, H, W and C, or the extents of a tensor.
using Position = std::array<int64_t, 4>;

// A view that shows a part of another tensor, its source. Along each axis, element i of the window
// is element offset + i * step of the source. With `exchanges`, the rows of the window are columns
// of the source.
struct Window {
  Position offset, step;
  bool exchanges;

  Position ToSource(Position position) const {
    if (exchanges) std::swap(position[1], position[2]);
    for (int i = 0; i < 4; ++i) position[i] = offset[i] + step[i] * position[i];
    return position;
  }
};

// Tensors are read through one to three random windows, or written through them. GetPitch tells
// where in memory the elements of the last window lie. The test computes each of these addresses a
// second time: it follows the element back through all windows, and takes its index in the whole
// tensor.
TEST(ZunaBuffers, FindsElementsBehindWindows) {
  std::mt19937 random(1);
  const auto pick = [&](int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(random);
  };
  for (int round = 0; round < 500; ++round) {
    ZunaModules modules;
    mlir::MLIRContext* context = modules.context.get();
    OwningOpRef<ModuleOp> module = ModuleOp::create(mlir::UnknownLoc::get(context));
    auto builder = mlir::OpBuilder::atBlockBegin(module->getBody());
    const mlir::Location location = builder.getUnknownLoc();

    // Draw a tensor and some windows, each of them a part of the one before. `extents` has those of
    // the whole tensor and of each window.
    const Position whole = {pick(1, 3), pick(1, 9), pick(1, 9), pick(1, 9)};
    std::vector<Position> extents = {whole};
    std::vector<Window> windows;
    for (int64_t count = pick(1, 3); count > 0; --count) {
      Window window = {.offset = {}, .step = {1, 1, 1, 1}, .exchanges = pick(0, 1) == 1};
      Position part = extents.back();
      for (int i = 0; i < 4; ++i) {
        const bool isChannelAxis = i == 3;  // its step is always 1
        if (!isChannelAxis) window.step[i] = pick(1, 2);
        window.offset[i] = pick(0, part[i] - 1);
        const int64_t mostElements = (part[i] - window.offset[i] - 1) / window.step[i] + 1;
        part[i] = pick(1, mostElements);
        // Along some axes, the window goes through the same elements backwards.
        if (!isChannelAxis && pick(0, 3) == 0) {
          window.offset[i] += window.step[i] * (part[i] - 1);
          window.step[i] *= -1;
        }
      }
      if (window.exchanges) std::swap(part[1], part[2]);
      windows.push_back(window);
      extents.push_back(part);
    }

    // Build a view for each window. `value` becomes the tensor of the last window, whose addresses
    // are compared below, and `owner` the whole tensor.
    const auto getType = [&](const Position& part) {
      return mlir::qir::ShapeType::get(
          context, qir::Shape(DataType::Int8, {uint32_t(part[0]), uint32_t(part[1]),
                                               uint32_t(part[2]), uint32_t(part[3])}));
    };
    // Adds a view for window `i`. `view` only tells its class.
    const auto addWindow = [&](auto view, size_t i, mlir::Type type, Value input) -> Value {
      const auto& [offset, step, exchanges] = windows[i];
      // The names in NNMultiplier are misleading: `width` is the step from row to row, `height`
      // from image to image, and `channel` from column to column.
      return builder.create<decltype(view)>(
          location, type, input,
          mlir::qir::NNMultiplierAttr::get(
              context,
              {.width = int32_t(step[1]), .height = int32_t(step[0]), .channel = int32_t(step[2])}),
          mlir::qir::NNTesseractAttr::get(context, {uint32_t(offset[0]), uint32_t(offset[1]),
                                                    uint32_t(offset[2]), uint32_t(offset[3])}),
          exchanges ? builder.getUnitAttr() : mlir::UnitAttr());
    };
    const bool isStored = pick(0, 1) == 1;
    Value value =
        builder.create<InputTensorOp>(location, getType(isStored ? extents.back() : whole),
                                      mlir::qir::IOLinkAttr::get(context, {}));
    Value owner = value;
    if (isStored) {
      // An input has a buffer of its own, so another operation has to write the tensor.
      value = builder.create<FusedConcatOp>(location, value.getType(), value, value);
      owner = value;
      for (size_t i = windows.size(); i > 0; --i) {
        owner = addWindow(TensorStoreViewOp(), i - 1, getType(extents[i - 1]), owner);
      }
    } else {
      for (size_t i = 0; i < windows.size(); ++i) {
        value = addWindow(TensorLoadViewOp(), i, getType(extents[i + 1]), value);
      }
    }
    // Leave no gaps between pixels and rows, so that the address of an element is its index.
    owner.getDefiningOp()->setAttr(annotations::BufferCMode,
                                   builder.getI32IntegerAttr(kDenseCMode));

    // Compare the address of each element of the last window.
    BufferPitch pitch;
    GetPitch(value, pitch);
    ASSERT_EQ(pitch.value, owner);
    const Position part = extents.back();
    for (int64_t i = 0; i < part[0] * part[1] * part[2] * part[3]; ++i) {
      const Position element = {i / part[3] / part[2] / part[1], i / part[3] / part[2] % part[1],
                                i / part[3] % part[2], i % part[3]};
      Position source = element;
      for (const Window& window : llvm::reverse(windows)) source = window.ToSource(source);
      const int64_t address = pitch.base + element[0] * pitch.pitchN + element[1] * pitch.pitchH +
                              element[2] * pitch.pitchW + element[3];
      const int64_t expected =
          ((source[0] * whole[1] + source[1]) * whole[2] + source[2]) * whole[3] + source[3];
      ASSERT_EQ(address, expected) << ToText(*module);
    }
  }
}

// In a buffer, the channels of each pixel are filled up to a multiple of the channel mode, and each
// row to a multiple of 16 bytes. kDenseCMode fills up neither.
TEST(ZunaBuffers, SizesDependOnTheChannelMode) {
  const auto getBytes = [](DataType type, const Dimensions& dims, uint32_t cMode) {
    return GetBufferBytes(qir::Shape(type, dims), cMode);
  };
  // 5 rows of 7 pixels with 3 channels
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, 16), 5 * 7 * 16);
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, 4), 5 * 32);  // a row has 7 * 4 = 28 bytes
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, 1), 5 * 32);  // a row has 7 * 3 = 21 bytes
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, kDenseCMode), 5 * 7 * 3);
  // In mode 16, a pixel takes whole lines of 16 bytes: here one line, with room for 8 channels.
  EXPECT_EQ(getBytes(DataType::Int16, {1, 5, 7, 3}, 16), 5 * 7 * 16);
  // A pixel can have more channels than the mode.
  EXPECT_EQ(getBytes(DataType::Int8, {1, 4, 4, 16}, 1), 4 * 4 * 16);
  // The size doesn't fit into 32 bits.
  EXPECT_EQ(getBytes(DataType::Int8, {1, 1 << 16, 1 << 16, 3}, 16), uint64_t{1} << 36);
}

// The accelerator keeps the edges of a tile for later tiles. The buffer for the right edge holds
// all rows but few columns, so only the column counts in it. For the bottom edge only the row
// counts. kMiddleHistory isn't an edge, and all axes count.
TEST(ZunaBuffers, OffsetsInKeptEdgesCountAlongOneAxis) {
  // Returns the offset of an element in a buffer of this kind.
  const auto getBase = [](uint32_t kind) {
    BufferPitch pitch = {.kind = kind, .pitchW = 16, .pitchH = 80, .pitchN = 320};
    AddOffset(pitch, {.n = 1, .h = 2, .w = 3, .c = 4});
    return pitch.base;
  };
  EXPECT_EQ(getBase(BufferPitch::kRightHistory), 3 * 16);
  EXPECT_EQ(getBase(BufferPitch::kBottomHistory), 2 * 80);
  EXPECT_EQ(getBase(BufferPitch::kMiddleHistory), 1 * 320 + 2 * 80 + 3 * 16 + 4);
}

// A view tells where a tensor lies in the memory of another one. The owner of a tensor is the
// operation in whose buffer it lies. Between a tensor and its owner, there can be several views.
//
// Most tensors in these tests are a !tensor: 4 rows of 5 pixels with 3 channels, in 8 bits. Unless
// a test chooses another channel mode, each pixel takes 16 bytes. So the next column is 16 elements
// further in the buffer, the next row 5 * 16 = 80, and the next image 4 * 80 = 320.
class ZunaViews : public testing::Test {
 protected:
  // Makes a module with a function of these operations, which can use %input and %buffer.
  void Read(const std::string& text) {
    module_ = modules_.Read(R"(
!tensor = !qir.shape<[1x4x5x3x!qir.Int8]>
!flat = !qir.shape<[1x1x20x3x!qir.Int8]>
func.func private @test(%buffer: !zuna.node.SharedBuffer) {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  )" + text + "\n  return\n}");
    ASSERT_TRUE(module_) << modules_.errors;
  }
  // Returns the first operation of class Op in the module.
  template <typename Op>
  Op Get() {
    return Find<Op>(*module_);
  }

  ZunaModules modules_;
  OwningOpRef<ModuleOp> module_;
};

// WalkToInterfaceOp follows the views from a tensor to its owner.
TEST_F(ZunaViews, LeadToTheInputThatOwnsTheMemory) {
  Read(R"(
  %window = "zuna.tensor_load_view"(%input) {multiplier = #qir.multiplier<height : 1, width : 1, channel : 1>, offsets = #qir.tesseract<n : 0>} : (!tensor) -> !tensor
  %flat = "zuna.reshape_load_view"(%window) : (!tensor) -> !flat)");
  auto owner = WalkToInterfaceOp(Get<ReshapeLoadViewOp>().getResult());
  EXPECT_EQ(owner.getOperation(), Get<InputTensorOp>().getOperation());
  EXPECT_EQ(owner.getMemoryKind(), MemoryKind::kInput);
  // The distances between columns, rows and images
  EXPECT_EQ(owner.getIOPitches(), Dimensions({16, 80, 320}));
}

// The network computes a filter: STE stores it, and CBLD_WT loads it for a convolution. The
// attribute DelegateActualTensor makes the loader the owner, so the filter lies in the buffer of
// the loader, not in that of the STE.
TEST_F(ZunaViews, StoredFilterIsOwnedByItsLoader) {
  Read(R"(
  %filter = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %loaded = "zuna.CBLD_WT"(%cfg, %filter) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv, DelegateActualTensor, BufferCMode = 4 : ui32} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult)");
  auto owner = WalkToInterfaceOp(Get<SteOp>().getResult());
  EXPECT_EQ(owner.getOperation(), Get<CbldWtOp>().getOperation());
  // With BufferCMode 4, each of the 5 pixels in a row takes 4 bytes. These 20 bytes are rounded up
  // to a multiple of 16.
  constexpr int kRows = 4, kRowBytes = 32;
  EXPECT_EQ(owner.getBufferSize(), kRows * kRowBytes);
  // Only the loader has a buffer of its own for the filter.
  EXPECT_EQ(CountTensorHolders(Get<SteOp>().getResult(), /*most=*/2), 1);
}

// The window has 2 rows of 3 pixels, and begins at row 1 and column 2 of the input. The reshape
// makes an image of each row. It copies nothing, so the gaps between the rows stay: the images are
// as far apart as the rows of the input.
TEST_F(ZunaViews, ReshapeKeepsTheGapsOfAWindow) {
  Read(R"(
  %window = "zuna.tensor_load_view"(%input) {multiplier = #qir.multiplier<height : 1, width : 1, channel : 1>, offsets = #qir.tesseract<height : 1, width : 2>} : (!tensor) -> !qir.shape<[1x2x3x3x!qir.Int8]>
  %rows = "zuna.reshape_load_view"(%window) : (!qir.shape<[1x2x3x3x!qir.Int8]>) -> !qir.shape<[2x1x3x3x!qir.Int8]>)");
  BufferPitch pitch;
  GetPitch(Get<ReshapeLoadViewOp>().getResult(), pitch);
  EXPECT_EQ(pitch.base, 1 * 80 + 2 * 16);
  EXPECT_EQ(pitch.pitchN, 80);
  EXPECT_EQ(pitch.pitchW, 16);
}

// These views are for depth to space, space to depth, and transposed or dilated convolutions. They
// tell the store engine to write the elements in another order. For that, they change some of the
// pitches 16, 80 and 320 that the tensor %t would have without a view, and give them other
// meanings, which Buffers.cpp explains.
TEST_F(ZunaViews, InterleavingViewsHavePitchesOfTheirOwn) {
  struct {
    const char* view;
    int64_t pitchW, pitchH, pitchN, pitchNCopy;
  } const cases[] = {
      {R"("zuna.d2s_single_reshape_store_view"(%t) {d2sBlockSize = 2 : ui32, d2sPitchC = 64 : ui32, d2sPitchW = 16 : ui32})",
       /*pitchW=*/16, /*pitchH=*/64 * 2, /*pitchN=*/320, /*pitchNCopy=*/16 * 2},
      {R"("zuna.d2s_multiple_reshape_store_view"(%t) {d2sBlockSize = 4 : ui32})",
       /*pitchW=*/16, /*pitchH=*/80, /*pitchN=*/320, /*pitchNCopy=*/16 * 4},
      {R"("zuna.s2d_store_view"(%t) {s2dReshapePitchW = 96 : ui32})",
       /*pitchW=*/16, /*pitchH=*/96, /*pitchN=*/320, /*pitchNCopy=*/80},
      {R"("zuna.tnps_conv_interleave"(%t) {stride = #qir.size<height : 3, width : 2>})",
       /*pitchW=*/16 * 2, /*pitchH=*/80 * 3, /*pitchN=*/16, /*pitchNCopy=*/80},
  };
  for (const auto& [view, pitchW, pitchH, pitchN, pitchNCopy] : cases) {
    Read(R"(
  %t = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %view = )" +
         std::string(view) + " : (!tensor) -> !tensor");
    BufferPitch pitch;
    GetPitch(Get<SteOp>().getResult(), pitch);
    EXPECT_TRUE(pitch.interleaved) << view;
    EXPECT_EQ(pitch.pitchW, pitchW) << view;
    EXPECT_EQ(pitch.pitchH, pitchH) << view;
    EXPECT_EQ(pitch.pitchN, pitchN) << view;
    EXPECT_EQ(pitch.pitchNCopy, pitchNCopy) << view;
  }
}

}  // namespace
}  // namespace quiren::test
