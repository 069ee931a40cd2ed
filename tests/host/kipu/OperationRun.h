// Describes operations to the KIPU's libraries and runs what they record, whole or in tiles.
#pragma once

#include <map>

#include "proprietary/backends/kipu/OperationLibraries.h"
#include "tests/host/kipu/Recording.h"

namespace quiren::host::kipu {

using quiren::kipu::DataType;
using quiren::kipu::KipuOpDesc;
using quiren::kipu::KipuTensorDesc;
using quiren::kipu::Shape;

size_t GetElementSize(DataType type);

// Both libraries, as the compiler loads them.
const quiren::kipu::KipuOpRegistrationTable& GetLibraries();
// Empty when the operation is supported.
std::string GetReason(const KipuOpDesc& description);

// Records an operation as the compiler would: with tiles, their borders, and what each waits for.
class RecordedOperation : public quiren::kipu::MemoryController {
 public:
  using Buffer = quiren::kipu::Buffer;
  using Events = std::vector<quiren::kipu::BatchEvent>;

  // Throws when there is no such operation. The constants of the description have data.
  RecordedOperation(const KipuOpDesc& description, Recording& recording);

  quiren::kipu::Operation& Get() { return *operation_; }

  // Reads a buffer for each input that isn't constant, and writes one for each result. Tiles end
  // before each of these rows of the inputs, and begin with the first row that they need. What is
  // to be waited for goes in, and comes out again.
  void Record(const std::vector<Buffer>& inputs, const std::vector<Buffer>& outputs, Events& events,
              const std::vector<int32_t>& cuts = {});

  quiren::kipu::Id AddMemoryRequest(int32_t, uint32_t, int32_t, int32_t, uint32_t, uint32_t,
                                    const std::string&, uint8_t) override {
    return quiren::kipu::kNoId;
  }
  quiren::kipu::MemoryObject GetMemoryObject(quiren::kipu::Id id, uint32_t offset) override;
  void* AddProprietaryConstTensor(int32_t layer, uint32_t size, const std::string& name) override;

 private:
  quiren::kipu::TileBufferDesc Describe(const Buffer& buffer, const Shape& shape,
                                        const Shape& pitch);
  quiren::kipu::TileBufferDesc BringIn(const KipuTensorDesc& tensor, const Buffer& source,
                                       int32_t begin, int32_t end, bool hasBorder,
                                       const Events& waits, Events& done);
  quiren::kipu::BatchEvent AddChannel(const KipuTensorDesc& tensor, const Buffer& source,
                                      int32_t begin, int32_t end, const Box& target,
                                      const Events& waits);
  // The first row that the next tile needs.
  int32_t RecordTile(int32_t begin, int32_t end, const Events& waits, Events& done);

  const KipuOpDesc description_;
  Recording& recording_;
  std::vector<Buffer> sources_, results_;
  std::vector<Buffer> buffers_;              // by id
  std::vector<quiren::kipu::Id> constants_;  // that the operation made
  uint32_t tile_ = 0;
  quiren::kipu::Handle<quiren::kipu::Operation> operation_;
};

// The results for these inputs, one for each that isn't constant. Tiles run in any order.
std::vector<Bytes> RunOperation(const KipuOpDesc& description, const std::vector<Bytes>& inputs,
                                const std::vector<int32_t>& cuts = {},
                                std::string* kernels = nullptr);

}  // namespace quiren::host::kipu
