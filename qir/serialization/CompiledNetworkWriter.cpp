#include "qir/serialization/CompiledNetworkWriter.h"

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledNetworkCheck.h"

namespace quiren::dla {
namespace {

// Sets the `mStaticData` of a compiled result: for each constant and each piece of code, the bytes
// of the buffer in which it lies. Returns false if the host can't reach one of these buffers.
bool SetStaticData(CompiledResult& result, HostAddressFunction hostAddress) {
  std::map<uint64_t, StaticDataRef> contents;  // by the id of the constant or code
  for (const MemoryObject& object : result.mMemoryMap.mObjectMap) {
    const BufferRecord& buffer = result.mMemoryMap.mBufferMap.at(object.bufferIdx);
    if (!buffer.HoldsStaticData()) continue;
    const uint8_t* address = buffer.mapped ? hostAddress(buffer.handle) : nullptr;
    if (!address) {
      LogError("Fail to read back the constant data of buffer {}", buffer.id);
      return false;
    }
    // Refer to the whole buffer, even if the object is only a part of it: when the network is
    // loaded, the runtime copies these bytes to the beginning of the buffer.
    contents.emplace(object.objId, StaticDataRef(address, buffer.targetSize));
  }
  result.mStaticData = std::move(contents);
  return true;
}

// Lets the `mStaticData` of each compiled result tell where the bytes of its constants and code
// lie, so that they can be stored. Returns false if the host can't reach one of their buffers.
bool SetStaticDataOfResults(CompiledNetwork& network, TargetHostAddressFunction hostAddress) {
  for (const auto& graph : network.mGraphs) {
    for (const auto& result : graph->mCompiledResults) {
      // The data can be set already, for example in a network that was loaded from a file.
      if (!result->mStaticData.empty()) continue;

      // The device of each target knows its buffers by handles of its own.
      const compiler::TargetId::Kind target = result->GetTargetKind();
      const auto getAddress = [&](uint64_t handle) { return hostAddress(target, handle); };
      if (!SetStaticData(*result, getAddress)) return false;
    }
  }
  return true;
}

// Appends the network to `out`, and returns the new bytes there.
std::span<uint8_t> AppendNetwork(const CompiledNetwork& network, std::vector<uint8_t>& out) {
  // Count the bytes first, so that `out` grows only once.
  const size_t start = out.size();
  BlockStreamWriter counter;
  counter.Write(network);
  out.reserve(start + counter.size());
  BlockStreamWriter(out).Write(network);
  return std::span(out).subspan(start);
}

// Sets the addresses in a piece of code to 0. `buffer` has the contents of the code's buffer.
void ClearAddresses(const CodeInfo& code, std::span<uint8_t> buffer) {
  for (const Binding& binding : code.mBindings.mBindings) {
    // The stored contents can be shorter than the code's buffer. Skip addresses behind their end.
    if (binding.End() <= buffer.size()) binding.Clear(buffer.data());
  }
}

// Returns all parts of `bytes`, the stored network, that hold the contents of the buffer with this
// index. If several constants or pieces of code lie in the buffer, its contents are stored once for
// each of them. `result` was read from `bytes`, so the spans in its `mStaticData` point to these
// copies.
std::vector<std::span<uint8_t>> FindStoredCopies(uint64_t bufferIndex, const CompiledResult& result,
                                                 std::span<uint8_t> bytes) {
  std::vector<std::span<uint8_t>> copies;
  for (const auto& [id, contents] : result.mStaticData) {
    if (result.mMemoryMap.GetObject(id).bufferIdx != bufferIndex) continue;
    const size_t offset = contents.data() - bytes.data();
    copies.push_back(bytes.subspan(offset, contents.size()));
  }
  return copies;
}

// Sets all addresses in the code of a compiled result to 0. `bytes` hold the stored network, from
// which `result` was read.
void ClearStoredAddresses(const CompiledResult& result, std::span<uint8_t> bytes) {
  for (const CodeInfo& code : result.mCodeInfoTable) {
    const uint64_t bufferIndex = result.mMemoryMap.GetObject(code.mCodeObjId).bufferIdx;
    for (std::span<uint8_t> copy : FindStoredCopies(bufferIndex, result, bytes)) {
      ClearAddresses(code, copy);
    }
  }
}

}  // namespace

// Appends the network to `out`, in the form in which it is stored in files. Returns false if the
// host can't reach the buffer of a constant or of code, or if the network isn't valid.
// `hostAddress` returns where the memory of a target's buffer lies in this process.
bool WriteCompiledNetwork(CompiledNetwork& network, TargetHostAddressFunction hostAddress,
                          std::vector<uint8_t>& out) {
  // Constants and code are stored only if `mStaticData` refers to them.
  if (!SetStaticDataOfResults(network, hostAddress)) return false;
  const size_t oldSize = out.size();
  const std::span<uint8_t> bytes = AppendNetwork(network, out);

  // Read the network back, to check it as the loader will. The constants and code of `stored`
  // aren't copies: they lie in `bytes`.
  CompiledNetwork stored;
  BinaryReader(bytes).Read(stored);
  if (!CheckLoadedNetwork(stored)) {
    LogError("Fail to store a compiled network whose parts don't fit together");
    out.resize(oldSize);
    return false;
  }

  // The stored code contains addresses of this process, which are of no use to others. Clear them,
  // so that equal networks are stored as equal bytes. `stored` tells where they lie in `bytes`.
  for (const auto& graph : stored.mGraphs) {
    for (const auto& result : graph->mCompiledResults) ClearStoredAddresses(*result, bytes);
  }
  return true;
}

}  // namespace quiren::dla
