#pragma once

#include <optional>

#include "host/kipu/Kinds.h"
#include "host/kipu/runtime/KernelCommand.h"

namespace quiren::host::kipu {

// Makes the kernels of one operation: one for each tile, or one for all of it. Throws Unsupported.
class KernelMaker {
 public:
  // Both have to stay.
  KernelMaker(const Kind& kind, const quiren::kipu::KipuOpDesc& description);

  // What a tile asks for, with buffers of this memory.
  KernelCommand Make(const quiren::kipu::KernelTiles& tiles,
                     quiren::kipu::MemoryController* memory) const;
  // As if the whole operation were one tile, without buffers.
  KernelCommand MakeWhole() const;

  Cut GetCut() const { return cut_; }
  const kernels::Attributes& GetAttributes() const { return call_.operation.attributes; }
  // Rows and columns that a window covers.
  kernels::Size GetWindow() const;
  // Whether the border lies in the buffer, as data.
  bool ReadsBorder() const;
  // Bytes go through a table, the last of the inputs. An operation without one has none.
  std::vector<uint8_t> MakeTable() const;

  // By input of the description: its place among those that have tiles, if it is one of them.
  const std::vector<std::optional<size_t>>& GetPlaces() const { return places_; }

 private:
  struct Region {
    kernels::Shape shape, begin;  // which may lie before the tensor
  };

  Cut FindCut() const;
  bool HasTable() const;
  kernels::Tensor MakeTensor(const quiren::kipu::KipuTensorDesc& tensor) const;
  Region GetNeeded(size_t input, const Region& result, kernels::Attributes& attributes) const;
  Region GetWindowNeeded(const Region& result, kernels::Attributes& attributes) const;

  const Kind& kind_;
  const quiren::kipu::KipuOpDesc& description_;
  Call call_;
  std::vector<std::optional<size_t>> places_;
  size_t placeCount_ = 0;
  Cut cut_ = Cut::kNever;
};

}  // namespace quiren::host::kipu
