#pragma once

#include <functional>
#include <memory>

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {

// A core of ZUNA 3.0: what its engines have loaded, computed and kept. It executes a stream packet
// by packet. Where the device works tile by tile, a packet here computes a whole tensor.
class Core {
 public:
  Core(const soc::Memory& memory, soc::Signals& signals)
      : memory_(memory), signals_(signals), tables_(memory_) {}
  Core(const Core&) = delete;

  // Executes a packet. Returns false if it waits for signals that aren't there yet. Then it has
  // only executed pending stores, and can be called again with this packet. Throws CommandError.
  bool Execute(const Packet& packet);

  // Executes the stores of the current batch that are still pending. To be called at the end of
  // each batch.
  //
  // On a device, a load can read memory before an earlier store of the same batch has written it,
  // unless the batch takes signals in between. So the simulator delays stores until then, and
  // throws CommandError if a load has read what such a store changes.
  void FinishStores();

 private:
  // A tensor in the shared buffer, the memory on the chip through which engines hand tensors on.
  struct BufferedTensor {
    std::shared_ptr<const Tensor> tensor;
    // Loads the second tensor of an element-wise operation, for which `tensor` is nullptr. Commands
    // don't tell its type and extents. They are those of `first`, the first tensor of the
    // operation, except where the second one is broadcast.
    std::function<Tensor(const Tensor& first, Broadcast broadcast)> load = {};
    Interleaving interleaving = {};
  };
  // A tensor that the engine HSFL keeps on the chip. It is read from this row and column on.
  struct KeptTensor {
    std::shared_ptr<const Tensor> tensor;
    uint32_t firstRow, firstColumn;
  };

  // Each of these functions executes the packets of one engine.
  void StartBatch(const Packet& packet);      // CFG
  void LoadTensors(const Packet& packet);     // SBLD
  void Convolve(const Packet& packet);        // CONV
  void ApplyFunctions(const Packet& packet);  // EWE
  void Pool(const Packet& packet);            // POOL
  void Transpose(const Packet& packet);       // TNPS
  void Keep(const Packet& packet);            // HSFL
  void Store(const Packet& packet);           // STE
  bool Control(const Packet& packet);         // CTRL

  // Takes all signals that the packet waits for. Returns false, and takes none, if one is missing.
  bool TakeSignals(const Packet& packet);

  // Reads a tensor from memory. If there are pending stores, FinishStores checks that none of them
  // changes what was read.
  template <class Field>
  Tensor Load(const zuna::TensorMemory& layout, const FieldAddress<Field>& address, Type type);
  // Load the two tensors that a packet for SBLD can name. `first` is the first tensor of the
  // operation that reads the second one.
  Tensor LoadFirst(const Packet& packet);
  Tensor LoadSecond(const Packet& packet, const Tensor& first, Broadcast broadcast);
  // Loads the channels of a convolution's input that come from memory. `buffered` holds those that
  // come from the shared buffer, or is nullptr.
  Tensor LoadConvolutionInput(const Packet& packet, const Tensor* buffered);
  // Returns the input of a convolution, from memory, from the shared buffer, or from both.
  std::shared_ptr<const Tensor> GetConvolutionInput(const Packet& packet);

  // Access to the shared buffer. Two fields of a packet, `first` and `last`, name the banks that a
  // tensor is in. ReadBuffer refuses a BufferedTensor with `load`, whose extents aren't known;
  // FindInBuffer returns it.
  template <class Field>
  const BufferedTensor& FindInBuffer(const Packet& packet, Field first, Field last) const;
  template <class Field>
  const BufferedTensor& ReadBuffer(const Packet& packet, Field first, Field last) const;
  template <class Field>
  void WriteBuffer(const Packet& packet, Field first, Field last, BufferedTensor buffered);

  const soc::Memory memory_;
  soc::Signals& signals_;
  Tables tables_;
  Registers registers_;

  // The state that a new batch of the stream resets.
  struct Batch {
    Packet flow;    // the packet for CFG
    Packet loader;  // the latest packet for CBLD, until a packet for CONV uses it
    Packet resize;  // the latest packet with SBLD_BL
    std::map<std::pair<int64_t, int64_t>, BufferedTensor> buffer;  // by first and last bank
    BufferedTensor link;                 // a result that CONV hands to EWE directly
    std::map<int64_t, KeptTensor> kept;  // by address on the chip
    // Stores, and behind them checks that later loads haven't read what these stores change.
    std::vector<std::function<void()>> pending;
  };
  Batch batch_;
};

}  // namespace quiren::host::zuna3
