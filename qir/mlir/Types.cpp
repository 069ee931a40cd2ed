#include "qir/mlir/Types.h"

#include <cstring>

#include "qir/mlir/Dialect.h"

namespace mlir::qir {
namespace {

// MLIR keeps one storage object for each type, and finds it by a hash and a comparison. Equal keys
// must have equal hashes. So scales are compared by their bits, and not with a tolerance.
template <typename T>
bool HasSameBits(ArrayRef<T> a, ArrayRef<T> b) {
  return a.size() == b.size() &&
         (a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0);
}
template <typename T>
llvm::hash_code HashBits(ArrayRef<T> values) {
  const auto* bytes = reinterpret_cast<const char*>(values.data());
  return llvm::hash_combine_range(bytes, bytes + values.size() * sizeof(T));
}

// The storage of a type that consists of a list of numbers.
template <typename Storage, typename T>
struct ListStorage : TypeStorage {
  using KeyTy = ArrayRef<T>;

  explicit ListStorage(KeyTy list) : values(list) {}
  bool operator==(KeyTy key) const { return HasSameBits(values, key); }
  static llvm::hash_code hashKey(KeyTy key) { return HashBits(key); }
  static Storage* construct(TypeStorageAllocator& allocator, KeyTy key) {
    return new (allocator.allocate<Storage>()) Storage(allocator.copyInto(key));
  }

  KeyTy values;
};

}  // namespace

namespace detail {

struct ShapeTypeStorage : TypeStorage {
  // A key must be a copy of a shape, and not a reference to it. When a shape is copied, several
  // equal scales become a single one. So a shape with the scales {0.5, 0.5} has the same key as one
  // with the single scale 0.5.
  using KeyTy = quiren::qir::Shape;

  explicit ShapeTypeStorage(const KeyTy& key) : shape(key) {}
  bool operator==(const KeyTy& key) const {
    return shape.type == key.type && shape.dims() == key.dims() &&
           HasSameBits(shape.quant.GetScales(), key.quant.GetScales()) &&
           HasSameBits(shape.quant.GetZeroPoints(), key.quant.GetZeroPoints());
  }
  static llvm::hash_code hashKey(const KeyTy& key) {
    return llvm::hash_combine(key.type, key.extents(), HashBits(key.quant.GetScales()),
                              HashBits(key.quant.GetZeroPoints()));
  }
  static ShapeTypeStorage* construct(TypeStorageAllocator& allocator, const KeyTy& key) {
    auto* storage = new (allocator.allocate<ShapeTypeStorage>()) ShapeTypeStorage(key);
    storage->shape.quant = quiren::qir::QuantInfo(allocator.copyInto(key.quant.GetScales()),
                                                  allocator.copyInto(key.quant.GetZeroPoints()));
    return storage;
  }

  quiren::qir::Shape shape;
};

struct DataTypeTypeStorage : TypeStorage {
  using KeyTy = quiren::qir::DataType;

  explicit DataTypeTypeStorage(KeyTy key) : type(key) {}
  bool operator==(KeyTy key) const { return type == key; }
  static llvm::hash_code hashKey(KeyTy key) { return llvm::hash_value(key); }
  static DataTypeTypeStorage* construct(TypeStorageAllocator& allocator, KeyTy key) {
    return new (allocator.allocate<DataTypeTypeStorage>()) DataTypeTypeStorage(key);
  }

  KeyTy type;
};

struct QuantScalesTypeStorage : ListStorage<QuantScalesTypeStorage, float> {
  using ListStorage::ListStorage;
};
struct QuantOffsetsTypeStorage : ListStorage<QuantOffsetsTypeStorage, int32_t> {
  using ListStorage::ListStorage;
};

}  // namespace detail

ShapeType ShapeType::get(MLIRContext* context, const quiren::qir::Shape& shape) {
  return Base::get(context, shape);
}
const quiren::qir::Shape& ShapeType::getShape() const { return getImpl()->shape; }

ShapeType ShapeType::NormalizeTo4D() const {
  if (getShape().GetRank() == 4) return *this;
  return get(getContext(), quiren::qir::NormalizeTypeTo4D(getShape()));
}

ShapeType ShapeType::ToFullyConnected4D() const {
  quiren::qir::Shape shape = getShape();
  if (shape.GetRank() == 2) shape.SetDimensions({shape[0], 1, 1, shape[1]});
  return get(getContext(), shape);
}

DataTypeType DataTypeType::get(MLIRContext* context, quiren::qir::DataType type) {
  return Base::get(context, type);
}
quiren::qir::DataType DataTypeType::getDataType() const { return getImpl()->type; }

QuantScalesType QuantScalesType::get(MLIRContext* context, ArrayRef<float> scales) {
  return Base::get(context, scales);
}
ArrayRef<float> QuantScalesType::getScales() const { return getImpl()->values; }

QuantOffsetsType QuantOffsetsType::get(MLIRContext* context, ArrayRef<int32_t> zeroPoints) {
  return Base::get(context, zeroPoints);
}
ArrayRef<int32_t> QuantOffsetsType::getZeroPoints() const { return getImpl()->values; }

void QIRDialect::RegisterTypes() {
  addTypes<ShapeType, DataTypeType, QuantScalesType, QuantOffsetsType>();
}

}  // namespace mlir::qir
