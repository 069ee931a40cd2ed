#pragma once

#include <mlir/IR/AttributeSupport.h>
#include <mlir/IR/Attributes.h>

#include <functional>

#include "common/TypeName.h"
#include "qir/Parameters.h"

namespace mlir::qir {

// Where MLIR keeps the record of a RecordAttr.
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

// Base of the attributes that hold a record of a layer's parameters, such as an NNSize:
//
//   auto size = NNSizeAttr::get(context, {.width = 3, .height = 2});
//   size->width;  // 3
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

  // The reference stays valid as long as the context.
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

// Base of the three attributes below, which hold the bytes of a constant.
class BytesAttr : public Attribute {
 public:
  using Attribute::Attribute;
  static bool classof(Attribute attribute);

  // getBytes and copyTo may have to create the bytes, so two threads mustn't call them at the same
  // time.
  ArrayRef<uint8_t> getBytes() const;
  size_t getSize() const;
  void copyTo(uint8_t* destination) const;
};

namespace detail {
struct DataRefStorage;
struct OwnedDataStorage;
}  // namespace detail

// Refers to bytes that must stay valid as long as the context. Two such attributes are equal if
// they refer to the same bytes in memory.
class DataRefAttr : public Attribute::AttrBase<DataRefAttr, BytesAttr, detail::DataRefStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataRefAttr>();
  static DataRefAttr get(MLIRContext* context, ArrayRef<uint8_t> bytes);
};

// Owns bytes, which are written after the attribute has been created. Never equals another
// attribute, even if the bytes are the same.
class DataAttr : public Attribute::AttrBase<DataAttr, BytesAttr, detail::OwnedDataStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataAttr>();
  // Returns an attribute whose bytes are 0 until the caller writes them to getBuffer(), which is
  // aligned to 8 bytes.
  static DataAttr get(MLIRContext* context, size_t size);
  // Returns an attribute whose bytes are written by `write`, to the address that is passed to it.
  // The first call of getBytes calls `write`, and the attribute then keeps the bytes in memory.
  // Until then, each call of copyTo calls `write` for its destination, and the attribute takes no
  // memory for the bytes.
  static DataAttr get(MLIRContext* context, size_t size, std::function<void(uint8_t*)> write);
  MutableArrayRef<uint8_t> getBuffer() const;
};

// Owns a copy of the bytes from which it is created. Two calls of `get` return attributes that
// aren't equal, even if the bytes are the same.
class DataCopyAttr : public Attribute::AttrBase<DataCopyAttr, BytesAttr, detail::OwnedDataStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataCopyAttr>();
  static DataCopyAttr get(MLIRContext* context, ArrayRef<uint8_t> bytes);
};

}  // namespace mlir::qir
