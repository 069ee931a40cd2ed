#pragma once

#include <vector>

#include "proprietary/backends/edma/ImageCopy.h"
#include "qir/Context.h"
#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::edma::V2_0 {

// Turns relayouts into descriptors of EDMA 2.x.
class TransferWriter {
 public:
  explicit TransferWriter(qir::Context& context) : context_(context) {}

  // If the engine can't do the relayout, logs an error and returns false.
  bool Write(const qir::RelayoutLayer& relayout);

  std::vector<edma2::Descriptor> descriptors;
  dla::BindingList bindings;      // where in the descriptors the addresses of objects go
  dla::ObjectDeclTable objects;   // the memory that the descriptors read and write
  std::vector<uint64_t> inputs;   // the ids of the objects that are read
  std::vector<uint64_t> outputs;  // the ids of the objects that are written

 private:
  struct ChannelChange;

  // Writes a descriptor that changes the number of channels.
  void WriteChannelChange(const ChannelChange& change, const ImageCopy& copy,
                          const qir::RelayoutLayer& relayout);
  void AddSecondSourcePlane(const ImageCopy& copy);
  void AddSecondDestinationPlane(const ImageCopy& copy);

  // Writes a descriptor that copies one part of a tensor.
  void WritePlain(const PlainTransfer& part, const ImageCopy& copy,
                  const qir::RelayoutLayer& relayout);

  // Appends a descriptor. The functions below then change it.
  void AddDescriptor(edma2::Format in, edma2::Format out);
  // Set where the engine reads or writes: `offset` bytes from the start of `tensor`.
  void SetSource(const Walk& walk, const qir::Tensor& tensor, uint32_t offset = 0);
  void SetDestination(const Walk& walk, const qir::Tensor& tensor, uint32_t offset = 0);
  void Set(edma2::Field field, uint64_t value);
  // Makes `address`, a field of the descriptor, point `offset` bytes into an object.
  void Bind(edma2::Field address, uint64_t id, uint32_t offset = 0);

  qir::Context& context_;
};

}  // namespace quiren::edma::V2_0
