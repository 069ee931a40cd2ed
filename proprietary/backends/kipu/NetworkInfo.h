#pragma once

#include <unordered_map>
#include <vector>

#include "qir/Graph.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// A graph by numbers, as all passes behind the first one see it. A layer is named by its index: its
// position without the layers that compute nothing. A tensor is named by its id. Constants that the
// operations make for themselves join the others once the operations exist.
class NetworkInfo {
 public:
  NetworkInfo() = default;
  // The graph stays as it is as long as this is in use.
  explicit NetworkInfo(const qir::Graph& graph);

  uint32_t GetLayerCount() const { return layers_.size(); }
  const qir::Layer* GetLayer(int32_t index) const;       // null beyond the end
  int32_t GetLayerIndex(const qir::Layer* layer) const;  // -1 for one without

  // In order, without operands that are left out. Constants that the operation made come last.
  const std::vector<Id>& GetLayerInputs(int32_t index) const;
  const std::vector<Id>& GetLayerOutputs(int32_t index) const;
  // Those that the operation made.
  const std::vector<Id>& GetProprietaryConsts(int32_t index) const;

  // Null for a constant that an operation made.
  const qir::Tensor* GetTensor(Id id) const;
  // {1} for a scalar.
  const Shape& GetShape(Id id) const;
  bool IsGraphInput(Id id) const;
  bool IsGraphOutput(Id id) const;  // others may read it, too
  bool IsConstant(Id id) const;
  bool IsProprietaryConst(Id id) const;
  bool IsIntermediate(Id id) const;
  // The layer that computes it, or -1.
  int32_t GetProducer(Id id) const;
  // For a constant the last layer that reads it, else its producer.
  int32_t GetOwnerLayer(Id id) const;
  // As much of the tensor as the network uses: custom layers may say that the rows of a graph input
  // or output are shorter than those of the buffer.
  const Shape& GetFullShape(Id id) const;

  // The hardware semaphores that the whole graph waits for, and that it sends.
  const std::vector<uint32_t>& GetWaits() const { return waits_; }
  const std::vector<uint32_t>& GetWakes() const { return wakes_; }

  // False, and the reason in the log, when there is no such layer, or the id is taken.
  bool AddProprietaryConst(int32_t layer, Id id, uint32_t size);

 private:
  struct LayerEntry {
    const qir::Layer* layer = nullptr;
    std::vector<Id> inputs, outputs, proprietaryConsts;
  };
  struct TensorEntry {
    const qir::Tensor* tensor = nullptr;
    Shape shape = {1};
    int32_t producer = -1;
    int32_t lastUser = -1;  // of a constant
    bool isGraphInput = false, isGraphOutput = false, isConstant = false;
    uint32_t customWidth = 0;  // as much of a row as anyone uses, 0 when somebody doesn't say
  };

  void AddLayer(const qir::Layer& layer);
  TensorEntry& AddTensor(const qir::Tensor& tensor);
  const LayerEntry& FindLayer(int32_t index) const;
  const TensorEntry& FindTensor(Id id) const;

  std::vector<LayerEntry> layers_;
  std::unordered_map<const qir::Layer*, int32_t> indices_;
  std::unordered_map<Id, TensorEntry> tensors_;
  std::unordered_map<Id, Shape> narrowed_;  // those with shorter rows
  std::vector<uint32_t> waits_, wakes_;
};

// The width that the parameters of a custom layer name for one of its inputs or outputs, 0 without.
uint32_t GetCustomIOWidth(const qir::CustomBase& layer, bool isInput, uint32_t position);

KipuQuantInfo MakeQuantInfo(const qir::Shape& type);
// {1} for a scalar.
Shape MakeShape(const qir::Dimensions& dimensions);

// What a developer knows a layer by.
std::string GetReportName(const qir::Layer& layer);

}  // namespace quiren::kipu
