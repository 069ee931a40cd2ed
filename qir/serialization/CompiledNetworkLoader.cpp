#include "qir/serialization/CompiledNetworkLoader.h"

#include "common/Log.h"
#include "common/Profiler.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/CompiledNetworkCheck.h"

namespace quiren {
namespace {

using dla::CompiledNetwork;
using dla::NetworkHeader;

// Returns true if the bytes begin like a stored network of the version that this library supports.
// If not, logs the reason and returns false.
bool HasSupportedHeader(std::span<const uint8_t> bytes) {
  CompiledNetwork network;

  // Read only `mHeader`, the first field of the network. The reader calls the lambda after each
  // field that it has read, and stops when `goOn` is false.
  BinaryReader reader(bytes, [](std::string_view name, const void*) {
    return BinaryReader::HookAnswer{.valid = true, .goOn = name != "mHeader"};
  });
  reader.Read(network);
  const NetworkHeader& header = network.mHeader;
  if (!reader.valid() || header.GetMagic() != NetworkHeader::kMagic) {
    LogError("Not a DLA file");
    return false;
  }
  if (header.GetVersion() != NetworkHeader::kVersion) {
    LogError("The DLA file is V{}, mismatching runtime V{}", header.GetVersion(),
             NetworkHeader::kVersion);
    return false;
  }
  return true;
}

}  // namespace

// Returns the network that is stored in `bytes`, where its constants and code stay. Returns nullptr
// and logs the reason if they don't hold a valid network.
std::unique_ptr<CompiledNetwork> CompiledNetworkLoader::Load(std::span<const uint8_t> bytes) {
  if (!bytes.data()) {
    LogError("The buffer of loaded network is a nullptr");
    return nullptr;
  }
  if (!HasSupportedHeader(bytes)) {
    LogError("The header of DLA is invalid.");
    return nullptr;
  }

  const auto timer = util::Profiler::StartTimer(
      {"CompiledNetworkLoader::Heater", "Extract Compiled Network", "Runtime Status (LEVEL 1)"});
  auto network = std::make_unique<CompiledNetwork>();
  BinaryReader reader(bytes);
  reader.Read(*network);
  if (!reader.valid() || !dla::CheckLoadedNetwork(*network)) {
    LogError(
        "Reading DLA failed. The DLA file may be damaged or its version mismatches the runtime");
    return nullptr;
  }
  if (network->mGraphs.empty()) {
    LogError("Successfully load the netowrk but it is empty.");
    return nullptr;
  }
  return network;
}

}  // namespace quiren
