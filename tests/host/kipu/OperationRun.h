// Runs operations of the KIPU's operation libraries on the simulated KIPU, the chip's vector
// processor, whole or in tiles. A library records an operation's kernels in a batch. The batch
// becomes a pattern, which a player executes.
#pragma once

#include <map>

#include "proprietary/backends/kipu/OperationLibraries.h"
#include "tests/host/kipu/Recording.h"

namespace quiren::host::kipu {

using quiren::kipu::DataType;
using quiren::kipu::KipuOpDesc;
using quiren::kipu::KipuTensorDesc;
using quiren::kipu::Shape;

// Returns the size in bytes.
size_t GetElementSize(DataType type);

// Returns the operations of both libraries, loaded in the way of the compiler.
const quiren::kipu::KipuOpRegistrationTable& GetLibraries();
// Returns why the libraries don't support an operation, or an empty text if they do.
std::string GetReason(const KipuOpDesc& description);

// Records an operation as the compiler would: cut into tiles of rows, with their borders, and with
// the events that each command waits for.
class RecordedOperation : public quiren::kipu::MemoryController {
 public:
  using Buffer = quiren::kipu::Buffer;
  using Events = std::vector<quiren::kipu::BatchEvent>;

  // Throws if the libraries have no such operation.
  RecordedOperation(const KipuOpDesc& description, Recording& recording);

  quiren::kipu::Operation& Get() { return *operation_; }

  // Records the operation with a buffer in `inputs` for each input that isn't constant, and one in
  // `outputs` for each result. `cuts` has the rows of the inputs before which the tiles end, apart
  // from the last tile. Tiles can overlap, since each begins with the first row that its results
  // need. The operation waits for the events in `events`, and replaces them by those that tell when
  // it is done.
  void Record(const std::vector<Buffer>& inputs, const std::vector<Buffer>& outputs, Events& events,
              const std::vector<int32_t>& cuts = {});

  quiren::kipu::Id AddMemoryRequest(int32_t, uint32_t, int32_t, int32_t, uint32_t, uint32_t,
                                    const std::string&, uint8_t) override {
    return quiren::kipu::kNoId;
  }
  quiren::kipu::MemoryObject GetMemoryObject(quiren::kipu::Id id, uint32_t offset) override;
  void* AddProprietaryConstTensor(int32_t layer, uint32_t size, const std::string& name) override;

 private:
  // Returns a tile with this shape, which begins at the start of a buffer with the extents `pitch`.
  // Gives the buffer an id.
  quiren::kipu::TileBufferDesc Describe(const Buffer& buffer, const Shape& shape,
                                        const Shape& pitch);
  // Copies the rows from `begin` on and before `end` of an input to a new buffer. If `hasBorder`,
  // the buffer also gets the part of the input's border that belongs to these rows. The copy waits
  // for `waits`, and its event is added to `done`.
  quiren::kipu::TileBufferDesc CopyInputTile(const KipuTensorDesc& tensor, const Buffer& source,
                                             int32_t begin, int32_t end, bool hasBorder,
                                             const Events& waits, Events& done);
  // The same copy for pixels of three channels, which get a fourth one.
  quiren::kipu::BatchEvent CopyWithFourthChannel(const KipuTensorDesc& tensor, const Buffer& source,
                                                 int32_t begin, int32_t end, const Box& target,
                                                 const Events& waits);
  // Records the tile that reads the rows of the inputs from `begin` on and before `end`. Returns
  // the first row that the next tile needs.
  int32_t RecordTile(int32_t begin, int32_t end, const Events& waits, Events& done);

  const KipuOpDesc description_;
  Recording& recording_;
  std::vector<Buffer> sources_, results_;    // whole inputs and outputs
  std::vector<Buffer> buffers_;              // by id
  std::vector<quiren::kipu::Id> constants_;  // those that the operation made for itself
  uint32_t nextTile_ = 0;
  quiren::kipu::Handle<quiren::kipu::Operation> operation_;
};

// Runs an operation and returns its results. `inputs` has the data of each input that isn't
// constant, and `cuts` is that of RecordedOperation::Record. Gets the names of the kernels that
// ran, if `kernels` isn't null.
std::vector<Bytes> RunOperation(const KipuOpDesc& description, const std::vector<Bytes>& inputs,
                                const std::vector<int32_t>& cuts = {},
                                std::string* kernels = nullptr);

}  // namespace quiren::host::kipu
