#pragma once

#include "compiler/Target.h"
#include "qir/DataType.h"

namespace quiren::zuna {

// Which element types each kind of layer may have. Kinds without any have no
// commands there. For another target it ends the process.
const compiler::SupportOverview& GetOperationSupportTable(compiler::TargetId::Kind target);

// The bit that stands for a type in the masks of the table; 0 for types that no table names. Each
// signed integer has three bits, for plain, asymmetric and symmetric ones, each unsigned one two.
constexpr uint64_t GetTypeMask(qir::DataType type) {
  using qir::DataType;
  const auto countFrom = [type](DataType first) {
    return static_cast<int>(BaseType(type)) - static_cast<int>(first);
  };
  const auto bit = [](int position) { return uint64_t{1} << position; };
  if (IsSignedInteger(type)) {
    return bit(2 + 3 * countFrom(DataType::Int4) +
               (IsAsymmetric(type) ? 1 : 2 * IsSymmetric(type)));
  }
  if (IsAsymmetric(type) && IsUnsignedInteger(type) && BaseType(type) != DataType::UInt64) {
    return bit(21 + 2 * countFrom(DataType::UInt4));
  }
  if (IsQuantized(type)) return 0;
  if (IsUnsignedInteger(type)) return bit(20 + 2 * countFrom(DataType::UInt4));
  if (IsFloat(type)) return bit(31 + countFrom(DataType::Float16));
  return type == DataType::Invalid ? bit(0) : type == DataType::Boolean ? bit(1) : 0;
}

}  // namespace quiren::zuna
