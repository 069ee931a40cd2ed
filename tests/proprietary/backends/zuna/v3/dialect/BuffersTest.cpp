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

// Tensors are read through up to three random windows, or written through them. GetPitch must give
// each element the address that plain indexing in the whole tensor gives.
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

    // Draws a tensor and some windows, each of them a part of the one before.
    const Position whole = {pick(1, 3), pick(1, 9), pick(1, 9), pick(1, 9)};
    std::vector<Position> extents = {whole};
    std::vector<Window> windows;
    for (int64_t count = pick(1, 3); count > 0; --count) {
      Window window = {{}, {1, 1, 1, 1}, pick(0, 1) == 1};
      Position part = extents.back();
      for (int i = 0; i < 4; ++i) {
        if (i < 3) window.step[i] = pick(1, 2);
        window.offset[i] = pick(0, part[i] - 1);
        part[i] = pick(1, (part[i] - window.offset[i] - 1) / window.step[i] + 1);
        // Along some axes, the window goes through the same elements backwards.
        if (i < 3 && pick(0, 3) == 0) {
          window.offset[i] += window.step[i] * (part[i] - 1);
          window.step[i] *= -1;
        }
      }
      if (window.exchanges) std::swap(part[1], part[2]);
      windows.push_back(window);
      extents.push_back(part);
    }

    // Builds the views, from the whole tensor to `value`, whose address is asked for.
    const auto getType = [&](const Position& part) {
      return mlir::qir::ShapeType::get(
          context, qir::Shape(DataType::Int8, {uint32_t(part[0]), uint32_t(part[1]),
                                               uint32_t(part[2]), uint32_t(part[3])}));
    };
    const auto addWindow = [&](auto view, size_t i, mlir::Type type, Value input) -> Value {
      const auto& [offset, step, exchanges] = windows[i];
      return builder.create<decltype(view)>(
          location, type, input,
          mlir::qir::NNMultiplierAttr::get(context,
                                           {int32_t(step[1]), int32_t(step[0]), int32_t(step[2])}),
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
    owner.getDefiningOp()->setAttr(annotations::BufferCMode,
                                   builder.getI32IntegerAttr(kDenseCMode));

    // Compares the address of each element of the last window.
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

// The channel mode says how many channels the pixels of a buffer are filled up to.
TEST(ZunaBuffers, SizesDependOnTheChannelMode) {
  const auto getBytes = [](DataType type, const Dimensions& dims, uint32_t cMode) {
    return GetBufferBytes(qir::Shape(type, dims), cMode);
  };
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, 16), 560);
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, 4), 160);
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, 1), 160);
  EXPECT_EQ(getBytes(DataType::Int8, {1, 5, 7, 3}, kDenseCMode), 5 * 7 * 3);
  EXPECT_EQ(getBytes(DataType::Int16, {1, 5, 7, 3}, 16), 560);
  // The tensor has more channels than its mode is for.
  EXPECT_EQ(getBytes(DataType::Int8, {1, 4, 4, 16}, 1), 256);
  EXPECT_EQ(getBytes(DataType::Int8, {1, 1 << 16, 1 << 16, 3}, 16), uint64_t{1} << 36);
}

// The buffer for the right edge of a tile holds all rows but few columns, so only the column counts
// in it. For the bottom edge only the row counts.
TEST(ZunaBuffers, OffsetsInKeptEdgesCountAlongOneAxis) {
  const auto getBase = [](uint32_t kind) {
    BufferPitch pitch = {.kind = kind, .pitchW = 16, .pitchH = 80, .pitchN = 320};
    AddOffset(pitch, {1, 2, 3, 4});
    return pitch.base;
  };
  EXPECT_EQ(getBase(BufferPitch::kRightHistory), 3 * 16);
  EXPECT_EQ(getBase(BufferPitch::kBottomHistory), 2 * 80);
  EXPECT_EQ(getBase(BufferPitch::kMiddleHistory), 320 + 2 * 80 + 3 * 16 + 4);
}

// Views between a tensor and the buffer that holds it.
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
  template <typename Op>
  Op Get() {
    return Find<Op>(*module_);
  }

  ZunaModules modules_;
  OwningOpRef<ModuleOp> module_;
};

TEST_F(ZunaViews, LeadToTheInputThatOwnsTheMemory) {
  Read(R"(
  %window = "zuna.tensor_load_view"(%input) {multiplier = #qir.multiplier<height : 1, width : 1, channel : 1>, offsets = #qir.tesseract<n : 0>} : (!tensor) -> !tensor
  %flat = "zuna.reshape_load_view"(%window) : (!tensor) -> !flat)");
  auto owner = WalkToInterfaceOp(Get<ReshapeLoadViewOp>().getResult());
  EXPECT_EQ(owner.getOperation(), Get<InputTensorOp>().getOperation());
  EXPECT_EQ(owner.getMemoryKind(), MemoryKind::kInput);
  EXPECT_EQ(owner.getIOPitches(), Dimensions({16, 80, 320}));
}

TEST_F(ZunaViews, StoredFilterIsOwnedByItsLoader) {
  Read(R"(
  %filter = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %loaded = "zuna.CBLD_WT"(%cfg, %filter) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv, DelegateActualTensor, BufferCMode = 4 : ui32} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult)");
  auto owner = WalkToInterfaceOp(Get<SteOp>().getResult());
  EXPECT_EQ(owner.getOperation(), Get<CbldWtOp>().getOperation());
  EXPECT_EQ(owner.getBufferSize(), 4 * 32);
  EXPECT_EQ(CountTensorHolders(Get<SteOp>().getResult(), 2), 1);
}

// The reshape makes a batch element of each row of the window. The gaps between the rows stay.
TEST_F(ZunaViews, ReshapeKeepsTheGapsOfAWindow) {
  Read(R"(
  %window = "zuna.tensor_load_view"(%input) {multiplier = #qir.multiplier<height : 1, width : 1, channel : 1>, offsets = #qir.tesseract<height : 1, width : 2>} : (!tensor) -> !qir.shape<[1x2x3x3x!qir.Int8]>
  %rows = "zuna.reshape_load_view"(%window) : (!qir.shape<[1x2x3x3x!qir.Int8]>) -> !qir.shape<[2x1x3x3x!qir.Int8]>)");
  BufferPitch pitch;
  GetPitch(Get<ReshapeLoadViewOp>().getResult(), pitch);
  EXPECT_EQ(pitch.base, 80 + 2 * 16);
  EXPECT_EQ(pitch.pitchN, 80);
  EXPECT_EQ(pitch.pitchW, 16);
}

// Such a view tells the store engine to spread what it writes over a larger tensor.
TEST_F(ZunaViews, InterleavingViewsHavePitchesOfTheirOwn) {
  struct {
    const char* view;
    int64_t pitchW, pitchH, pitchN, pitchNCopy;
  } const cases[] = {
      {R"("zuna.d2s_single_reshape_store_view"(%t) {d2sBlockSize = 2 : ui32, d2sPitchC = 64 : ui32, d2sPitchW = 16 : ui32})",
       16, 128, 320, 32},
      {R"("zuna.d2s_multiple_reshape_store_view"(%t) {d2sBlockSize = 4 : ui32})", 16, 80, 320, 64},
      {R"("zuna.s2d_store_view"(%t) {s2dReshapePitchW = 96 : ui32})", 16, 96, 320, 80},
      {R"("zuna.tnps_conv_interleave"(%t) {stride = #qir.size<height : 3, width : 2>})", 32, 240,
       16, 80},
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
