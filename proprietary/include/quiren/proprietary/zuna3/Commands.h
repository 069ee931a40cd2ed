#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cinttypes>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The program of a ZUNA 3.0 core is a stream of little-endian words of 32 bits. It consists of
// batches. A batch has the packets for all engines that work on the same flow, a packet has
// commands for one engine, and a command has fields. This is how to read a stream:
//
//   for (StreamReader reader(words); const auto packet = reader.Next();)
//     if (packet->engine == Engine::POOL) Pool(packet->Get(POOL_CFG::func));
//
// The compiler writes streams with proprietary/backends/zuna/v3/command/.

namespace quiren::zuna3 {

enum class Engine : uint8_t {
  CFG,   // no engine: describes the whole batch
  CFLD,  // loads tables of constants
  CBLD,  // loads inputs and filters into the convolution buffer
  SBLD,  // loads tensors into the share buffer, through which engines pass on their results
  CONV,  // convolution
  EWE,   // element-wise operations and activations
  POOL,  // pools and resizes
  TNPS,  // transposer
  HSFL,  // shuffler: keeps parts of a tile for later tiles
  STE,   // stores results in memory
  ADEC,
  AENC,
  CTRL = 15  // no engine: the core runs these commands by itself
};
inline constexpr std::string_view kEngineNames[] = {"CFG",  "CFLD", "CBLD", "SBLD", "CONV", "EWE",
                                                    "POOL", "TNPS", "HSFL", "STE",  "ADEC", "AENC",
                                                    "",     "",     "",     "CTRL"};

enum class CommandId : uint8_t {
#define COMMAND(name, engine, opcode, words) name,
#include "quiren/proprietary/zuna3/Commands.def"
};

// Each command is a struct with an enumeration of its fields, such as CONV_CFG::dde_func.
// clang-format off
#define COMMAND(name, engine, opcode, words) struct name { enum Field : uint8_t {
#define FIELD(name, word, bit, width) name,
#define END(name) }; };
#include "quiren/proprietary/zuna3/Commands.def"
// clang-format on

// CommandOf(CONV_CFG::dde_func) is CommandId::CONV_CFG.
#define COMMAND(name, engine, opcode, words) \
  constexpr CommandId CommandOf(name::Field) { return CommandId::name; }
#include "quiren/proprietary/zuna3/Commands.def"

// How an address is written into its field when it becomes known. The values are those of
// dla::BindingAttrs.
enum class AddressKind : uint64_t {
  kNone,
  kUnits = 0x2000'2000'0412,          // in units of 16 bytes
  kWideUnits = 0x2000'2000'0712,      // in units of 128 bytes
  kWhole = 0x2000'2000'0012,          // in bytes
  kRegister = 0x0800'0800'0010,       // only the low byte
  kRegisterUnits = 0x0800'0800'0410,  // only the low byte, in units of 16 bytes
  kWait = 0x0800'0800'0020,   // no address: the number of a signal that the command waits for
  kSignal = 0x0800'0800'0030  // no address: the number of a signal that the command gives
};

enum class FieldKind : uint8_t {
  kUnsigned,
  kSigned,  // in two's complement
  kLowBits  // holds the low bits of a value that may need more
};

struct FieldInfo {
  std::string_view name;
  uint8_t word;   // position in the command
  uint8_t bit;    // the field's lowest bit in that word
  uint8_t width;  // in bits
  FieldKind kind;
  AddressKind address;

  // Returns the value of the field in the command that begins at `words`.
  constexpr int64_t Read(const uint32_t* words) const {
    const uint32_t shift = 32 - width;
    const uint32_t bits = words[word] >> bit << shift;
    return kind == FieldKind::kSigned ? int64_t{static_cast<int32_t>(bits) >> shift}
                                      : int64_t{bits >> shift};
  }
  // Writes the low bits of the value. Returns false if the field can't hold the value, unless its
  // kind is kLowBits.
  constexpr bool Write(uint32_t* words, int64_t value) const {
    const uint32_t mask = ~0u >> (32 - width) << bit;
    words[word] = (words[word] & ~mask) | (static_cast<uint32_t>(value) << bit & mask);
    return kind == FieldKind::kLowBits || Read(words) == value;
  }
};

inline constexpr FieldInfo kFields[] = {
#define FIELD(name, word, bit, width) \
  {#name, word, bit, width, FieldKind::kUnsigned, AddressKind::kNone},
#define SIGNED(name, word, bit, width) \
  {#name, word, bit, width, FieldKind::kSigned, AddressKind::kNone},
#define LOW_BITS(name, word, bit, width) \
  {#name, word, bit, width, FieldKind::kLowBits, AddressKind::kNone},
#define ADDRESS(name, word, bit, width, kind) \
  {#name, word, bit, width, FieldKind::kUnsigned, AddressKind::kind},
#include "quiren/proprietary/zuna3/Commands.def"
};

struct CommandInfo {
  CommandId id;
  std::string_view name;
  Engine engine;
  uint8_t opcode;
  uint8_t words;                      // the command's length
  std::span<const FieldInfo> fields;  // from the lowest bit up, without gaps
};

inline constexpr auto kCommands = [] {
  std::array commands = {
#define COMMAND(name, engine, opcode, words) \
  CommandInfo{CommandId::name, #name, Engine::engine, opcode, words, {}},
#include "quiren/proprietary/zuna3/Commands.def"
  };
  // Give each command its part of kFields. All this runs at compile time, where `throw` is an
  // error.
  const FieldInfo* field = kFields;
  for (CommandInfo& command : commands) {
    const FieldInfo* const first = field;
    for (uint32_t bit = 0; bit < command.words * 32u; bit += field++->width) {
      if (field->word * 32u + field->bit != bit) throw "fields overlap, or leave a gap";
    }
    command.fields = {first, field};
  }
  if (field != std::end(kFields)) throw "a command has more fields than words";
  return commands;
}();

constexpr const CommandInfo& InfoOf(CommandId id) { return kCommands[static_cast<uint8_t>(id)]; }

template <typename Field>
constexpr const FieldInfo& InfoOf(Field field) {
  return InfoOf(CommandOf(field)).fields[field];
}

// --- What numbers in fields mean ---

inline constexpr uint32_t kMajorVersion = 18;  // of the commands, in CFG_VER
inline constexpr uint32_t kNoSignal = 255;     // in fields for the number of a signal

enum class DataFormat : uint8_t {
  kSymmetric8,
  k16,
  kAsymmetric8,
  kHalf,
  kHalfAlias = 5,    // another code for kHalf
  k16With8BitFilter  // only in fields named dde_it_mode or it_mode
};
enum class ConvolutionFunction : uint8_t {
  kPlain = 1,
  kDepthwise,
  kFullyConnected,
  kDepthMultiplied = 6  // depthwise, with several outputs for each channel
};
// Functions of two tensors a and b, or of one.
enum class ElementWiseFunction : uint8_t {
  kNone,
  kAbs = 4,
  kAdd,
  kSubtract,
  kSubtractFrom,  // b - a
  kMultiply,
  kLarger,
  kSmaller,
  kNegate,
  kSquare
};
// What the second tensor of an element-wise operation consists of, if the engine has to repeat it
// to match the first tensor.
enum class Broadcast : uint8_t {
  kNone,
  kPixel,   // a single pixel
  kTable,   // a table, loaded by CFLD_BN, with a value for each channel, or one value for all
  kChannel  // a single channel
};
enum class ActivationFunction : uint8_t {
  kNone,
  kSigmoid,  // also hard-swish, with another lookup table
  kTanh,
  kExp,
  kClampReLU1,  // does the same as kClampReLU6: the limits are in EWE_ACT_RELU
  kClampReLU6,
  kReLU,
  kPReLU,
  kElu,
  kReciprocal = 10,
  kSquareRoot
};
enum class PoolFunction : uint8_t {
  kNone,
  kAverage,
  kRootMeanSquare,
  kLargest,
  kSmallest,
  kBilinear,
  kNearest,                 // takes the nearest pixel
  kNearestBefore,           // takes the pixel at the position or before it
  kReciprocalSum = 10,      // 1 / sum
  kReciprocalRootMean = 15  // 1 / sqrt(mean)
};

// --- Headers of packets ---

// The first word of a packet. From the lowest bit up it has 7 bits for the number of words, 5 for
// the engine, 12 for the position, and 8 for a mark by which headers are recognised.
struct PacketHeader {
  static constexpr uint32_t kMaxWords = 127, kMaxPackets = 4096;
  static constexpr uint32_t kMark = 0xA5;

  uint32_t words = 0;  // the packet's length without the header
  Engine engine = Engine::CFG;
  uint32_t position = 0;  // in the batch, counted from 0

  constexpr uint32_t Encode() const {
    return kMark << 24 | position << 12 | static_cast<uint32_t>(engine) << 7 | words;
  }
  // Returns std::nullopt if the word isn't a header.
  static constexpr std::optional<PacketHeader> Decode(uint32_t word) {
    const uint32_t engine = word >> 7 & 31;
    if (word >> 24 != kMark || engine >= std::size(kEngineNames) || kEngineNames[engine].empty()) {
      return std::nullopt;
    }
    return PacketHeader{word & kMaxWords, static_cast<Engine>(engine),
                        word >> 12 & (kMaxPackets - 1)};
  }
};

// --- Reading ---

// A command in a stream. The stream must live longer than it.
struct Command {
  const CommandInfo* info;
  const uint32_t* words;

  template <typename Field>
  int64_t Get(Field field) const {
    return InfoOf(field).Read(words);
  }
};

struct Packet {
  uint32_t batch;     // position of the packet's batch in the stream, counted from 0
  uint32_t position;  // of the packet in the batch, counted from 0
  Engine engine;
  std::vector<Command> commands;

  // Returns the first command with this id, or nullptr.
  const Command* Find(CommandId id) const {
    const auto found = std::ranges::find(commands, id, [](const Command& c) { return c.info->id; });
    return found == commands.end() ? nullptr : &*found;
  }
  // Returns a field of the first command that has it, or 0 if there is no such command.
  template <typename Field>
  int64_t Get(Field field) const {
    const Command* const command = Find(CommandOf(field));
    return command ? command->Get(field) : 0;
  }
};

// Reads a stream packet by packet. In the last batch, a field such as STE_CFG::flow_end_int_en is
// 1. The reader stops after this batch, even if other words follow.
class StreamReader {
 public:
  explicit StreamReader(std::span<const uint32_t> words) : words_(words) {}

  // Returns the next packet, or std::nullopt after the last one. Also returns std::nullopt where
  // the stream is invalid. Error() isn't empty then.
  std::optional<Packet> Next() {
    if (!error_.empty()) return std::nullopt;
    auto header = HeaderAt(at_);
    if (!header || header->position != position_) {
      // The batch is over. The next one begins at a multiple of 16 bytes, after words that are 0.
      if (isLast_) return std::nullopt;
      while (at_ < words_.size() && words_[at_] == 0) ++at_;
      if (at_ == words_.size()) return std::nullopt;
      header = HeaderAt(at_);
      if (!header) return Fail("no header of a packet");
      if (header->position != 0) return Fail("a packet is missing before this one");
      if (at_ % 4 != 0) return Fail("a batch begins at no multiple of 16 bytes");
      position_ = 0;
      ++batches_;
    }
    return ReadPacket(*header);
  }

  const std::string& Error() const { return error_; }

 private:
  std::optional<PacketHeader> HeaderAt(size_t at) const {
    return at < words_.size() ? PacketHeader::Decode(words_[at]) : std::nullopt;
  }

  std::optional<Packet> ReadPacket(const PacketHeader& header) {
    Packet packet{batches_ - 1, header.position, header.engine, {}};
    if (header.words >= words_.size() - at_) return Fail("the packet is longer than the stream");
    const size_t end = ++at_ + header.words;
    while (at_ < end) {
      // The opcode is the lowest field of each command.
      const uint32_t opcode = words_[at_] & (header.engine == Engine::CTRL ? 255 : 15);
      const auto info = std::ranges::find_if(kCommands, [&](const CommandInfo& command) {
        return command.engine == header.engine && command.opcode == opcode;
      });
      if (info == kCommands.end()) return Fail("no command has this opcode");
      if (info->words > end - at_) return Fail("the command is longer than its packet");
      packet.commands.push_back({&*info, &words_[at_]});
      at_ += info->words;
    }
    if (packet.Get(STE_CFG::flow_end_int_en) || packet.Get(AENC_CFG::flow_end_int_en)) {
      isLast_ = true;
    }
    ++position_;
    return packet;
  }

  std::nullopt_t Fail(std::string_view what) {
    error_ = "word " + std::to_string(at_) + ": " + std::string(what);
    return std::nullopt;
  }

  std::span<const uint32_t> words_;
  size_t at_ = 0;            // the next word
  uint32_t batches_ = 0;     // how many batches have begun
  uint32_t position_ = ~0u;  // the position of the next packet in this batch
  bool isLast_ = false;      // whether this batch is the last one
  std::string error_;
};

// Returns a text that lists the packets of a stream, their commands, and the fields that aren't 0.
// Numbers from 0x10000 on are hexadecimal:
//   batch 0
//   CFG
//     CFG_FLOW: act_n 1, act_h 4
inline std::string ToText(std::span<const uint32_t> stream) {
  constexpr size_t kColumns = 100;
  std::string text;
  StreamReader reader(stream);
  while (const auto packet = reader.Next()) {
    if (packet->position == 0) text += "batch " + std::to_string(packet->batch) + "\n";
    text.append(kEngineNames[static_cast<uint8_t>(packet->engine)]).append("\n");
    for (const Command& command : packet->commands) {
      std::string line = "  " + std::string(command.info->name);
      std::string_view separator = ":";
      for (const FieldInfo& field : command.info->fields.subspan(1)) {
        const int64_t value = field.Read(command.words);
        if (value == 0) continue;
        line += separator;
        separator = ",";
        char number[24];
        std::snprintf(number, sizeof number, value < 0x10000 ? "%" PRId64 : "0x%" PRIX64, value);
        const std::string item = std::string(field.name) + " " + number;
        if (line.size() + 1 + item.size() >= kColumns) {
          text += line + "\n";
          line = "     ";
        }
        line += " " + item;
      }
      text += line + "\n";
    }
  }
  if (!reader.Error().empty()) text += reader.Error() + "\n";
  return text;
}

static_assert(std::endian::native == std::endian::little);

}  // namespace quiren::zuna3
