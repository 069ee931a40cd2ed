#pragma once

#include <functional>
#include <memory>

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {

// A core at work: what its engines have loaded, computed and kept. It takes a stream packet by
// packet, and each computes whole tensors.
class Core {
 public:
  Core(const soc::Memory& memory, soc::Signals& signals)
      : memory_(memory), signals_(signals), tables_(memory_) {}
  Core(const Core&) = delete;

  // False, and nothing of the packet has happened, while signals are missing. Throws CommandError.
  bool Execute(const Packet& packet);

  // Does what the batch has stored since it last took signals, and is to be called at its end.
  // Nothing else makes a device's loaders wait for a store of the same batch. Throws CommandError
  // when one has come too early.
  void FinishStores();

 private:
  // What a pair of banks names.
  struct Held {
    std::shared_ptr<const Tensor> tensor;
    // In its place, of a tensor that has the type and the extents of the one that it meets, but for
    // what is broadcast.
    std::function<Tensor(const Tensor& met, Broadcast broadcast)> load = {};
    Interleaving interleaving = {};
  };
  struct Kept {
    std::shared_ptr<const Tensor> tensor;
    uint32_t firstRow, firstColumn;
  };

  void StartBatch(const Packet& packet);
  void LoadTensors(const Packet& packet);
  void Convolve(const Packet& packet);
  void ApplyFunctions(const Packet& packet);
  void Pool(const Packet& packet);
  void Transpose(const Packet& packet);
  void Keep(const Packet& packet);
  void Store(const Packet& packet);
  bool Control(const Packet& packet);
  bool TakeSignals(const Packet& packet);

  template <class Field>
  Tensor Load(const zuna::TensorMemory& place, const FieldAddress<Field>& address, Type type);
  Tensor LoadFirst(const Packet& packet);
  Tensor LoadSecond(const Packet& packet, const Tensor& met, Broadcast broadcast);
  Tensor LoadConvolutionInput(const Packet& packet, const Tensor* before);
  std::shared_ptr<const Tensor> GetConvolutionInput(const Packet& packet);

  // The shared buffer. Nothing tells how large a tensor with `load` is that no other one meets.
  template <class Field>
  const Held& Find(const Packet& packet, Field first, Field last) const;
  template <class Field>
  const Held& Read(const Packet& packet, Field first, Field last) const;
  template <class Field>
  void Write(const Packet& packet, Field first, Field last, Held held);

  const soc::Memory memory_;
  soc::Signals& signals_;
  Tables tables_;
  Registers registers_;

  struct Batch {
    Packet flow;    // CFG
    Packet loader;  // the latest CBLD, until CONV takes it
    Packet resize;  // the latest SBLD_BL
    std::map<std::pair<int64_t, int64_t>, Held> buffer;
    Held link;  // from CONV straight to EWE
    std::map<int64_t, Kept> kept;
    // Stores, and behind them checks of loads that they should have preceded.
    std::vector<std::function<void()>> pending;
  };
  Batch batch_;
};

}  // namespace quiren::host::zuna3
