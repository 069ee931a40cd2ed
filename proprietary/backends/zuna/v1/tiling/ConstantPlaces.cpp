#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

#include <zlib.h>

#include <new>

#include "common/Log.h"

// Embeds the file bintemp.gz in the library. Its bytes lie between the symbols
// quirenCompressedTables and quirenCompressedTablesEnd. Unpacked, they are the struct Tables, see
// below.
__asm__(
    ".pushsection .rodata\n"
    ".hidden quirenCompressedTables\n"
    ".hidden quirenCompressedTablesEnd\n"
    ".globl quirenCompressedTables\n"
    ".globl quirenCompressedTablesEnd\n"
    "quirenCompressedTables: .incbin \"proprietary/backends/zuna/v1/tiling/bintemp/bintemp.gz\"\n"
    "quirenCompressedTablesEnd:\n"
    ".popsection\n");
extern "C" __attribute__((visibility("hidden"))) const unsigned char quirenCompressedTables[],
    quirenCompressedTablesEnd[];

namespace quiren::zuna::V1_X::tile {
namespace {

// Says where the constants of a command, or of two fused commands, lie on the chip. There is an
// entry for each combination of layers with constants, such as a convolution and a PReLU. The file
// bintemp.gz, once unpacked, consists of such entries.
struct Entry {
  // Returns how many channels a tile can have at most, or 0 if these constants can't be placed at
  // all. For two fused commands, this limits the tiles of the first one.
  uint32_t GetMaxChannels() const { return high >> 18; }
  ConstantPlaces GetPlaces() const {
    return {low & 0xFF, low >> 8 & 0xFF, low >> 16 & 0xFF,
            low >> 24,  high & 0xFF,     high >> 8 & 0xFF};
  }

  uint32_t low, high;
};

// The struct Tables has separate entries for layers that compute 8-bit integers, 16-bit integers
// and floats. In this file, the "type" of a constant is the element type of its layer's input or
// output, not the type in which the constant itself is stored.
enum TypeClass : uint32_t { k8Bit, k16Bit, kFloat, kNumTypeClasses };

struct Tables {
  // The entries for two fused commands. The indexes are:
  // - the channels of the second command's tiles, divided by 8 and rounded up, minus 1
  // - whether the first command has a convolution
  // - the channelWiseClass of the first command, and that of the second
  // - whether the first command has a PReLU, and whether the second has one
  // - the type of the constants
  Entry ofTwoCommands[128][2][4][4][2][2][kNumTypeClasses];
  // The entries for a command that isn't fused with another one. The indexes are:
  // - whether there is only one tile along the channels
  // - whether the command has a convolution
  // - the channelWiseClass of the command
  // - whether the command has a PReLU
  // - the type of the constants
  Entry ofOneCommand[2][2][4][2][kNumTypeClasses];
};

// Unpacks the tables that say where the constants of a command lie on the chip. The library
// contains them in compressed form, as the array quirenCompressedTables. Returns false if they are
// damaged.
bool Inflate(Tables& tables) {
  // The tables are unpacked in one go, to a struct that is exactly as large.
  z_stream stream = {};
  stream.next_in = const_cast<Bytef*>(quirenCompressedTables);
  stream.avail_in = quirenCompressedTablesEnd - quirenCompressedTables;
  stream.next_out = reinterpret_cast<Bytef*>(&tables);
  stream.avail_out = sizeof(Tables);
  constexpr int kWithGzipHeader = 16;  // zlib wants this added to the window size
  int status = inflateInit2(&stream, kWithGzipHeader + MAX_WBITS);
  if (status == Z_OK) {
    status = inflate(&stream, Z_FINISH);
    inflateEnd(&stream);
  }

  if (status == Z_MEM_ERROR) throw std::bad_alloc();  // the next compilation tries again
  if (status == Z_STREAM_END && stream.avail_out == 0) return true;
  LogError("{}", stream.msg ? stream.msg : zError(status));
  return false;
}

// Returns the unpacked tables, or nullptr if they are damaged. They have no destructor, since other
// threads may still compile while the process ends.
const Tables* GetTables() {
  static Tables tables;
  static const bool areComplete = Inflate(tables);
  return areComplete ? &tables : nullptr;
}

// Which layers of a command have constants, and the type of these constants. If their types differ,
// `hasSeveralTypes` is true. Such constants can't be placed, since each entry of the struct Tables
// is for constants of a single type.
struct Constants {
  // Looks for a channel-wise layer, a PReLU and a convolution. Of each, only the first one counts.
  explicit Constants(const TileLayerInfo& info) {
    for (const MemberInfo& member : info.members) {
      if (channelWise == 0 && member.Is<qir::ChannelWiseBase>()) {
        channelWise = member.channelWiseClass;
        Add(member.input.type);
      } else if (!hasPRelu && member.Is<qir::PReluLayer>()) {
        hasPRelu = true;
        Add(member.output.type);
      } else if (!convolves && member.Is<qir::ConvolutionBase>()) {
        convolves = true;
        Add(member.output.type);
      }
    }
  }

  bool IsEmpty() const { return type == qir::DataType::Invalid; }

  void Add(qir::DataType added) {
    if (type == qir::DataType::Invalid) type = added;
    hasSeveralTypes |= type != added;
  }

  uint8_t channelWise = 0;
  bool hasPRelu = false;
  bool convolves = false;
  qir::DataType type = qir::DataType::Invalid;
  bool hasSeveralTypes = false;
};

// Returns the class of an element type, which decides where constants of this type lie on the chip.
// Returns std::nullopt if there are no places for such constants.
std::optional<TypeClass> GetTypeClass(qir::DataType type) {
  switch (qir::BaseType(type)) {
    case qir::DataType::Int8:
    case qir::DataType::UInt8:
      return k8Bit;
    case qir::DataType::Int16:
      return k16Bit;
    case qir::DataType::Float16:
    case qir::DataType::Float32:
      return kFloat;
    default:
      return std::nullopt;
  }
}

// Returns the element type that all constants of two commands have, or Invalid if there are no
// constants. Returns std::nullopt if they have different types.
std::optional<qir::DataType> GetCommonType(const Constants& first, const Constants& second) {
  if (first.hasSeveralTypes || second.hasSeveralTypes) return std::nullopt;
  if (first.type == qir::DataType::Invalid) return second.type;
  if (second.type == qir::DataType::Invalid) return first.type;
  if (first.type != second.type) return std::nullopt;
  return first.type;
}

// Returns where the constants lie according to `entry`, or std::nullopt if there is no room for
// tiles with this number of channels.
std::optional<ConstantPlaces> GetPlacesForChannels(const Entry& entry, uint32_t channels) {
  if (entry.GetMaxChannels() == 0 || channels > entry.GetMaxChannels()) return std::nullopt;
  return entry.GetPlaces();
}

// Returns the table's entry for a single command with these constants, or nullptr if there is none:
// for example, if the constants have several types.
const Entry* FindEntry(const Constants& constants, bool hasSingleTile) {
  if (constants.hasSeveralTypes) return nullptr;
  const std::optional<TypeClass> type = GetTypeClass(constants.type);
  const Tables* tables = GetTables();
  if (!type || !tables) return nullptr;
  const auto& entries = tables->ofOneCommand[hasSingleTile];
  return &entries[constants.convolves][constants.channelWise][constants.hasPRelu][*type];
}

// Returns the table entry that says where the constants of two fused commands lie on the chip, or
// nullptr if there is none: for example, if the constants have several types. `first` and `second`
// say which layers with constants each command has, such as a convolution or a PReLU. The tiles of
// the second command have `secondChannels` channels, from 1 to 1024.
const Entry* FindFusedEntry(const Constants& first, const Constants& second,
                            uint32_t secondChannels) {
  const std::optional<qir::DataType> commonType = GetCommonType(first, second);
  if (!commonType) return nullptr;
  const std::optional<TypeClass> typeClass = GetTypeClass(*commonType);
  const Tables* tables = GetTables();
  if (!typeClass || !tables) return nullptr;

  // The first index is 0 if the tiles of the second command have 1 to 8 channels, 1 for 9 to 16
  // channels, and so on. The second index says whether the first command has a convolution. The
  // second command always has one, and needs no such index.
  const auto& ofChannels = tables->ofTwoCommands[(secondChannels - 1) / 8];
  const auto& ofConvolution = ofChannels[first.convolves];
  const auto& ofChannelWise = ofConvolution[first.channelWise][second.channelWise];
  const auto& ofPRelu = ofChannelWise[first.hasPRelu][second.hasPRelu];
  return &ofPRelu[*typeClass];
}

}  // namespace

// Returns where the constants of a command, such as factors for each channel, lie in the
// accelerator's buffer for them, or std::nullopt if there are no places for them. If `isCut`, there
// are several tiles along the channels, and the buffer must hold the constants of two tiles at a
// time.
std::optional<ConstantPlaces> LookupConfigBuffer(const TileLayerInfo& info, uint32_t channels,
                                                 bool isCut) {
  constexpr uint32_t kMaxChannels = 2048;
  if (channels > kMaxChannels) return std::nullopt;
  const Constants constants(info);
  if (constants.IsEmpty()) return ConstantPlaces();  // nothing needs a place

  // The places of constants were searched beforehand, for each combination of constants that a
  // command can have. A table in the library holds them.
  const Entry* result = FindEntry(constants, /*hasSingleTile=*/!isCut);
  return result ? GetPlacesForChannels(*result, channels) : std::nullopt;
}

// Returns where the constants of two fused commands lie in the configuration buffer, which the
// commands share, or std::nullopt if there are no places for them. `firstChannels` and
// `secondChannels` are the numbers of channels of the commands' tiles.
std::optional<ConstantPlaces> LookupFusedCfgBufConfig(const TileLayerInfo& first,
                                                      uint32_t firstChannels,
                                                      const TileLayerInfo& second,
                                                      uint32_t secondChannels) {
  constexpr uint32_t kMaxChannels = 1024;  // of the tiles of each command
  if (firstChannels > kMaxChannels || secondChannels > kMaxChannels) return std::nullopt;
  if (secondChannels == 0) return std::nullopt;

  const Constants ofFirst(first), ofSecond(second);
  if (ofFirst.IsEmpty() && ofSecond.IsEmpty()) return ConstantPlaces();  // nothing needs a place

  // The places of constants were searched beforehand, and a table in the library holds them. Each
  // entry is for a range of channels of the second command, such as 9 to 16, and says how many
  // channels the first command can have.
  const Entry* result = FindFusedEntry(ofFirst, ofSecond, secondChannels);
  return result ? GetPlacesForChannels(*result, firstChannels) : std::nullopt;
}

}  // namespace quiren::zuna::V1_X::tile
