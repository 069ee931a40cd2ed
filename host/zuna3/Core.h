#pragma once

#include <functional>
#include <memory>

#include "host/zuna3/Layouts.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {

// Simulates a core of ZUNA 3.0. The core has several engines, each for one kind of work, such as
// loading or pooling. It executes a stream of packets, each of which has the commands for one
// engine. The device works tile by tile, but here each packet computes a whole tensor.
class Core {
 public:
  Core(const soc::Memory& memory, soc::Signals& signals)
      : memory_(memory), signals_(signals), tables_(memory_) {}
  Core(const Core&) = delete;

  // Executes a packet. Returns false if the packet must wait for signals that haven't been sent
  // yet. Then call this again later with the same packet. Throws an exception if this packet or an
  // earlier one asks for something impossible, or for something that the simulator doesn't support.
  //
  // If soc::OnlyFollowsSchedules() is true, this only takes and sends signals.
  bool Execute(const Packet& packet);

  // Does all delayed stores: writes their tensors to memory, and sends their signals. Must be
  // called at the end of each batch.
  //
  // Execute delays each store until the batch waits for a signal or ends. On a device, too, the
  // next packets can run before the tensor is in memory. FinishStores throws CommandError if a
  // store is faulty, or if it changes a tensor in memory that was loaded during the delay.
  void FinishStores();

 private:
  // Loads the second tensor of an element-wise operation. `first` is the operation's first tensor.
  using SecondTensorLoader = std::function<Tensor(const Tensor& first, Broadcast broadcast)>;

  // A tensor in the share buffer, the memory on the chip through which engines pass on their
  // results.
  struct BufferedTensor {
    std::shared_ptr<const Tensor> tensor;
    // Set instead of `tensor` for a second tensor that SBLD loads for an element-wise operation.
    // The commands that load it don't tell its extents, which depend on the operation's first
    // tensor. So it is only loaded when the operation is executed.
    SecondTensorLoader load = {};
    Interleaving interleaving = {};
  };
  // A tensor that the engine HSFL keeps for a later operation. This operation reads the part that
  // begins at `firstRow` and `firstColumn`.
  struct KeptTensor {
    std::shared_ptr<const Tensor> tensor;
    uint32_t firstRow, firstColumn;
  };

  // Takes the place of the functions below if soc::OnlyFollowsSchedules() is true.
  bool ExchangeSignals(const Packet& packet);
  // Each of these functions executes the packets of one engine.
  void StartBatch(const Packet& packet);      // CFG
  void LoadTensors(const Packet& packet);     // SBLD
  void Convolve(const Packet& packet);        // CONV
  void ApplyFunctions(const Packet& packet);  // EWE
  void Pool(const Packet& packet);            // POOL
  void Transpose(const Packet& packet);       // TNPS
  void KeepForLater(const Packet& packet);    // HSFL
  void Store(const Packet& packet);           // STE
  bool Control(const Packet& packet);         // CTRL

  // Takes all signals that the packet waits for. Returns false, and takes none, if one is missing.
  // If the packet waits for any, finishes the pending stores first.
  bool TakeSignals(const Packet& packet);

  // Reads a tensor from memory. If there are pending stores, FinishStores checks that none of them
  // changes what was read.
  template <class Field>
  Tensor Load(const TensorPlace<Field>& place);
  // Loads the second tensor of an operation from memory, as a packet for SBLD says. `first` is the
  // operation's first tensor.
  Tensor LoadSecond(const Packet& packet, const Tensor& first, Broadcast broadcast);
  // Returns a function that loads the second tensor of an operation, or nullptr if the packet for
  // SBLD loads no second tensor.
  SecondTensorLoader GetSecondTensorLoader(const Packet& packet);
  // Returns the input of a convolution that reads some channels from memory, and the others from
  // the share buffer.
  Tensor ConcatenateConvolutionInput(const Packet& packet);
  // Returns the input of a convolution, from memory, from the share buffer, or from both.
  std::shared_ptr<const Tensor> GetConvolutionInput(const Packet& packet);

  // Apply the activation or the element-wise operation of a packet for EWE to `input`. Return
  // `input` itself if the packet has none. `resultType` is the type of what the whole packet
  // computes.
  std::shared_ptr<const Tensor> ApplyActivation(const Packet& packet,
                                                const std::shared_ptr<const Tensor>& input,
                                                Type resultType) const;
  std::shared_ptr<const Tensor> ApplyOperation(const Packet& packet,
                                               const std::shared_ptr<const Tensor>& input,
                                               Type resultType) const;
  // Returns the second tensor of the element-wise operation, whose first tensor is `first`.
  std::shared_ptr<const Tensor> GetSecondTensor(const Packet& packet, const Tensor& first) const;

  // Read or write a tensor in the share buffer. It is identified by the first and the last bank
  // that it takes, whose numbers are in the packet's fields `first` and `last`. FindInBuffer also
  // returns tensors that haven't been loaded yet, while ReadBuffer refuses them.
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
    BufferedTensor directResult;         // what CONV hands to EWE without the share buffer
    std::map<int64_t, KeptTensor> kept;  // by HSFL_M::start_addr1
    // The functions that FinishStores will call, in this order. Some of them store a tensor. The
    // others check a tensor that was loaded while stores were delayed: they read it again after
    // these stores, and throw CommandError if it has changed.
    std::vector<std::function<void()>> pending;
  };
  Batch batch_;
};

}  // namespace quiren::host::zuna3
