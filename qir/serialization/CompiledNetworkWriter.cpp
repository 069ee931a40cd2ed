#include "qir/serialization/CompiledNetworkWriter.h"

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledNetworkCheck.h"

namespace quiren::dla {
namespace {

// Lets `mStaticData` of the result refer to its buffers with constants and code, so that these are
// stored with it. Returns false if one of the buffers has no memory.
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
    // Refer to the whole buffer, not only to the object's part: when the network is loaded, the
    // runtime copies these bytes to the beginning of the buffer.
    data.emplace(object.objId, StaticDataRef(address, buffer.targetSize));
  }
  result.mStaticData = std::move(data);
  return true;
}

// Sets the addresses in the code of a stored result to 0, so that equal networks are stored as
// equal bytes. A process that loads the network writes its own addresses. `bytes` hold the stored
// network, and `result` was read from them.
void ClearAddresses(const CompiledResult& result, std::span<uint8_t> bytes) {
  const MemoryMap& map = result.mMemoryMap;
  for (const CodeInfo& code : result.mCodeInfoTable) {
    // Each object with constants or code is stored with the contents of its whole buffer. So clear
    // the addresses in the contents of all objects that share the buffer of the code.
    const uint64_t codeBuffer = map.GetObject(code.mCodeObjId).bufferIdx;
    for (const auto& [id, data] : result.mStaticData) {
      if (map.GetObject(id).bufferIdx != codeBuffer) continue;
      for (const Binding& binding : code.mBindings.mBindings) {
        // The stored contents may lack the end of the buffer, and so the place of this address.
        if (binding.End() > data.size()) continue;
        // `data` is a part of `bytes` that can only be read. `bytes` can be written, so find the
        // offset of `data` there.
        const size_t offset = data.data() - bytes.data();
        binding.Clear(bytes.data() + offset);
      }
    }
  }
}

}  // namespace

// Appends the network to `out`, in the form in which it is stored in files. Returns false if the
// buffer of a constant or of code has no memory, or if the network isn't valid.
bool WriteCompiledNetwork(CompiledNetwork& network, TargetHostAddressFunction hostAddress,
                          std::vector<uint8_t>& out) {
  // The constants and code of a network that was just compiled lie in buffers. Let the network
  // refer to them, so that they are stored with it.
  for (const auto& graph : network.mGraphs) {
    for (const auto& result : graph->mCompiledResults) {
      const auto ofTarget = [&](uint64_t handle) {
        return hostAddress(result->GetTargetKind(), handle);
      };
      if (result->mStaticData.empty() && !ReferToStaticData(*result, ofTarget)) return false;
    }
  }

  // Count the bytes first, so that `out` grows only once.
  const size_t start = out.size();
  BlockStreamWriter counter;
  counter.Write(network);
  out.reserve(start + counter.size());
  BlockStreamWriter(out).Write(network);

  // Read the network back, to check it as the loader will. `written` has no copies of constants and
  // code, but refers to them in `bytes`. This is how ClearAddresses finds the code there.
  const std::span<uint8_t> bytes = std::span(out).subspan(start);
  CompiledNetwork written;
  BinaryReader(bytes).Read(written);
  if (!CheckLoadedNetwork(written)) {
    LogError("Fail to store a compiled network whose parts don't fit together");
    out.resize(start);
    return false;
  }

  // Clear the addresses only in the stored bytes, so that `network` itself doesn't change.
  for (const auto& graph : written.mGraphs) {
    for (const auto& result : graph->mCompiledResults) ClearAddresses(*result, bytes);
  }
  return true;
}

}  // namespace quiren::dla
