// Checks how the engines of a core use the share buffer, through which they pass on their results.
// It has 16 banks of 4 KB.
#pragma once

#include <array>
#include <optional>

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// A tensor that an engine writes into the share buffer.
struct BankedTensor {
  const Packet* packet;            // the one that writes it
  AnyField firstField, lastField;  // the packet's fields for the first and the last of its banks
  bool replacesOperand = false;    // whether the packet reads a tensor from the same banks
  int64_t readers = 0;             // a bit for each engine that reads the tensor
  // The packet's field that holds these bits, too. SBLD has none for the first one of two tensors.
  std::optional<AnyField> readersField = std::nullopt;

  int64_t GetFirst() const { return packet->Get(firstField); }
  int64_t GetLast() const { return packet->Get(lastField); }
};

// Returns the tensors that the packets of a batch write, in their order.
std::vector<BankedTensor> FindBankedTensors(std::span<const Packet> batch);

class ShareBuffer {
 public:
  // Checks the next batch of the core. Throws CommandError if an engine overwrites what another one
  // still needs, or if the packets disagree about who reads a tensor.
  void Check(std::span<const Packet> batch);

 private:
  // The engine that writes to each bank in a batch, if any.
  using Writers = std::array<std::optional<Engine>, 16>;

  // Checks that a batch waits for the one before if it uses the banks in another way. `flow` is its
  // packet for CFG.
  void CheckWaits(const Packet& flow, const Writers& writers) const;

  Writers writers_;                   // in the batch before
  std::optional<Engine> lastWriter_;  // the last engine that wrote in the batch before
};

}  // namespace quiren::host::zuna3
