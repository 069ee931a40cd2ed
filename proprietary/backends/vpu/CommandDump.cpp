#include "proprietary/backends/vpu/CommandDump.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <compare>
#include <concepts>
#include <map>
#include <string>

#include "common/Log.h"

namespace quiren::vpu {
namespace {

// Collects the lines about the fields of a parameter record. The lines are printed in an order of
// their own, which can differ from that of the fields.
class ParameterLines {
 public:
  // The place of a line in the dump. Lines are sorted by `order`, then by `input`, and then by
  // `orderInInput`. Only a concatenation needs `input` and `orderInInput`: its record has several
  // arrays with an entry for each input, and all entries for the same input are printed together.
  struct SortKey {
    auto operator<=>(const SortKey&) const = default;
    uint32_t order, input = 0, orderInInput = 0;
  };

  void Add(SortKey key, const std::string& label, std::integral auto value) {
    lines_.emplace(key, fmt::format("{} = {}\n", label, value));
  }
  void Add(SortKey key, const std::string& label, std::floating_point auto value) {
    lines_.emplace(key, fmt::format("{} = {:f}\n", label, value));
  }
  void Add(SortKey key, const std::string& label, const Dims3& value) {
    lines_.emplace(key, fmt::format("{}[D,W,H] = [{},{},{}]\n", label, uint32_t{value.d},
                                    uint32_t{value.w}, uint32_t{value.h}));
  }
  void Add(SortKey key, const std::string& label, const Dims4& value) {
    lines_.emplace(key, fmt::format("{}[D,W,H,N] = [{},{},{},{}]\n", label, uint32_t{value.d},
                                    uint32_t{value.w}, uint32_t{value.h}, uint32_t{value.n}));
  }
  void Add(SortKey key, const std::string& label, const BanksInfo& value) {
    Add({key.order}, label + ".banksMode", uint32_t{value.banksMode});
    Add({key.order + 1}, label + ".bankAssignments", uint32_t{value.bankAssignments});
    Add({key.order + 2}, label + ".bank0total", uint32_t{value.bank0total});
    Add({key.order + 3}, label + ".bank1total", uint32_t{value.bank1total});
  }
  void Add(SortKey key, const std::string& label, const ScaleAndOffset& value) {
    Add({key.order}, label + ".scale", float{value.scale});
    Add({key.order + 1}, label + ".offset", int32_t{value.offset});
  }
  void Add(SortKey key, const std::string& label, const AxisFlags& value) {
    Add({key.order}, label + ".D", value.d);
    Add({key.order + 1}, label + ".W", value.w);
    Add({key.order + 2}, label + ".H", value.h);
    Add({key.order + 3}, label + ".N", value.n);
  }
  template <typename T, size_t count>
  void Add(SortKey key, const std::string& label, const std::array<T, count>& values) {
    if constexpr (std::integral<T>) {
      lines_.emplace(key, fmt::format("{}[{}] = [{}]\n", label, count, fmt::join(values, ",")));
    } else {
      for (size_t i = 0; i < count; ++i) Add(key, fmt::format("{}[{}]", label, i), values[i]);
    }
  }

  void Print(std::ostream& os) const {
    for (const auto& [key, line] : lines_) os << line;
  }

 private:
  std::multimap<SortKey, std::string> lines_;
};

// Copies an array out of a packed record, where it may lie at an unaligned address.
template <typename T, size_t count>
std::array<T, count> CopyArray(const void* values) {
  std::array<T, count> copy;
  std::memcpy(copy.data(), values, sizeof copy);
  return copy;
}

// Defines a function Describe() for each record of Parameters.def. It adds the fields whose `order`
// isn't 0 to `lines`.
#define VPU_RECORD(Type, label, size)                        \
  void Describe(const Type& params, ParameterLines& lines) { \
    const std::string name = #label "->";
#define VPU_FIELD(order, type, field) \
  if (order != 0) lines.Add({order}, name + #field, type(params.field));
#define VPU_UNSIGNED(order, type, field) \
  lines.Add({order}, name + #field, static_cast<uint32_t>(int32_t{params.field}));
#define VPU_ARRAY(order, type, field, count) \
  if (order != 0) lines.Add({order}, name + #field, CopyArray<type, count>(&params.field));
#define VPU_PER_INPUT(order, type, field)                                  \
  for (uint32_t i = 0; i < std::min<uint32_t>(params.numInputs, 6); ++i) { \
    lines.Add({3, i, order}, fmt::format("{}{}[{}]", name, #field, i),     \
              CopyArray<type, 6>(&params.field)[i]);                       \
  }
#define VPU_FIELD_OF(group, order, type, field) \
  lines.Add({order}, #group "->" #field, type(params.field));
#define VPU_END() }
#include "quiren/proprietary/vpu/Parameters.def"

// Converts a field of CvParameters.def to what is printed: integers become unsigned.
template <typename T>
auto ToPrinted(T value) {
  if constexpr (std::integral<T>) {
    return static_cast<uint32_t>(value);
  } else {
    return value;
  }
}

// Defines a function Describe() for each record of CvParameters.def. It adds the fields whose
// `order` isn't 0 to `lines`.
#define VPU_RECORD(Type, label, size)                        \
  void Describe(const Type& params, ParameterLines& lines) { \
    const std::string name = #label "->";
#define VPU_FIELD(order, type, field) \
  if (order != 0) lines.Add({order}, name + #field, ToPrinted(type(params.field)));
#define VPU_SIGNED(order, type, field) lines.Add({order}, name + #field, type(params.field));
#define VPU_FIELD_OF(group, order, type, field) \
  lines.Add({order}, #group "->" #field, ToPrinted(type(params.field)));
#define VPU_END() }
#include "quiren/proprietary/vpu/CvParameters.def"

void Describe(const NoParams&, ParameterLines&) {}

// Prints the number of the buffer in each slot that the command uses, and then a list of its unused
// slots.
void PrintIndices(std::ostream& os, const char* label, const uint16_t (&indices)[kSlots],
                  const char* unsetLabel) {
  std::string unset;
  for (uint32_t i = 0; i < kSlots; ++i) {
    if (indices[i] == kUnsetIndex) {
      unset += fmt::format("{} ", i);
    } else {
      os << fmt::format("{}[{}]: {}\n", label, i, indices[i]);
    }
  }
  os << fmt::format("{} = {{ {}}}\n", unsetLabel, unset);
}

// Prints the name of the operation with the number `type`, or the number itself if that is
// unknown. Besides the operations that compute layers, there are queries, which a device sends to
// the DSP.
void PrintName(std::ostream& os, uint32_t type) {
  constexpr const char* kQueryNames[] = {"GET_ALGO_INFO", "LOCAL_MEM_INFO", "XTENSA_ANN_VERSION",
                                         "GET_DETAILED_OP_INFO"};
  constexpr auto kFirstQuery = static_cast<uint32_t>(OpType::GET_ALGO_INFO);

  if (type == static_cast<uint32_t>(OpType::BUILTIN_CV_OP)) {
    os << "Builtin CV OP:\n";
  } else if (type == static_cast<uint32_t>(OpType::CUSTOM_OP)) {
    os << "OP Name: Custom OP\n";
  } else if (type < kFirstQuery) {
    const bool isKnown = type < kOperationCount;
    os << "OP Name: " << (isKnown ? kOperationNames[type] : std::to_string(type)) << "\n";
  } else {
    const bool isKnown = type - kFirstQuery < std::size(kQueryNames);
    os << "Internal OP Name: " << (isKnown ? kQueryNames[type - kFirstQuery] : std::to_string(type))
       << "\n";
  }
}

void PrintCustomOperation(std::ostream& os, const CommandRecord& record) {
  os << "Hash to device = " << static_cast<int32_t>(record.Get<CustomOperation>().hash)
     << "\nRaw dump:\n";
  // Prints 16 bytes on each line, in groups of two.
  for (uint32_t i = 0; i < kParameterBytes; ++i) {
    os << fmt::format("{:02x}{}", record.params[i], i % 16 == 15 ? "\n" : i % 2 ? " " : "");
  }
}

// Prints the fields of an operation's own record, which has the type `Params`. Returns false for
// NoParams, the type that stands for operations without a record.
template <typename Params>
bool PrintCvRecord(std::ostream& os, const CvOperation& operation) {
  if (std::is_same_v<Params, NoParams>) return false;
  Params params;
  std::memcpy(&params, operation.params, sizeof params);
  ParameterLines lines;
  Describe(params, lines);
  lines.Print(os);
  return true;
}

// Finds the type of the operation's own record, and prints its fields. Returns false if the
// operation doesn't exist or has no record.
bool PrintCvRecord(std::ostream& os, const CvOperation& operation) {
  // The macro makes a case of each row of CvOperations.def. A row has the name of an operation and
  // the type of its record.
  switch (static_cast<CvOpType>(uint32_t{operation.type})) {
#define VPU_CV_OPERATION(number, name, Params) \
  case CvOpType::name:                         \
    return PrintCvRecord<Params>(os, operation);
#include "quiren/proprietary/vpu/CvOperations.def"
  }
  return false;
}

// Prints the parameters of an operation on images: some general ones, and those of the operation's
// own record.
void PrintCvOperation(std::ostream& os, const CvOperation& operation) {
  os << fmt::format("CV OP type: {}\nBank size: {{{}, {}}}\n", uint32_t{operation.type},
                    uint32_t{operation.bankSizes[0]}, uint32_t{operation.bankSizes[1]});
  if (PrintCvRecord(os, operation)) return;

  // The DSP has no command for qcv_CellBasedSum: the compiler replaces it by two other operations.
  const auto type = static_cast<CvOpType>(uint32_t{operation.type});
  if (type == CvOpType::qcv_CellBasedSum) {
    LogWarning("This OP should be seperate into 2 OPs: Integral and CellBasedSumExtrat");
    return;
  }
  LogError("CVEngineFactory: unsupported CV OP type: {}", static_cast<uint32_t>(type));
  os << "Unsupported CV OP\n";
}

// Prints that the dump doesn't know the parameters of the operation with the number `type`. The
// format of the dump is fixed: for 10000 and 10005, it has no such line.
void PrintUndefinedType(std::ostream& os, uint32_t type) {
  if (type != 10000 && type != 10005) os << "Undefined opType: " << type << "\n";
}

// Prints the parameters of the few operations that need code of their own. Returns false for all
// other operations, without printing anything.
bool PrintSpecialParameters(std::ostream& os, const CommandRecord& record) {
  const auto type = static_cast<uint32_t>(record.opType);
  switch (record.opType) {
    case OpType::CUSTOM_OP:
      PrintCustomOperation(os, record);
      return true;
    case OpType::BUILTIN_CV_OP:
      PrintCvOperation(os, record.Get<CvOperation>());
      return true;

    // These queries have no parameters.
    case OpType::GET_ALGO_INFO:
    case OpType::LOCAL_MEM_INFO:
    case OpType::XTENSA_ANN_VERSION:
      return true;

    // The compiler never emits these operations. The dump has a message in place of parameters.
    case OpType::ARGMINMAX:
    case OpType::RESZNEAR:
      PrintUndefinedType(os, type);
      return true;
    case OpType::DIV:
      os << "Unimplemented opType: " << type << "\n";
      return true;

    default:
      return false;
  }
}

// Prints the parameters of a command. The record can come from a file, so its operation may be one
// that doesn't exist.
void PrintParameters(std::ostream& os, const CommandRecord& record) {
  if (PrintSpecialParameters(os, record)) return;

  // The macro makes a case of each row of Operations.def. A row has the number of an operation and
  // the type of its parameter record.
  const auto type = static_cast<uint32_t>(record.opType);
  ParameterLines lines;
  switch (type) {
#define VPU_OPERATION(number, name, Params) \
  case number:                              \
    Describe(record.Get<Params>(), lines);  \
    return lines.Print(os);
#include "quiren/proprietary/vpu/Operations.def"
    default:
      PrintUndefinedType(os, type);
  }
}

}  // namespace

// Prints a command of the DSP as text, for debugging: its operation, its parameters, and the
// numbers of the buffers that it reads and writes.
void DumpVpuCommand(std::ostream& os, const CommandRecord& record) {
  constexpr size_t kLineLength = 54;
  const std::string line = std::string(kLineLength, '-') + "\n";
  os << "\n" << line;
  PrintName(os, static_cast<uint32_t>(record.opType));
  os << "opType: " << static_cast<uint32_t>(record.opType) << "\n";
  PrintIndices(os, "inputIndexes", record.inputIndexes, "Unset inputs");
  PrintParameters(os, record);
  PrintIndices(os, "outputIndexes", record.outputIndexes, "Unset outputs");
  os << line;
}

}  // namespace quiren::vpu
