#pragma once

#include "compiler/Target.h"
#include "qir/DataType.h"

namespace quiren::zuna {

// Returns the table that says which element types each kind of layer can normally have on a ZUNA
// generation. For some kinds, the table has no types. A model can't normally use such layers, but
// the backend may create them itself. Ends the process for targets that aren't ZUNA 1.5 to 3.0.
const compiler::SupportOverview& GetOperationSupportTable(compiler::TargetId::Kind target);

// Returns the bit for an element type in the masks of GetOperationSupportTable's tables, or 0 for
// types without a bit. Each signed integer type has three bits: plain, asymmetric and symmetric.
// Each unsigned one has two, plain and asymmetric, but UInt64 only has the first. Each float type,
// Invalid and Boolean have one.
constexpr uint64_t GetTypeMask(qir::DataType type) {
  using qir::DataType;
  constexpr int kFirstSigned = 2, kFirstUnsigned = 20, kFirstFloat = 31;  // positions of bits
  const auto countFrom = [type](DataType first) {
    return static_cast<int>(BaseType(type)) - static_cast<int>(first);
  };
  const auto bit = [](int position) { return uint64_t{1} << position; };
  if (IsSignedInteger(type)) {
    return bit(kFirstSigned + 3 * countFrom(DataType::Int4) +
               (IsAsymmetric(type) ? 1 : 2 * IsSymmetric(type)));
  }
  // UInt64 is the only unsigned type without a bit for its asymmetric form.
  if (IsAsymmetric(type) && IsUnsignedInteger(type) && BaseType(type) != DataType::UInt64) {
    return bit(kFirstUnsigned + 1 + 2 * countFrom(DataType::UInt4));
  }
  if (IsQuantized(type)) return 0;
  if (IsUnsignedInteger(type)) return bit(kFirstUnsigned + 2 * countFrom(DataType::UInt4));
  if (IsFloat(type)) return bit(kFirstFloat + countFrom(DataType::Float16));
  return type == DataType::Invalid ? bit(0) : type == DataType::Boolean ? bit(1) : 0;
}

}  // namespace quiren::zuna
