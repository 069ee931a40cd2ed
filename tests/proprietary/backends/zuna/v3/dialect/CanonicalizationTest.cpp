#include <mlir/Pass/PassManager.h>
#include <mlir/Transforms/Passes.h>

#include "tests/support/ZunaModule.h"

namespace quiren::test {
namespace {

using mlir::ModuleOp;
using mlir::OwningOpRef;

// Operations before and after canonicalisation, which simplifies views. A view tells where a tensor
// lies in the memory of another one. Views without users stay: another pass removes them. The owner
// of a tensor is the operation whose buffer holds it; a view or loader becomes one by the attribute
// DelegateActualTensor.
//
// In the operations, STE stores a tensor, and wake_up stands for any operation that reads one. A
// view with `#start` begins at the tensor's first element, and one with `#each` leaves out no row
// or column. HWTnps exchanges rows and columns. The test below defines the other names, such as
// %input.
struct Example {
  const char *name, *before;
  const char* after;  // null if nothing changes
} const kExamples[] = {
    {"StoreViewOfTheWholeTensorGoes", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.tensor_store_view"(%x) {multiplier = #each, offsets = #start} : (!tensor) -> !tensor
  "zuna.wake_up"(%y) : (!tensor) -> ())",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  "zuna.wake_up"(%x) : (!tensor) -> ())"},

    // The result has another type than %x.
    {"StoreViewWithAnotherScaleStays", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.tensor_store_view"(%x) {multiplier = #each, offsets = #start} : (!tensor) -> !qir.shape<[1x10x10x8x!qir.symmetric.Int8], !qir.qscales<{5.0}>>)",
     nullptr},

    {"LoadViewOfTheWholeTensorGoes", R"(
  %y = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #start} : (!tensor) -> !tensor
  "zuna.wake_up"(%y) : (!tensor) -> ())",
     R"(
  "zuna.wake_up"(%input) : (!tensor) -> ())"},

    // The load view becomes a store view: %x is already written with rows and columns exchanged.
    {"StoredTensorIsTransposedWhileStoring", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.tensor_load_view"(%x) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor)",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.tensor_store_view"(%x) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor)"},

    // Once the view %z is gone, the output reads %x, and needs it as it is.
    {"TensorForAnOutputIsNotTransposedWhileStoring", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.tensor_load_view"(%x) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor
  %z = "zuna.tensor_load_view"(%x) {multiplier = #each, offsets = #start} : (!tensor) -> !tensor
  "zuna.output_tensor"(%z) {iolink = #qir.iolink<frontend : 0>, origShape = !tensor} : (!tensor) -> ())",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.tensor_load_view"(%x) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor
  "zuna.output_tensor"(%x) {iolink = #qir.iolink<frontend : 0>, origShape = !tensor} : (!tensor) -> ())"},

    // No operation here stores the input, so the load view can't become a store view.
    {"InputIsTransposedWhileLoading", R"(
  %y = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor)",
     nullptr},

    // The input is the owner already.
    {"ReshapeIsNoSecondOwner", R"(
  %y = "zuna.reshape_load_view"(%input) {DelegateActualTensor} : (!tensor) -> !flat)",
     R"(
  %y = "zuna.reshape_load_view"(%input) : (!tensor) -> !flat)"},

    // The window's rows have gaps between them, so it has to be copied. Another pass does that,
    // since the reshape remains an owner.
    {"ReshapeOfAWindowStaysAnOwner", R"(
  %x = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #start} : (!tensor) -> !qir.shape<[1x10x5x8x!qir.Int8]>
  %y = "zuna.reshape_load_view"(%x) {DelegateActualTensor} : (!qir.shape<[1x10x5x8x!qir.Int8]>) -> !qir.shape<[1x5x10x8x!qir.Int8]>)",
     nullptr},

    // %z also takes over the attribute of %y, so that %x still has one owner.
    {"LastOfTwoReshapesReadsTheTensorItself", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.reshape_load_view"(%x) {DelegateActualTensor} : (!tensor) -> !flat
  %z = "zuna.reshape_load_view"(%y) : (!flat) -> !tensor
  "zuna.wake_up"(%z) : (!tensor) -> ())",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.reshape_load_view"(%x) : (!tensor) -> !flat
  %z = "zuna.reshape_load_view"(%x) {DelegateActualTensor} : (!tensor) -> !tensor
  "zuna.wake_up"(%z) : (!tensor) -> ())"},

    // Both views own %y at first. Afterwards only the reshape does.
    {"DepthToSpaceIsNoSecondOwner", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.d2s_single_reshape_store_view"(%x) {d2sBlockSize = 2 : ui32, d2sPitchC = 64 : ui32, d2sPitchW = 16 : ui32, DelegateActualTensor} : (!tensor) -> !tensor
  %z = "zuna.reshape_load_view"(%y) {DelegateActualTensor} : (!tensor) -> !flat)",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.d2s_single_reshape_store_view"(%x) {d2sBlockSize = 2 : ui32, d2sPitchC = 64 : ui32, d2sPitchW = 16 : ui32} : (!tensor) -> !tensor
  %z = "zuna.reshape_load_view"(%y) {DelegateActualTensor} : (!tensor) -> !flat)"},

    // The network computes the filter %x. The loader CBLD_WT gets the attribute that makes it the
    // owner.
    {"StoredFilterIsOwnedByItsLoader", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %y = "zuna.CBLD_WT"(%cfg, %x) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult)",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %y = "zuna.CBLD_WT"(%cfg, %x) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv, DelegateActualTensor} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult)"},

    {"FilterFromTheCallerIsOwnedByTheInput", R"(
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %y = "zuna.CBLD_WT"(%cfg, %input) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult)",
     nullptr},

    // The loader SBLD_ACT2 reads %input instead of the window, and skips what lies around the
    // window. The window has 5 x 5 of 10 x 10 pixels. In front of it lie 1 row and 2 columns
    // (SliceBeginSizes), so behind it lie 4 rows and 3 columns (SliceEndSizes).
    {"LoaderCutsOutAWindowItself", R"(
  %x = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #qir.tesseract<height : 1, width : 2>} : (!tensor) -> !qir.shape<[1x5x5x8x!qir.Int8]>
  %cfg = "zuna.SBLD_CFG"() : () -> !zuna.node.SbldCfgResult
  %y = "zuna.SBLD_ACT2"(%cfg, %x) : (!zuna.node.SbldCfgResult, !qir.shape<[1x5x5x8x!qir.Int8]>) -> !zuna.node.SharedBuffer)",
     R"(
  %x = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #qir.tesseract<height : 1, width : 2>} : (!tensor) -> !qir.shape<[1x5x5x8x!qir.Int8]>
  %cfg = "zuna.SBLD_CFG"() : () -> !zuna.node.SbldCfgResult
  %y = "zuna.SBLD_ACT2"(%cfg, %input) {SliceBeginSizes = #qir.tesseract<height : 1, width : 2>, SliceEndSizes = #qir.tesseract<height : 4, width : 3>} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SharedBuffer)"},

    // The skipped rows and columns of both windows add up: 1 + 1 rows and 2 + 1 columns in front,
    // and 4 + 1 rows and 3 + 1 columns behind.
    {"LoaderCutsOutAWindowOfAWindowItself", R"(
  %w = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #qir.tesseract<height : 1, width : 2>} : (!tensor) -> !qir.shape<[1x5x5x8x!qir.Int8]>
  %x = "zuna.tensor_load_view"(%w) {multiplier = #each, offsets = #qir.tesseract<height : 1, width : 1>} : (!qir.shape<[1x5x5x8x!qir.Int8]>) -> !qir.shape<[1x3x3x8x!qir.Int8]>
  %cfg = "zuna.SBLD_CFG"() : () -> !zuna.node.SbldCfgResult
  %y = "zuna.SBLD_ACT2"(%cfg, %x) : (!zuna.node.SbldCfgResult, !qir.shape<[1x3x3x8x!qir.Int8]>) -> !zuna.node.SharedBuffer)",
     R"(
  %w = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #qir.tesseract<height : 1, width : 2>} : (!tensor) -> !qir.shape<[1x5x5x8x!qir.Int8]>
  %x = "zuna.tensor_load_view"(%w) {multiplier = #each, offsets = #qir.tesseract<height : 1, width : 1>} : (!qir.shape<[1x5x5x8x!qir.Int8]>) -> !qir.shape<[1x3x3x8x!qir.Int8]>
  %cfg = "zuna.SBLD_CFG"() : () -> !zuna.node.SbldCfgResult
  %y = "zuna.SBLD_ACT2"(%cfg, %input) {SliceBeginSizes = #qir.tesseract<height : 2, width : 3>, SliceEndSizes = #qir.tesseract<height : 5, width : 4>} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SharedBuffer)"},

    // With enableCBroadcast, the loader repeats the single channel of its input.
    {"LoaderThatRepeatsChannelsKeepsItsWindow", R"(
  %x = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #start} : (!tensor) -> !qir.shape<[1x10x10x1x!qir.Int8]>
  %cfg = "zuna.SBLD_CFG"() : () -> !zuna.node.SbldCfgResult
  %y = "zuna.SBLD_ACT2"(%cfg, %x) {enableCBroadcast} : (!zuna.node.SbldCfgResult, !qir.shape<[1x10x10x1x!qir.Int8]>) -> !zuna.node.SharedBuffer)",
     nullptr},

    // The caller gets the same bytes whatever their shape.
    {"OutputSkipsAReshape", R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.reshape_load_view"(%x) {DelegateActualTensor} : (!tensor) -> !flat
  "zuna.output_tensor"(%y) {iolink = #qir.iolink<frontend : 0>, origShape = !flat} : (!flat) -> ())",
     R"(
  %x = "zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !tensor
  %y = "zuna.reshape_load_view"(%x) : (!tensor) -> !flat
  "zuna.output_tensor"(%x) {iolink = #qir.iolink<frontend : 0>, origShape = !flat} : (!tensor) -> ())"},
};
void PrintTo(const Example& example, std::ostream* os) { *os << example.name; }

class ZunaCanonicalization : public testing::TestWithParam<Example> {};

TEST_P(ZunaCanonicalization, GivesTheExpectedOperations) {
  ZunaModules modules;
  // Returns a module with a function of these operations.
  const auto read = [&](const std::string& operations) {
    return modules.Read(R"(
!tensor = !qir.shape<[1x10x10x8x!qir.Int8]>
!flat = !qir.shape<[1x1x100x8x!qir.Int8]>
#each = #qir.multiplier<height : 1, width : 1, channel : 1>
#start = #qir.tesseract<n : 0>
func.func @test(%buffer: !zuna.node.SharedBuffer) {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor)" +
                        operations + "\n  return\n}");
  };

  const auto& [name, before, after] = GetParam();
  OwningOpRef<ModuleOp> module = read(before);
  OwningOpRef<ModuleOp> expected = read(after ? after : before);
  ASSERT_TRUE(module && expected) << modules.errors;

  mlir::PassManager passes(modules.context.get());
  passes.addPass(mlir::createCanonicalizerPass());
  ASSERT_TRUE(succeeded(passes.run(*module))) << modules.errors;
  EXPECT_EQ(ToText(*module), ToText(*expected));
}

INSTANTIATE_TEST_SUITE_P(Examples, ZunaCanonicalization, testing::ValuesIn(kExamples),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace quiren::test
