#include "qir/serialization/CompiledNetworkWriter.h"

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledNetworkCheck.h"

namespace quiren::dla {
namespace {

// Fills `mStaticData` with references to the buffers that hold constants or code. Returns false if
// one of them has no memory.
bool ReferToStaticData(CompiledResult& result, HostAddressFunction hostAddress) {
  std::map<uint64_t, StaticDataRef> data;
  for (const MemoryObject& object : result.mMemoryMap.mObjectMap) {
    const BufferRecord& buffer = result.mMemoryMap.mBufferMap.at(object.bufferIdx);
    if (!buffer.HoldsStaticData()) continue;
    const uint8_t* address = buffer.mapped ? hostAddress(buffer.handle) : nullptr;
    if (!address) {
      LogError("Fail to read back the constant data of buffer {}", buffer.id);
      return false;
    }
    data.emplace(object.objId, StaticDataRef(address, buffer.targetSize));
  }
  result.mStaticData = std::move(data);
  return true;
}

// Zeroes the addresses in the code of a stored result, so that equal networks are stored as equal
// bytes. The addresses are only valid in this process; a process that loads the network writes its
// own. `bytes` are the stored network, to which `result` refers.
void ClearAddresses(const CompiledResult& result, std::span<uint8_t> bytes) {
  const MemoryMap& map = result.mMemoryMap;
  for (const CodeInfo& code : result.mCodeInfoTable) {
    const uint64_t buffer = map.GetObject(code.mCodeObjId).bufferIdx;
    for (const auto& [id, data] : result.mStaticData) {
      if (map.GetObject(id).bufferIdx != buffer) continue;
      for (const Binding& binding : code.mBindings.mBindings) {
        if (binding.End() > data.size()) continue;
        // `data` lies in `bytes`, which may be written.
        binding.Clear(bytes.data() + (data.data() - bytes.data()));
      }
    }
  }
}

}  // namespace

bool WriteCompiledNetwork(CompiledNetwork& network, TargetHostAddressFunction hostAddress,
                          std::vector<uint8_t>& out) {
  for (const auto& graph : network.mGraphs) {
    for (const auto& result : graph->mCompiledResults) {
      const auto ofTarget = [&](uint64_t handle) {
        return hostAddress(result->GetTargetKind(), handle);
      };
      if (result->mStaticData.empty() && !ReferToStaticData(*result, ofTarget)) return false;
    }
  }

  const size_t start = out.size();
  BlockStreamWriter counter;
  counter.Write(network);
  out.reserve(start + counter.size());
  BlockStreamWriter(out).Write(network);

  // Read the network back, to check it as the loader will and to find the code in its bytes.
  const std::span<uint8_t> bytes = std::span(out).subspan(start);
  CompiledNetwork written;
  BinaryReader(bytes).Read(written);
  if (!CheckLoadedNetwork(written)) {
    LogError("Fail to store a compiled network whose parts don't fit together");
    out.resize(start);
    return false;
  }
  for (const auto& graph : written.mGraphs) {
    for (const auto& result : graph->mCompiledResults) ClearAddresses(*result, bytes);
  }
  return true;
}

}  // namespace quiren::dla
