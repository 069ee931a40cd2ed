#pragma once

#include <mlir/IR/AttributeSupport.h>
#include <mlir/IR/Attributes.h>

#include <functional>

#include "common/TypeName.h"
#include "qir/Parameters.h"

namespace mlir::qir {

// A record of a layer's parameters: `NNSizeAttr::get(context, {width, height})->width`.
template <typename Record>
struct RecordStorage : AttributeStorage {
  using KeyTy = Record;

  explicit RecordStorage(const Record& key) : record(key) {}
  bool operator==(const Record& key) const { return record == key; }
  static llvm::hash_code hashKey(const Record& key) {
    static_assert(std::has_unique_object_representations_v<Record>);
    const auto* bytes = reinterpret_cast<const char*>(&key);
    return llvm::hash_combine_range(bytes, bytes + sizeof(Record));
  }
  static RecordStorage* construct(AttributeStorageAllocator& allocator, const Record& key) {
    return new (allocator.allocate<RecordStorage>()) RecordStorage(key);
  }

  Record record;
};

template <typename Concrete, typename RecordType>
class RecordAttr : public Attribute::AttrBase<Concrete, Attribute, RecordStorage<RecordType>> {
 public:
  using Record = RecordType;
  using Parent = RecordAttr;
  using Attribute::AttrBase<Concrete, Attribute, RecordStorage<Record>>::AttrBase;
  static constexpr auto name = quiren::util::GetTypeName<Concrete>();

  static Concrete get(MLIRContext* context, const Record& record) {
    return RecordAttr::Base::get(context, record);
  }

  // Lives as long as the context.
  const Record& getRecord() const { return this->getImpl()->record; }
  const Record* operator->() const { return &getRecord(); }
};

// clang-format off
struct IOLinkAttr : RecordAttr<IOLinkAttr, quiren::qir::IOLink> { using Parent::Parent; };
struct PitchAttr : RecordAttr<PitchAttr, quiren::qir::Pitch> { using Parent::Parent; };
struct NNSizeAttr : RecordAttr<NNSizeAttr, quiren::NNSize> { using Parent::Parent; };
struct NNSize3DAttr : RecordAttr<NNSize3DAttr, quiren::NNSize3D> { using Parent::Parent; };
struct CubeAttr : RecordAttr<CubeAttr, quiren::qir::Pitch> { using Parent::Parent; };
struct NNTesseractAttr : RecordAttr<NNTesseractAttr, quiren::NNTesseract> { using Parent::Parent; };
struct NNPaddingAttr : RecordAttr<NNPaddingAttr, quiren::NNPadding> { using Parent::Parent; };
struct NNPadding3DAttr : RecordAttr<NNPadding3DAttr, quiren::NNPadding3D> { using Parent::Parent; };
struct NNMultiplierAttr : RecordAttr<NNMultiplierAttr, quiren::NNMultiplier> { using Parent::Parent; };
// clang-format on

// The bytes of a constant. Each of the three kinds below is one of these.
class BytesAttr : public Attribute {
 public:
  using Attribute::Attribute;
  static bool classof(Attribute attribute);

  ArrayRef<uint8_t> getBytes() const;  // not from two threads at once: the first call makes them
  size_t getSize() const;
  void copyTo(uint8_t* destination) const;
};

namespace detail {
struct DataRefStorage;
struct OwnedDataStorage;
}  // namespace detail

// Bytes that belong to someone else, and outlive the context. Equal when address and size are.
class DataRefAttr : public Attribute::AttrBase<DataRefAttr, BytesAttr, detail::DataRefStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataRefAttr>();
  static DataRefAttr get(MLIRContext* context, ArrayRef<uint8_t> bytes);
};

// Bytes that its creator fills before anyone reads them. Never equal to another one.
class DataAttr : public Attribute::AttrBase<DataAttr, BytesAttr, detail::OwnedDataStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataAttr>();
  // Aligned to 8 bytes, not initialised.
  static DataAttr get(MLIRContext* context, size_t size);
  // `write` makes them where they are copied to. Only getBytes needs memory for them.
  static DataAttr get(MLIRContext* context, size_t size, std::function<void(uint8_t*)> write);
  MutableArrayRef<uint8_t> getBuffer() const;
};

// A copy of the bytes that it is made from. Never equal to another one.
class DataCopyAttr : public Attribute::AttrBase<DataCopyAttr, BytesAttr, detail::OwnedDataStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataCopyAttr>();
  static DataCopyAttr get(MLIRContext* context, ArrayRef<uint8_t> bytes);
};

}  // namespace mlir::qir
