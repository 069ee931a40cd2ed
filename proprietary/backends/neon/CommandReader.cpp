#include "proprietary/backends/neon/CommandReader.h"

#include <cstring>

#include "common/Log.h"

namespace quiren::neon {
namespace {

constexpr FormatChecker kChecker("../proprietary/backends/neon/CommandReader");

// Reads a command buffer from its beginning to its end. The buffer may be damaged, so it checks
// each record before it uses it.
class CommandReader {
 public:
  explicit CommandReader(std::span<const uint8_t> buffer) : rest_(buffer) {}

  // Fills `commands` from the buffer. Returns false after an error, which is in the log.
  bool Read() {
    CommandHeader header;
    if (!Take(header) || !CheckVersion(header)) return false;
    commands.relaxFp32 = header.relaxFp32 & 0xFF;  // the other bytes have no meaning
    // A damaged count can be huge. The loop still ends soon, since each operation needs some bytes
    // of the buffer.
    for (uint32_t i = 0; i < header.operationCount; ++i) {
      if (!ReadOperation()) return false;
    }
    const bool hasScales = header.optionalData & static_cast<uint32_t>(OptionalData::EXTRA_PARAM);
    return !hasScales || ReadScales();
  }

  DecodedCommands commands;

 private:
  // Returns whether the buffer has `size` more bytes, and logs an error if not.
  bool Fits(uint64_t size) const {
    if (size <= rest_.size()) return true;
    kChecker.LogProblem("the command buffer ends too early");
    return false;
  }

  // Copies the next `size` bytes. The caller must have checked with Fits that they exist.
  void Take(void* destination, size_t size) {
    if (size != 0) std::memcpy(destination, rest_.data(), size);
    rest_ = rest_.subspan(size);
  }
  // Copies the next bytes of the buffer to `record`. Returns false, and logs an error, if the
  // buffer has too few bytes left to fill the record.
  template <typename T>
  bool Take(T& record) {
    if (!Fits(sizeof(T))) return false;
    Take(&record, sizeof(T));
    return true;
  }

  static bool CheckVersion(const CommandHeader& header) {
    const uint64_t version = uint64_t{header.version} << 32 | header.magic;
    if (version == kDlaVersion) return true;
    LogError("wrong magic num: expect{}, but this buffer is {}", kDlaVersion, version);
    return false;
  }

  // Reads an operation and the records of its operands.
  bool ReadOperation() {
    OperationHeader header;
    if (!Take(header) || !kChecker.CheckCounts(header)) return false;
    const uint64_t operandCount = uint64_t{header.inputCount} + header.outputCount;
    if (!Fits(operandCount * sizeof(NeonTensor))) return false;

    std::vector<uint64_t>& ids = commands.operandIds.emplace_back();
    ids.reserve(operandCount);
    for (uint64_t i = 0; i < operandCount; ++i) {
      NeonTensor tensor;
      Take(tensor);
      if (!AddTensor(tensor)) return false;
      ids.push_back(tensor.id);
      const bool isInput = i < header.inputCount;
      if (isInput && tensor.lifetime == NeonLifetime::INPUT) commands.inputs.push_back(tensor.id);
      if (!isInput && tensor.lifetime == NeonLifetime::OUTPUT) {
        commands.outputs.push_back(tensor.id);
      }
    }

    // The operation points to its operands' ids. They stay where they are when `operandIds` grows.
    commands.operations.push_back({header.parameters, header.inputCount, header.outputCount,
                                   ids.data(), ids.data() + header.inputCount});
    return true;
  }

  // Adds the tensor to `commands`, unless an earlier operation already has. Then both operations
  // must describe it alike.
  bool AddTensor(const NeonTensor& tensor) {
    if (tensor.rank > tensor.dims.size()) {
      kChecker.LogProblem(
          fmt::format("tensor {} has too many dimensions: {}", tensor.id, tensor.rank));
      return false;
    }
    const auto [known, isNew] = positions_.try_emplace(tensor.id, commands.tensors.size());
    if (!isNew) return kChecker.CheckSameTensor(commands.tensors[known->second], tensor);
    static_cast<NeonTensor&>(commands.tensors.emplace_back()) = tensor;
    return true;
  }

  // Reads the scales that follow the operations, and adds them to their tensors.
  bool ReadScales() {
    OptionalDataHeader section;
    if (!Take(section)) return false;
    if (section.category != OptionalData::EXTRA_PARAM) {
      kChecker.LogProblem(fmt::format(" OptionalData category should be EXTRA_PARAM but got{}",
                                      OptionalDataToString(section.category)));
      return false;
    }
    for (uint32_t i = 0; i < section.count; ++i) {
      ExtraParamHeader entry;
      if (!Take(entry)) return false;
      const auto position = positions_.find(entry.tensorId);
      if (position == positions_.end()) {
        kChecker.LogProblem(fmt::format(
            "tensor {} is not found in tensorTable during decode extra param", entry.tensorId));
        return false;
      }

      const uint64_t size = uint64_t{entry.scalesSize} * sizeof(float);
      if (!Fits(size)) return false;
      std::vector<float>& scales = commands.scales.emplace_back(entry.scalesSize);
      Take(scales.data(), size);
      NeonTensorDesc& tensor = commands.tensors[position->second];
      tensor.channelDim = entry.channelDim;
      tensor.scalesSize = entry.scalesSize;
      tensor.scales = scales.data();
    }
    return true;
  }

  std::span<const uint8_t> rest_;                   // the bytes that haven't been read yet
  std::unordered_map<uint64_t, size_t> positions_;  // tensor id to index in commands.tensors
};

}  // namespace

std::optional<DecodedCommands> DecodeCommands(std::span<const uint8_t> buffer) {
  CommandReader reader(buffer);
  if (!reader.Read()) return std::nullopt;
  return std::move(reader.commands);
}

}  // namespace quiren::neon
