#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

#include <zlib.h>

#include <memory>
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

// Says where constants lie on the chip, for one combination of layers that have constants. This is
// the format of the file.
struct Entry {
  // The most channels that a tile can have, or 0 if the buffer has no places for the constants. For
  // two fused commands, this is about the tiles of the first one.
  uint32_t GetMaxChannels() const { return high >> 18; }
  ConstantPlaces GetPlaces() const {
    return {low & 0xFF, low >> 8 & 0xFF, low >> 16 & 0xFF,
            low >> 24,  high & 0xFF,     high >> 8 & 0xFF};
  }

  uint32_t low, high;
};

struct Tables {
  // For two fused commands. The indexes are:
  // - the channels of the second command's tiles, divided by 8 and rounded up, minus 1
  // - whether the first command has a convolution
  // - the channelWiseClass of the first command, and that of the second
  // - whether the first command has a PReLU, and whether the second has one
  // - the type, as GetTypeClass returns it
  Entry ofTwoCommands[128][2][4][4][2][2][3];
  // For one command. The first index is 1 if there is only one tile along the channels. The others
  // are: whether the command has a convolution, its channelWiseClass, whether it has a PReLU, and
  // the type.
  Entry ofOneCommand[2][2][4][2][3];
};

// Unpacks the tables that say where the constants of a command lie on the chip. The library
// contains them in compressed form, as the array quirenCompressedTables. Returns nullptr if they
// are damaged.
std::unique_ptr<const Tables> Inflate() {
  auto tables = std::make_unique<Tables>();

  // The tables are unpacked in one go, to a struct that is exactly as large.
  z_stream stream = {};
  stream.next_in = const_cast<Bytef*>(quirenCompressedTables);
  stream.avail_in = quirenCompressedTablesEnd - quirenCompressedTables;
  stream.next_out = reinterpret_cast<Bytef*>(tables.get());
  stream.avail_out = sizeof(Tables);
  constexpr int kWithGzipHeader = 16;  // zlib wants this added to the window size
  int status = inflateInit2(&stream, kWithGzipHeader + MAX_WBITS);
  if (status == Z_OK) {
    status = inflate(&stream, Z_FINISH);
    inflateEnd(&stream);
  }

  if (status == Z_MEM_ERROR) throw std::bad_alloc();  // the next compilation tries again
  if (status == Z_STREAM_END && stream.avail_out == 0) return tables;
  LogError("{}", stream.msg ? stream.msg : zError(status));
  return nullptr;
}

const Tables* GetTables() {
  static const std::unique_ptr<const Tables> tables = Inflate();
  return tables.get();
}

// Which layers of a command have constants, and the type that all these constants have. If their
// types differ, the tables have no entry for the command.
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

// Returns the index of an element type in the tables, or std::nullopt if the tables don't have this
// type. Where constants lie on the chip depends on their type.
std::optional<uint32_t> GetTypeClass(qir::DataType type) {
  switch (qir::BaseType(type)) {
    case qir::DataType::Int8:
    case qir::DataType::UInt8:
      return 0;
    case qir::DataType::Int16:
      return 1;
    case qir::DataType::Float16:
    case qir::DataType::Float32:
      return 2;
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

// Returns the entry for a single command. `type` is the result of GetTypeClass.
const Entry& FindEntry(const Tables& tables, const Constants& constants, uint32_t type,
                       bool hasSingleTile) {
  const auto& entries = tables.ofOneCommand[hasSingleTile];
  return entries[constants.convolves][constants.channelWise][constants.hasPRelu][type];
}

// Returns the entry for two fused commands. `secondGroups` is the number of channels of the second
// one's tiles, in groups of 8, and `type` the result of GetTypeClass. The second command always has
// a convolution, so there is no index for that.
const Entry& FindFusedEntry(const Tables& tables, const Constants& first, const Constants& second,
                            uint32_t secondGroups, uint32_t type) {
  const auto& ofGroups = tables.ofTwoCommands[secondGroups - 1];
  const auto& ofChannelWise = ofGroups[first.convolves][first.channelWise][second.channelWise];
  return ofChannelWise[first.hasPRelu][second.hasPRelu][type];
}

}  // namespace

// Returns where the constants of a command, such as factors for each channel, lie in the
// accelerator's buffer for them, or std::nullopt if the tables have no places for them. If `isCut`,
// there are several tiles along the channels, and the buffer must hold the constants of two tiles
// at a time.
std::optional<ConstantPlaces> LookupConfigBuffer(const TileLayerInfo& info, uint32_t channels,
                                                 bool isCut) {
  constexpr uint32_t kMaxChannels = 2048;
  if (channels > kMaxChannels) return std::nullopt;
  const Constants constants(info);
  if (constants.hasSeveralTypes) return std::nullopt;  // the tables have no places for that
  const bool hasConstants = constants.type != qir::DataType::Invalid;
  if (!hasConstants) return ConstantPlaces();  // nothing needs a place

  const std::optional<uint32_t> type = GetTypeClass(constants.type);
  const Tables* tables = GetTables();
  if (!type || !tables) return std::nullopt;
  const Entry& entry = FindEntry(*tables, constants, *type, /*hasSingleTile=*/!isCut);
  return GetPlacesForChannels(entry, channels);
}

// Returns where the constants of two fused commands lie in the accelerator's buffer for them, or
// std::nullopt if the tables have no places for them. The numbers of channels are those of the
// commands' tiles.
std::optional<ConstantPlaces> LookupFusedCfgBufConfig(const TileLayerInfo& first,
                                                      uint32_t firstChannels,
                                                      const TileLayerInfo& second,
                                                      uint32_t secondChannels) {
  // The tables are for up to 1024 channels, and count them in groups of 8.
  constexpr uint32_t kMaxGroups = 1024 / 8;
  const uint32_t firstGroups = (firstChannels + 7) / 8, secondGroups = (secondChannels + 7) / 8;
  if (firstGroups > kMaxGroups || secondGroups > kMaxGroups) return std::nullopt;
  if (secondGroups == 0) return std::nullopt;  // the tables begin with one group

  const Constants ofFirst(first), ofSecond(second);
  const std::optional<qir::DataType> commonType = GetCommonType(ofFirst, ofSecond);
  if (!commonType) return std::nullopt;
  const bool hasConstants = *commonType != qir::DataType::Invalid;
  if (!hasConstants) return ConstantPlaces();  // nothing needs a place

  const std::optional<uint32_t> type = GetTypeClass(*commonType);
  const Tables* tables = GetTables();
  if (!type || !tables) return std::nullopt;
  // The entry depends on the channels of the second command, and says how many the first may have.
  const Entry& entry = FindFusedEntry(*tables, ofFirst, ofSecond, secondGroups, *type);
  return GetPlacesForChannels(entry, /*channels=*/firstGroups * 8);
}

}  // namespace quiren::zuna::V1_X::tile
