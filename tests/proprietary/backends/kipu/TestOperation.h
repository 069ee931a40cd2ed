#pragma once

#include "proprietary/backends/kipu/KipuOp.h"
#include "tests/proprietary/backends/kipu/TileMachine.h"

namespace quiren::kipu::test {

// An operation without a library. Each of its numbers depends on all that it has to read, and on
// the order of that.
class TestOperation final : public Operation {
 public:
  enum class Kind {
    kElements,  // results are as large as the operands
    kWindow,    // over the first operand; makes any number of channels out of any other
    kWhole,     // each result needs numbers from everywhere
  };
  // Along one dimension.
  struct Window {
    int32_t size = 1, stride = 1, before = 0, after = 0;  // the last two are the border

    int32_t CountResults(int32_t extent) const;
    // The results that can be made of the elements from `begin` to `end`.
    std::pair<int32_t, int32_t> FindResults(int32_t begin, int32_t end, int32_t extent) const;
  };

  // `windows` has one for each dimension of the operands; `channelDimension` is -1 without. The
  // caller describes inputs and outputs in `info`.
  TestOperation(Kind operationKind, std::vector<Window> operationWindows, int32_t channelDimension)
      : kind(operationKind),
        windows(std::move(operationWindows)),
        channelDimension_(channelDimension) {}

  // On tiles, or on whole tensors.
  void Compute(std::vector<TileView> inputs, const std::vector<TileView>& outputs) const;

  // Around the first operand.
  Border GetBorder() const;

  void Release() override {}
  void Prepare() override {}
  const OpInfo* GetOpInfo() override { return &info; }
  const OpTilingInfo* GetTileInfo() override { return &tiling; }
  std::vector<Shape> GetInputPitches(const std::vector<Shape>& paddedShapes) override;
  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) override;
  std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) override;
  void SetInputShapes(const std::vector<Shape>& shapes) override;
  bool EmitCommands(const RuntimeContext&, const std::vector<BatchEvent>&, std::vector<BatchEvent>&,
                    const KernelTiles&) override {
    return false;
  }

  const Kind kind;
  const std::vector<Window> windows;
  OpInfo info;
  OpTilingInfo tiling;
  uint32_t ownConstants = 0;  // of one dimension
  int32_t rowUnit = 1;        // rows of buffers are a multiple of it

 private:
  bool IsConstant(size_t input) const;
  void ReadWindow(const TileView& input, const Position& result, uint32_t& hash) const;
  std::vector<Shape> RoundRows(std::vector<Shape> shapes) const;

  const int32_t channelDimension_;
};

}  // namespace quiren::kipu::test
