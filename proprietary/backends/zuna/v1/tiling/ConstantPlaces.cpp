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

std::unique_ptr<const Tables> Inflate() {
  auto tables = std::make_unique<Tables>();
  z_stream stream = {};
  stream.next_in = const_cast<Bytef*>(quirenBinTemp);
  stream.avail_in = quirenBinTempEnd - quirenBinTemp;
  stream.next_out = reinterpret_cast<Bytef*>(tables.get());
  stream.avail_out = sizeof(Tables);
  int status = inflateInit2(&stream, 16 + MAX_WBITS);  // with a gzip header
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

// Returns the last index of the tables, or std::nullopt for a type without an entry.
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

std::optional<ConstantPlaces> LookupConfigBuffer(const TileLayerInfo& info, uint32_t channels,
                                                 bool isCut) {
  constexpr uint32_t kMaxChannels = 2048;
  const Constants constants(info);
  if (channels > kMaxChannels || constants.isMixed) return std::nullopt;
  if (constants.type == qir::DataType::Invalid) return ConstantPlaces();
  const std::optional<uint32_t> type = GetTypeClass(constants.type);
  const Tables* tables = GetTables();
  if (!type || !tables) return std::nullopt;
  return GetPlaces(
      tables->single[!isCut][constants.convolves][constants.channelWise][constants.hasPRelu][*type],
      channels);
}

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

  const Constants a(first), b(second);
  Constants both = a;
  if (b.type != qir::DataType::Invalid) both.Add(b.type);
  if (both.isMixed || b.isMixed) return std::nullopt;
  if (both.type == qir::DataType::Invalid) return ConstantPlaces();
  const std::optional<uint32_t> type = GetTypeClass(both.type);
  const Tables* tables = GetTables();
  if (!type || !tables) return std::nullopt;
  return GetPlaces(tables->pairs[secondGroups - 1][a.convolves][a.channelWise][b.channelWise]
                                [a.hasPRelu][b.hasPRelu][*type],
                   firstGroups * 8);
}

}  // namespace quiren::zuna::V1_X::tile
