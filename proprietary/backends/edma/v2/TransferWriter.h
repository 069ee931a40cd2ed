#pragma once

#include <vector>

#include "proprietary/backends/edma/PictureCopy.h"
#include "qir/Context.h"
#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::edma::V2_0 {

// Turns relayouts into descriptors of EDMA 2.x, and says what memory these work on.
class TransferWriter {
 public:
  explicit TransferWriter(qir::Context& context) : context_(context) {}

  // False, and an ERROR line, when the engine can't do it.
  bool Write(const qir::RelayoutLayer& relayout);

  std::vector<edma2::Descriptor> descriptors;
  dla::BindingList bindings;
  dla::ObjectDeclTable objects;
  std::vector<uint64_t> inputs;  // ids of the objects that are read, and of those that are written
  std::vector<uint64_t> outputs;

 private:
  struct PixelForm;
  using Values = std::initializer_list<std::pair<edma2::Field, uint64_t>>;

  void WritePixels(const PixelForm& form, const PictureCopy& copy);
  void WritePlain(const PictureCopy& copy, const PlainTransfer& part);
  void AddDescriptor(edma2::Format in, edma2::Format out, Values values);
  void Set(edma2::Field field, uint64_t value);  // in the last descriptor
  // Lets the last descriptor work on a place in an object.
  void Bind(edma2::Field address, uint64_t id, uint32_t offset = 0);

  qir::Context& context_;
};

}  // namespace quiren::edma::V2_0
