#pragma once

#include <optional>

#include "host/kipu/Kinds.h"
#include "host/kipu/runtime/KernelCommand.h"

namespace quiren::host::kipu {

// Makes the calls of kernels that compute an operation: one for each tile of the result, or one for
// the whole operation. Throws Unsupported if it can't make them. Whether a kernel supports the
// operation must be checked by kernels::Check, with the call that MakeWhole returns.
//
// Most inputs have tiles, too. A constant input is never cut: each kernel gets it as a whole. A few
// inputs have no tiles at all, such as the axis of ArgMax. The comment on KipuOpDesc lists these
// inputs.
class KernelMaker {
 public:
  // `kind` and `description` must live as long as the KernelMaker.
  KernelMaker(const Kind& kind, const quiren::kipu::KipuOpDesc& description);

  // Returns the kernel that computes one tile. `tiles` tells where the parts of inputs and outputs
  // are, in buffers of `memory`.
  KernelCommand Make(const quiren::kipu::KernelTiles& tiles,
                     quiren::kipu::MemoryController* memory) const;
  // Returns a kernel for the whole operation, without buffers. It only serves to check whether the
  // kernel supports the operation.
  KernelCommand MakeWhole() const;

  Cut GetCut() const { return cut_; }
  const kernels::Attributes& GetAttributes() const { return call_.operation.attributes; }
  // Returns how many columns and rows a window covers, if Kind::cut is kWindow.
  kernels::Size GetWindow() const;
  // Returns whether the kernel reads the padding around an image from the image's buffer. Otherwise
  // it gets the padding as an attribute, and only reads the image itself.
  bool ReadsPadding() const;
  // Some operations on 8-bit elements are computed by a table, which has the result for each of the
  // 256 possible inputs. Returns this table, or an empty one for all other operations. The kernel
  // gets the table as an additional input, the last one.
  std::vector<uint8_t> MakeTable() const;

  // Returns for each input of the operation its index among those that have tiles, or std::nullopt
  // if it has none.
  const std::vector<std::optional<size_t>>& GetTileIndices() const { return tileIndices_; }

 private:
  // A part of a tensor. If it includes padding in front of the tensor, `begin` is negative there.
  struct Region {
    kernels::Shape shape, begin;
  };

  // Returns how the operation can be cut into tiles: as its Kind says, or not at all if its inputs
  // don't allow that.
  Cut FindCut() const;
  bool HasTable() const;  // whether MakeTable returns a table
  kernels::Tensor MakeTensor(const quiren::kipu::KipuTensorDesc& tensor) const;
  // Return the part of an input that the kernel needs to compute `result`, a part of the
  // operation's result. GetRegionOfWindows is for the image of a convolution or pool. It also sets
  // the padding in `attributes` to what the kernel must add around the part of the image.
  // GetRegionOfElements is for operations that work element by element, such as an addition.
  // `wholeShape` is the shape of the whole input.
  Region GetNeededRegion(size_t input, const Region& result, kernels::Attributes& attributes) const;
  Region GetRegionOfWindows(const Region& result, kernels::Attributes& attributes) const;
  static Region GetRegionOfElements(const kernels::Shape& wholeShape, const Region& result);

  const Kind& kind_;
  const quiren::kipu::KipuOpDesc& description_;
  Call call_;
  std::vector<std::optional<size_t>> tileIndices_;
  size_t tiledInputCount_ = 0;
  Cut cut_ = Cut::kNever;
};

}  // namespace quiren::host::kipu
