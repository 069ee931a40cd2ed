// Checks how the engines of a core use the share buffer, the memory on the chip through which they
// pass on their results. It has 16 banks of 4 KB. Commands say from which bank to which one a
// tensor is written or read, and a reader gets the tensor that was last written to exactly these
// banks.
#pragma once

#include <array>
#include <optional>

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// A tensor that an engine writes into the share buffer.
struct BankedTensor {
  const Packet* packet;            // the packet that writes the tensor
  AnyField firstField, lastField;  // the packet's fields for the first and the last bank
  // Whether the packet also reads a tensor from the same banks, and so replaces it.
  bool replacesOperand = false;
  // The engines that read the tensor: a bit for each, as in fields such as
  // POOL_CFG::wsbuf_consumer.
  int64_t readers = 0;
  // The packet's field that must have the same bits. It is std::nullopt if SBLD loads two tensors
  // with one packet, and this is the first one: the field then tells who reads the second one.
  std::optional<AnyField> readersField = std::nullopt;

  int64_t GetFirstBank() const { return packet->Get(firstField); }
  int64_t GetLastBank() const { return packet->Get(lastField); }
};

// Returns the tensors that the packets of a batch write into the share buffer, in their order.
// Throws CommandError if a packet reads banks to which no tensor was written.
std::vector<BankedTensor> FindBankedTensors(std::span<const Packet> batch);

class ShareBuffer {
 public:
  // Checks the core's next batch. Throws CommandError if
  // - an engine overwrites a tensor that another engine still needs,
  // - a packet names other readers for its tensor than those that read it,
  // - the batch can overwrite banks that the batch before still uses.
  void CheckBatch(std::span<const Packet> batch);

 private:
  // For each bank, the last engine that writes to it in a batch, or std::nullopt if none does.
  using Writers = std::array<std::optional<Engine>, 16>;

  // Checks that a batch waits until the batch before has ended, unless the same engines write to
  // the same banks in both. `flow` is the batch's packet for CFG, and `writers` are its writers.
  void CheckWaitsForBatchBefore(const Packet& flow, const Writers& writers) const;

  // The writers of the last batch that used the share buffer, and the last engine that wrote there.
  // std::nullopt if there was no such batch.
  Writers writers_;
  std::optional<Engine> lastWriter_;
};

}  // namespace quiren::host::zuna3
