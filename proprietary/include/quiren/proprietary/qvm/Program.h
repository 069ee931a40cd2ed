#pragma once

#include <cstdint>
#include <span>

// The program that the QVM, the system's own interpreter, runs. It consists of node records, in the
// order in which they run. Each computes a layer:
//
//   Node, or a structure derived from it | OperandSlot for each output | OperandSlot for each input
//
// Programs are stored with compiled networks, so the records must never change.

namespace quiren::platforms::qvm {

enum class NodeKind : uint16_t {
  kRequantize = 1,
  kIf = 2,
  kWhile = 3,
  kUpdateInput = 4,
  kInitOnce = 5,
  kConcat = 6,
  kCast = 7,
  kRelayout = 8,
  kIdentity = 9,
};

// The values of Node::param for kCast and kRelayout.
enum class Conversion : uint16_t { kNone = 0, kFloat32ToFloat16 = 1, kFloat16ToFloat32 = 2 };

// The record of a node. Some kinds have a derived structure with more fields.
struct Node {
  NodeKind kind;
  uint16_t numInputs;
  uint16_t numOutputs;
  uint16_t param;  // the axis of kConcat, 1 for a kRequantize to UInt8, a Conversion, or unused
};

// An input or output of a node.
struct OperandSlot {
  uint64_t address;   // written by the runtime, but not read: the device uses `objectId`
  uint64_t objectId;  // of the tensor in the compiled result
};

// kIf and kWhile. The numbers are positions in the compiled network's list of graphs.
struct ControlFlowNode : Node {
  uint32_t firstGraph;   // the graph to run if the condition is true, or the condition of a loop
  uint32_t secondGraph;  // the graph to run if the condition is false, or the body of a loop
};

// Copies its input to an input of the network, for the next inference.
struct UpdateInputNode : Node {
  uint64_t link;  // the key of the IOLink that names the network's input
};

// Copies its second input in the first run, and its first input in all later ones.
struct InitOnceNode : Node {
  uint8_t isFirstRun;  // 1 until the node has run
  uint8_t reserved[7];
};

inline constexpr uint32_t kMaxRelayoutRank = 7;

// Copies a tensor from one padded layout to another. Both arrays begin with the strides of all
// dimensions, in elements, from the innermost dimension on. The next entry is the size of the whole
// tensor with its padding. For example, a tensor of 5 x 2 x 3 x 4 elements without padding has the
// entries 1, 4, 12, 24 and 120. A dynamic batch counts as 1.
struct RelayoutNode : Node {
  uint32_t inputStrides[kMaxRelayoutRank + 1];
  uint32_t outputStrides[kMaxRelayoutRank + 1];
};

static_assert(sizeof(Node) == 8 && sizeof(ControlFlowNode) == 16 && sizeof(UpdateInputNode) == 16 &&
              sizeof(InitOnceNode) == 16 && sizeof(RelayoutNode) == 72);

// Returns the size in bytes of a node's record without the operand slots, or 0 for an unknown kind.
constexpr uint32_t GetHeaderSize(NodeKind kind) {
  switch (kind) {
    case NodeKind::kRequantize:
    case NodeKind::kConcat:
    case NodeKind::kCast:
    case NodeKind::kIdentity:
      return sizeof(Node);
    case NodeKind::kIf:
    case NodeKind::kWhile:
      return sizeof(ControlFlowNode);
    case NodeKind::kUpdateInput:
      return sizeof(UpdateInputNode);
    case NodeKind::kInitOnce:
      return sizeof(InitOnceNode);
    case NodeKind::kRelayout:
      return sizeof(RelayoutNode);
  }
  return 0;
}

// Returns the size in bytes of a node's record with the operand slots.
constexpr uint64_t GetNodeSize(const Node& node) {
  return GetHeaderSize(node.kind) +
         sizeof(OperandSlot) * (uint64_t{node.numInputs} + node.numOutputs);
}

inline std::span<OperandSlot> GetOutputs(Node& node) {
  auto* header = reinterpret_cast<uint8_t*>(&node);
  return {reinterpret_cast<OperandSlot*>(header + GetHeaderSize(node.kind)), node.numOutputs};
}
inline std::span<OperandSlot> GetInputs(Node& node) {
  return {GetOutputs(node).data() + node.numOutputs, node.numInputs};
}

// Returns the first node of `program`, and removes it from there. Returns nullptr if the bytes
// don't begin with a complete record of a known kind.
inline Node* TakeNode(std::span<uint8_t>& program) {
  auto* node = reinterpret_cast<Node*>(program.data());
  if (program.size() < sizeof(Node) || GetHeaderSize(node->kind) == 0 ||
      program.size() < GetNodeSize(*node)) {
    return nullptr;
  }
  program = program.subspan(GetNodeSize(*node));
  return node;
}

}  // namespace quiren::platforms::qvm
