#pragma once

#include <optional>

#include "host/kipu/Kinds.h"
#include "host/kipu/runtime/KernelCommand.h"

namespace quiren::host::kipu {

// Makes the kernels of one operation: one for each tile, or one for the whole operation. Throws
// Unsupported if that isn't possible.
//
// Not all inputs of an operation have tiles: KipuOpDesc lists the exceptions, such as the axis of
// ArgMax.
class KernelMaker {
 public:
  // `kind` and `description` must live as long as the KernelMaker.
  KernelMaker(const Kind& kind, const quiren::kipu::KipuOpDesc& description);

  // Returns the kernel for a tile, whose operands lie in buffers of `memory`.
  KernelCommand Make(const quiren::kipu::KernelTiles& tiles,
                     quiren::kipu::MemoryController* memory) const;
  // Returns a kernel for the whole operation, without buffers. That is enough to check it.
  KernelCommand MakeWhole() const;

  Cut GetCut() const { return cut_; }
  const kernels::Attributes& GetAttributes() const { return call_.operation.attributes; }
  // Returns how many columns and rows a window covers.
  kernels::Size GetWindow() const;
  // Returns whether the kernel finds the padding of an image in the buffer, as elements around the
  // image. Otherwise the padding is an attribute, and the buffer holds the image alone.
  bool ReadsPadding() const;
  // Returns a table with the result for each of the 256 inputs, if the operation is computed with
  // one. The kernel then gets it as a further input, the last one. Returns an empty table for other
  // operations.
  std::vector<uint8_t> MakeTable() const;

  // Returns, for each input of the description, its index among the inputs with tiles. That is
  // std::nullopt for an input without tiles.
  const std::vector<std::optional<size_t>>& GetTileIndices() const { return tileIndices_; }

 private:
  // A part of a tensor. `begin` is negative if the part includes padding before the tensor.
  struct Region {
    kernels::Shape shape, begin;
  };

  // Returns how the operation can be cut into tiles. That is its kind's way, or kNever if the
  // inputs don't allow it.
  Cut FindCut() const;
  bool HasTable() const;  // see MakeTable
  kernels::Tensor MakeTensor(const quiren::kipu::KipuTensorDesc& tensor) const;
  // Return the part of an input that the kernel needs to compute the region `result`. If the
  // operation has windows, they also set the padding of `attributes` to that of this region.
  Region GetNeededRegion(size_t input, const Region& result, kernels::Attributes& attributes) const;
  Region GetRegionOfWindows(const Region& result, kernels::Attributes& attributes) const;

  const Kind& kind_;
  const quiren::kipu::KipuOpDesc& description_;
  Call call_;
  std::vector<std::optional<size_t>> tileIndices_;
  size_t tiledInputCount_ = 0;
  Cut cut_ = Cut::kNever;
};

}  // namespace quiren::host::kipu
