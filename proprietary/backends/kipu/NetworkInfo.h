#pragma once

#include <unordered_map>
#include <vector>

#include "qir/Graph.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// Answers the questions that the KIPU's passes have about a graph. Layers are named by their index,
// that is, their position in the graph, without the layers that compute nothing (outputs and
// semaphores). Tensors are named by their id. Proprietary constants, which operations make for
// themselves, are added once the operations exist.
class NetworkInfo {
 public:
  NetworkInfo() = default;
  // The graph must not change as long as this object is in use.
  explicit NetworkInfo(const qir::Graph& graph);

  uint32_t GetLayerCount() const { return layers_.size(); }
  const qir::Layer* GetLayer(int32_t index) const;       // nullptr if there is no such layer
  int32_t GetLayerIndex(const qir::Layer* layer) const;  // -1 if the layer has no index

  // Returns the layer's operands in order, and then its proprietary constants. Two kinds of
  // operands aren't in the list: optional operands that the layer doesn't have, and the last
  // operand of a CVCommonLayer if it is constant.
  const std::vector<Id>& GetLayerInputs(int32_t index) const;
  const std::vector<Id>& GetLayerOutputs(int32_t index) const;
  const std::vector<Id>& GetProprietaryConsts(int32_t index) const;

  // Returns nullptr for a proprietary constant, which an operation made for itself: the graph has
  // no tensor for it. Also returns nullptr if no layer with an index reads or computes the tensor,
  // for example for a graph input that only an OutputLayer reads.
  const qir::Tensor* GetTensor(Id id) const;
  // Returns {1} for a scalar, and for an unknown id.
  const Shape& GetShape(Id id) const;
  bool IsGraphInput(Id id) const;
  bool IsGraphOutput(Id id) const;  // layers of the graph may read such a tensor, too
  // Returns true for all constants that GetLayerInputs() lists: those of the graph, and proprietary
  // ones. Returns false for constants that GetLayerInputs() leaves out.
  bool IsConstant(Id id) const;
  bool IsProprietaryConst(Id id) const;  // whether an operation made the constant for itself
  // Returns whether the tensor is neither an input or output of the graph nor a constant.
  bool IsIntermediate(Id id) const;
  // Returns the layer that computes the tensor, or -1 if none does.
  int32_t GetProducer(Id id) const;
  // For a constant, returns the last layer that reads it. For any other tensor, returns the layer
  // that computes it, or -1 if none does.
  int32_t GetOwnerLayer(Id id) const;
  // Returns the extents of the whole tensor, not of a tile, but without unused columns: custom
  // layers can say that the last columns of a graph input or output hold no data. GetShape() counts
  // these columns, too.
  const Shape& GetFullShape(Id id) const;

  // The ids of the hardware semaphores that the graph waits for, and of those that it sends.
  const std::vector<uint32_t>& GetWaits() const { return waits_; }
  const std::vector<uint32_t>& GetWakes() const { return wakes_; }

  // Adds a proprietary constant of `size` bytes to the inputs of a layer. The layer's operation has
  // made this constant for itself, for example to store rearranged weights. Returns false and logs
  // the reason if there is no such layer, or if the id is in use.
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
    int32_t lastUser = -1;  // the last layer that reads it; only set for a constant
    bool isGraphInput = false, isGraphOutput = false, isConstant = false;
    // How many columns of a graph input or output hold data, according to the custom layers that
    // read or compute it. 0 stands for all columns.
    uint32_t dataWidth = 0;
  };

  void AddLayer(const qir::Layer& layer);
  void AddInputs(int32_t index);
  void MarkGraphInputs(const qir::Layer& layer);
  void AddOutputs(int32_t index);
  TensorEntry& AddTensor(const qir::Tensor& tensor);
  const LayerEntry& FindLayer(int32_t index) const;
  const TensorEntry& FindTensor(Id id) const;

  std::vector<LayerEntry> layers_;
  std::unordered_map<const qir::Layer*, int32_t> indices_;
  std::unordered_map<Id, TensorEntry> tensors_;
  // For each image with unused columns, its extents without these columns. For example, {480, 600}
  // for an image of 480 x 640 elements, if only its first 600 columns hold data. GetFullShape()
  // returns these extents.
  std::unordered_map<Id, Shape> narrowedShapes_;
  std::vector<uint32_t> waits_, wakes_;
};

// Returns the width that the parameters of a custom layer give for an input or output, or 0 if they
// give none. `position` selects the parameter: 1, for example, stands for "src2_width" of an input.
//
// The callers count differently. ConvertLayer() passes the position among all inputs or outputs of
// the layer. NetworkInfo only counts those that are also inputs or outputs of the graph.
uint32_t GetCustomIOWidth(const qir::CustomBase& layer, bool isInput, uint32_t position);

KipuQuantInfo MakeQuantInfo(const qir::Shape& type);
// Returns {1} for a scalar.
Shape MakeShape(const qir::Dimensions& dimensions);

// Returns a name by which developers recognise the layer. For a custom layer, this is the name of
// its operation. For most others, it is the name of the operation in the caller's model for which
// the layer was made, or "" if that isn't known.
std::string GetReportName(const qir::Layer& layer);

}  // namespace quiren::kipu
