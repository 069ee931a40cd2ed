#pragma once

#include "compiler/Target.h"
#include "qir/DataType.h"

namespace quiren::zuna {

// Returns the table that says which element types each kind of layer can normally have on a ZUNA
// generation. Layers of a kind without any types are rejected there, although the backend itself
// may create some. Ends the process for targets that aren't ZUNA 1.5 to 3.0.
const compiler::SupportOverview& GetOperationSupportTable(compiler::TargetId::Kind target);

// Returns the bit for an element type in the masks of GetOperationSupportTable's tables, or 0 for
// types without a bit. The bits, from the lowest: invalid, Boolean, then three for each signed
// integer type (plain, asymmetric, symmetric), two for each unsigned one (plain, asymmetric), but
// only the first of them for UInt64, and one for each float type.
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
  // Each unsigned type has a bit for its asymmetric form, except for UInt64: the bit behind that of
  // plain UInt64 belongs to Float16.
  if (IsAsymmetric(type) && IsUnsignedInteger(type) && BaseType(type) != DataType::UInt64) {
    return bit(kFirstUnsigned + 1 + 2 * countFrom(DataType::UInt4));
  }
  if (IsQuantized(type)) return 0;
  if (IsUnsignedInteger(type)) return bit(kFirstUnsigned + 2 * countFrom(DataType::UInt4));
  if (IsFloat(type)) return bit(kFirstFloat + countFrom(DataType::Float16));
  return type == DataType::Invalid ? bit(0) : type == DataType::Boolean ? bit(1) : 0;
}

}  // namespace quiren::zuna
