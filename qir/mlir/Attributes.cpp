#include "qir/mlir/Attributes.h"

#include <atomic>
#include <cstring>

#include "common/HostMemory.h"
#include "qir/mlir/Dialect.h"

namespace mlir::qir {
namespace detail {

// The storage that all kinds of BytesAttr have in common.
struct DataStorage : AttributeStorage {
  explicit DataStorage(ArrayRef<uint8_t> data) : bytes(data) {}

  // The bytes of the constant. A DataAttr or DataCopyAttr has no memory for them until getBytes is
  // called. Until then, `bytes` has the right size, but its address is nullptr.
  ArrayRef<uint8_t> bytes;
  quiren::HostMemory memory;            // of the bytes, if the attribute owns them
  std::function<void(uint8_t*)> write;  // see DataAttr::get
};

struct DataRefStorage : DataStorage {
  using KeyTy = std::pair<const uint8_t*, size_t>;

  using DataStorage::DataStorage;
  bool operator==(const KeyTy& key) const {
    return bytes.data() == key.first && bytes.size() == key.second;
  }
  static DataRefStorage* construct(AttributeStorageAllocator& allocator, const KeyTy& key) {
    return new (allocator.allocate<DataRefStorage>())
        DataRefStorage(ArrayRef<uint8_t>(key.first, key.second));
  }
};

// The storage of a DataAttr or a DataCopyAttr. Each such attribute has a number of its own, so that
// no two of them are equal, even if their bytes are.
struct OwnedDataStorage : DataStorage {
  struct KeyTy {
    size_t size;
    // The hash is made from this number, so two attributes normally have different hashes. When
    // MLIR adds an attribute, it therefore has to compare it with few others, which is fast.
    uint64_t number = NextNumber();

    static uint64_t NextNumber() {
      static std::atomic<uint64_t> next = 0;
      return next.fetch_add(1, std::memory_order_relaxed);
    }
  };

  explicit OwnedDataStorage(const KeyTy& key)
      : DataStorage({static_cast<const uint8_t*>(nullptr), key.size}), number(key.number) {}
  bool operator==(const KeyTy& key) const { return number == key.number; }
  static llvm::hash_code hashKey(const KeyTy& key) { return llvm::hash_value(key.number); }
  static OwnedDataStorage* construct(AttributeStorageAllocator& allocator, const KeyTy& key) {
    return new (allocator.allocate<OwnedDataStorage>()) OwnedDataStorage(key);
  }

  uint64_t number;
};

}  // namespace detail

bool BytesAttr::classof(Attribute attribute) {
  return llvm::isa<DataRefAttr, DataAttr, DataCopyAttr>(attribute);
}

// Returns the bytes. If they don't exist yet, creates them first, in memory that the attribute
// owns.
ArrayRef<uint8_t> BytesAttr::getBytes() const {
  auto& data = static_cast<detail::DataStorage&>(*impl);
  if (!data.bytes.data() && !data.bytes.empty()) {
    data.memory = quiren::MakeHostMemory(data.bytes.size());
    if (!data.memory) throw std::bad_alloc();
    if (data.write) data.write(data.memory.get());
    data.bytes = {data.memory.get(), data.bytes.size()};
  }
  return data.bytes;
}
size_t BytesAttr::getSize() const {
  return static_cast<const detail::DataStorage*>(impl)->bytes.size();
}
void BytesAttr::copyTo(uint8_t* destination) const {
  const auto& data = static_cast<const detail::DataStorage&>(*impl);
  // If the bytes don't exist yet, create them at the destination, so that they take no memory here.
  if (!data.bytes.data() && data.write) return data.write(destination);
  llvm::copy(getBytes(), destination);
}

DataRefAttr DataRefAttr::get(MLIRContext* context, ArrayRef<uint8_t> bytes) {
  return Base::get(context, bytes.data(), bytes.size());
}

DataAttr DataAttr::get(MLIRContext* context, size_t size) { return Base::get(context, size); }
DataAttr DataAttr::get(MLIRContext* context, size_t size, std::function<void(uint8_t*)> write) {
  const DataAttr attribute = get(context, size);
  attribute.getImpl()->write = std::move(write);
  return attribute;
}
MutableArrayRef<uint8_t> DataAttr::getBuffer() const {
  const ArrayRef<uint8_t> bytes = getBytes();
  return {const_cast<uint8_t*>(bytes.data()), bytes.size()};
}

DataCopyAttr DataCopyAttr::get(MLIRContext* context, ArrayRef<uint8_t> bytes) {
  const DataCopyAttr attribute = Base::get(context, bytes.size());
  if (!bytes.empty()) {
    std::memcpy(const_cast<uint8_t*>(attribute.getBytes().data()), bytes.data(), bytes.size());
  }
  return attribute;
}

void QIRDialect::RegisterAttributes() {
  addAttributes<IOLinkAttr, PitchAttr, NNSizeAttr, NNSize3DAttr, CubeAttr, NNTesseractAttr,
                NNPaddingAttr, NNPadding3DAttr, NNMultiplierAttr, DataRefAttr, DataAttr,
                DataCopyAttr>();
}

}  // namespace mlir::qir
