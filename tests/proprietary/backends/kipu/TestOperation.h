#pragma once

#include "proprietary/backends/kipu/KipuOp.h"
#include "tests/proprietary/backends/kipu/TileMachine.h"

namespace quiren::kipu::test {

// An operation for tests, which needs none of the chip's libraries. Each element of its results
// depends on all elements that it must read, and on their order, so a wrong one is noticed.
class TestOperation final : public Operation {
 public:
  enum class Kind {
    kElements,  // results are as large as the operands
    kWindow,    // a sliding window over the first operand; results can have any number of channels
    kWhole,     // each result needs elements from everywhere, so the operation can't be cut
  };
  // A sliding window along one dimension. `before` and `after` are the widths of the border in
  // front of the operand and behind it.
  struct Window {
    int32_t size = 1, stride = 1, before = 0, after = 0;

    // Returns how many results the window gives for an operand with `extent` elements.
    int32_t CountResults(int32_t extent) const;
    // Returns which results can be computed from a tile of an operand with `extent` elements: the
    // index of the first one, and the index behind the last one. The tile has the elements from
    // `begin` to `end` - 1. For example, the window {3, 1, 1, 1} computes the results 0 to 2 from
    // the first 4 of 8 elements, so FindResults(0, 4, 8) returns {0, 3}.
    std::pair<int32_t, int32_t> FindResults(int32_t begin, int32_t end, int32_t extent) const;
  };

  // `operationWindows` has one window for each dimension of the operands. `channelDimension` is -1
  // if there are no channels. The caller describes inputs and outputs in `info`.
  TestOperation(Kind operationKind, std::vector<Window> operationWindows, int32_t channelDimension)
      : kind(operationKind),
        windows(std::move(operationWindows)),
        channelDimension_(channelDimension) {}

  // Computes the results, for a tile or for whole tensors.
  void Compute(std::vector<TileView> inputs, const std::vector<TileView>& outputs) const;

  // Returns what lies around the first operand.
  Border GetBorder() const;

  void Release() override {}
  void Prepare() override {}
  const OpInfo* GetOpInfo() override { return &info; }
  const OpTilingInfo* GetTileInfo() override { return &tiling; }
  std::vector<Shape> GetInputPitches(const std::vector<Shape>& paddedShapes) override;
  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) override;
  std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) override;
  void SetInputShapes(const std::vector<Shape>& shapes) override;
  // Records no commands for the KIPU: tests call Compute() instead.
  bool EmitCommands(const RuntimeContext&, const std::vector<BatchEvent>&, std::vector<BatchEvent>&,
                    const KernelTiles&) override {
    return false;
  }

  const Kind kind;
  const std::vector<Window> windows;
  OpInfo info;
  OpTilingInfo tiling;
  uint32_t ownConstants = 0;  // how many constants the operation makes for itself
  int32_t rowUnit = 1;        // the last extent of each buffer is a multiple of it

 private:
  bool IsConstant(size_t input) const;
  void ReadWindow(const TileView& input, const Position& result, uint32_t& hash) const;
  std::vector<Shape> RoundRows(std::vector<Shape> shapes) const;

  const int32_t channelDimension_;
};

}  // namespace quiren::kipu::test
