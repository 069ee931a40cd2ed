#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

#include <zlib.h>

#include <memory>
#include <new>

#include "common/Log.h"

// Puts the file bintemp.gz into the library.
__asm__(
    ".pushsection .rodata\n"
    ".hidden quirenBinTemp\n"
    ".hidden quirenBinTempEnd\n"
    ".globl quirenBinTemp\n"
    ".globl quirenBinTempEnd\n"
    "quirenBinTemp: .incbin \"proprietary/backends/zuna/v1/tiling/bintemp/bintemp.gz\"\n"
    "quirenBinTempEnd:\n"
    ".popsection\n");
extern "C" __attribute__((visibility("hidden"))) const unsigned char quirenBinTemp[],
    quirenBinTempEnd[];

namespace quiren::zuna::V1_X::tile {
namespace {

// The places for one combination of layers, in the format of the file.
struct Entry {
  // The most channels that a tile can have, or 0 if there are no places for this combination.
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
  Entry pairs[128][2][4][4][2][2][3];
  // For one command. The first index is 1 if there is only one tile along the channels. The others
  // are those of `pairs` without the second command.
  Entry single[2][2][4][2][3];
};

// Unpacks the tables that say where the constants of a command lie on the chip. The library
// contains them in compressed form. Returns nullptr if they are damaged.
std::unique_ptr<const Tables> Inflate() {
  auto tables = std::make_unique<Tables>();

  // The tables are unpacked in one go, to a struct that is exactly as large.
  z_stream stream = {};
  stream.next_in = const_cast<Bytef*>(quirenBinTemp);
  stream.avail_in = quirenBinTempEnd - quirenBinTemp;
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

// Which layers of a command have constants, and their common type. There are no places for
// constants of different types.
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
    isMixed |= type != added;
  }

  uint8_t channelWise = 0;
  bool hasPRelu = false;
  bool convolves = false;
  qir::DataType type = qir::DataType::Invalid;
  bool isMixed = false;
};

// Returns the index that an element type has in the tables of places, or std::nullopt for types
// that they don't have. Where constants lie on the chip depends on their type.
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

std::optional<ConstantPlaces> GetPlaces(const Entry& entry, uint32_t channels) {
  if (entry.GetMaxChannels() == 0 || channels > entry.GetMaxChannels()) return std::nullopt;
  return entry.GetPlaces();
}

}  // namespace

// Returns where the constants of a command, such as factors for each channel, lie in the small
// buffer in which the accelerator keeps them. Tables that were computed beforehand have the places.
// `channels` is the number of a tile's channels. `isCut` says that further tiles have other
// channels, so that the constants of two tiles need room. Returns std::nullopt if the tables have
// no places, for example because the buffer is too small or the constants have different types.
std::optional<ConstantPlaces> LookupConfigBuffer(const TileLayerInfo& info, uint32_t channels,
                                                 bool isCut) {
  constexpr uint32_t kMaxChannels = 2048;
  const Constants constants(info);
  if (channels > kMaxChannels || constants.isMixed) return std::nullopt;
  const bool hasConstants = constants.type != qir::DataType::Invalid;
  if (!hasConstants) return ConstantPlaces();  // nothing to place

  // The entry depends on the element type, on which layers have constants, and on whether there are
  // further tiles.
  const std::optional<uint32_t> type = GetTypeClass(constants.type);
  const Tables* tables = GetTables();
  if (!type || !tables) return std::nullopt;
  const bool hasOneTile = !isCut;
  const Entry& entry = tables->single[hasOneTile][constants.convolves][constants.channelWise]
                                     [constants.hasPRelu][*type];
  return GetPlaces(entry, channels);
}

// Returns where the constants of two commands, such as factors for each channel, lie in the small
// buffer in which the accelerator keeps them. Fused commands share it, since they run as one.
// Tables that were computed beforehand have the places. `firstChannels` and `secondChannels` are
// the numbers of channels of their tiles. Returns std::nullopt if the tables have no places, for
// example because the buffer is too small or the constants have different types.
std::optional<ConstantPlaces> LookupFusedCfgBufConfig(const TileLayerInfo& first,
                                                      uint32_t firstChannels,
                                                      const TileLayerInfo& second,
                                                      uint32_t secondChannels) {
  // The tables count channels in groups of 8.
  constexpr uint32_t kMaxGroups = 128;
  const uint32_t firstGroups = (firstChannels + 7) / 8, secondGroups = (secondChannels + 7) / 8;
  if (firstGroups > kMaxGroups || secondGroups > kMaxGroups || secondGroups == 0) {
    return std::nullopt;
  }

  // There are only places if all constants have the same type.
  const Constants ofFirst(first), ofSecond(second);
  Constants both = ofFirst;
  if (ofSecond.type != qir::DataType::Invalid) both.Add(ofSecond.type);
  if (both.isMixed || ofSecond.isMixed) return std::nullopt;
  const bool hasConstants = both.type != qir::DataType::Invalid;
  if (!hasConstants) return ConstantPlaces();  // nothing to place

  // The entry depends on the element type, on which layers of each command have constants, and on
  // the channels of the second command. It also says how many channels the first one can have.
  const std::optional<uint32_t> type = GetTypeClass(both.type);
  const Tables* tables = GetTables();
  if (!type || !tables) return std::nullopt;
  const Entry& entry =
      tables->pairs[secondGroups - 1][ofFirst.convolves][ofFirst.channelWise][ofSecond.channelWise]
                   [ofFirst.hasPRelu][ofSecond.hasPRelu][*type];
  return GetPlaces(entry, firstGroups * 8);
}

}  // namespace quiren::zuna::V1_X::tile
