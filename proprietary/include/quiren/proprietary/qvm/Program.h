#pragma once

#include <cstdint>
#include <span>

// The program of a QVM result: one node record for each layer, in the order in which they run. Its
// bytes are stored with compiled networks.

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

// The parameter of Cast and Relayout.
enum class Conversion : uint16_t { kNone = 0, kFloat32ToFloat16 = 1, kFloat16ToFloat32 = 2 };

struct Node {
  NodeKind kind;
  uint16_t numInputs;
  uint16_t numOutputs;
  uint16_t param;
};

// Behind the record, one for each output, then one for each input.
struct OperandSlot {
  uint64_t address;  // written when the result is mapped
  uint64_t objectId;
};

// Positions of compiled graphs in the network: then and else, or condition and body.
struct ControlFlowNode : Node {
  uint32_t firstGraph;
  uint32_t secondGraph;
};

struct UpdateInputNode : Node {
  uint64_t link;
};

struct InitOnceNode : Node {
  uint8_t isFirstRun;
  uint8_t reserved[7];
};

inline constexpr uint32_t kMaxRelayoutRank = 7;

// In elements, innermost first. The entry at the rank is the number of elements with all padding.
struct RelayoutNode : Node {
  uint32_t inputStrides[8];
  uint32_t outputStrides[8];
};

static_assert(sizeof(Node) == 8 && sizeof(ControlFlowNode) == 16 && sizeof(UpdateInputNode) == 16 &&
              sizeof(InitOnceNode) == 16 && sizeof(RelayoutNode) == 72);

// The bytes in front of the operand slots; 0 for an unknown kind.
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

// The first record of the program, which then begins behind it. Null when the bytes hold no whole
// record of a known kind.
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
