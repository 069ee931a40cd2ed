#pragma once

#include <bit>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "common/TargetId.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/SectionRecord.h"

namespace quiren::qir {
class Graph;
}
namespace quiren::platforms {
struct LoadedSections;
}

namespace quiren::dla {

// Tells in which memory object an input or output of a compiled result lies.
struct IOEntry {
  static constexpr uint32_t kNoResult = ~0u;
  static constexpr uint32_t kUnread = 1u << 31;

  // Returns true for an input that no layer of the compiled result reads. It has no memory object
  // there.
  bool IsUnread() const { return mAttrs & kUnread; }

  uint64_t mId = 0;                         // of the object
  uint32_t mCompiledResultIdx = kNoResult;  // position in CompiledGraph::mCompiledResults
  uint32_t mAttrs = 0;                      // kUnread or 0
  QUIREN_STORED(mId, mCompiledResultIdx, mAttrs)
};

// The inputs or the outputs of one compiled result. The key is that of a qir::IOLink, which
// identifies an input or output across graphs. Its lower half is the index of the graph's input or
// output, unless it is a transit link.
using IOOpndMap = std::map<uint64_t, std::vector<IOEntry>>;

// Returns true if the key is that of a transit link: one that leads from one compiled result to
// another, and not to the caller.
inline bool IsTransitLink(uint64_t link) { return link >> 63; }

// The inputs and the outputs ("operands") of one compiled result.
struct IOOpndToTensorMap {
  IOOpndMap mInputMap;
  IOOpndMap mOutputMap;
  QUIREN_STORED(mInputMap, mOutputMap)
};

// The entries of each input, or of each output, of a graph. An input can have several, because
// several compiled results read it, or none, because no layer does.
struct IOMapData {
  std::vector<std::vector<IOEntry>> mData;
  QUIREN_STORED(mData)
};

// The inputs and the outputs of a graph.
struct IOMap {
  IOMapData mInputMap;
  IOMapData mOutputMap;
  QUIREN_STORED(mInputMap, mOutputMap)
};

// The contents of a buffer that holds constants or code. Points to the buffer's host memory, or
// into the bytes from which the network was loaded.
using StaticDataRef = std::span<const uint8_t>;

// A command buffer: the code that a device runs.
struct CodeInfo {
  uint64_t mCodeObjId = 0;
  BindingList mBindings;
  QUIREN_STORED(mCodeObjId, mBindings)
};

// All that a device needs to run one part of a network: code, memory map and constants. A backend
// compiles it. Derived classes can hold further data.
struct CompiledResult {
  // A flag in mHeader: some memory objects have extents that aren't known when the network is
  // compiled, but only at an inference.
  static constexpr uint64_t kDynamicShape = uint64_t{1} << 63;
  // A flag in mHeader: some tensors have extents that depend on data, such as the number of boxes
  // that were found. These extents are known only after the device has run this CompiledResult.
  static constexpr uint64_t kDataDependentShape = uint64_t{1} << 62;

  CompiledResult();
  CompiledResult(compiler::TargetId::Kind targetKind, BindingList bindings, MemoryMap memoryMap,
                 IOOpndToTensorMap operands, uint64_t codeObjId);
  // For a result with several command buffers.
  CompiledResult(compiler::TargetId::Kind targetKind, std::vector<CodeInfo> code,
                 MemoryMap memoryMap, IOOpndToTensorMap operands);
  virtual ~CompiledResult();

  compiler::TargetId::Kind GetTargetKind() const {
    return static_cast<compiler::TargetId::Kind>(mHeader & 0xFF);
  }
  uint8_t GetDeviceGroup() const { return mHeader >> 16 & 0xFF; }
  void SetDeviceGroup(uint8_t group) {
    mHeader = (mHeader & ~uint64_t{0xFF0000}) | uint64_t{group} << 16;
  }
  bool HasDynamicShape() const { return mHeader & kDynamicShape; }

  // These functions are for the command buffer at position `i` in mCodeInfoTable. They return the
  // id of its memory object, the record of the buffer that holds it, and the address at which the
  // host finds this buffer.
  uint64_t GetCodeObjectId(size_t i) const;
  BufferRecord& GetCodeBuffer(size_t i);
  const BufferRecord& GetCodeBuffer(size_t i) const;
  uint8_t* GetCodeHostAddress(HostAddressFunction hostAddress, size_t i) const;

  // Get and set the extents of an object in the current inference. If the object was compiled with
  // four extents, SetObjectRuntimeDims converts `dims` to N, H, W and C where possible. Both
  // functions end the process if there is no object with this id.
  const qir::Dimensions& GetObjectRuntimeDims(uint64_t id) const;
  void SetObjectRuntimeDims(uint64_t id, qir::Dimensions dims);
  // Derives the extents of the layers' results in the current inference from those of the inputs,
  // by means of the graph that is stored with this compiled result. Extents that depend on data
  // stay dynamic. Returns false if there is no such graph, if an extent of an input isn't known
  // yet, or if the extents of a result can't be derived.
  bool FitIOShapes();

  bool HasSection(uint32_t tag) const;

  uint64_t mHeader = 0;       // target kind, device group and the flags above
  uint64_t mTargetAttrs = 0;  // free for use by the targets
  std::vector<CodeInfo> mCodeInfoTable;
  MemoryMap mMemoryMap;
  IOOpndToTensorMap mIOOpndToTensorMap;
  std::map<uint64_t, StaticDataRef> mStaticData;  // by object id, for constants and code
  std::vector<SectionRecord> mRawSections;
  QUIREN_STORED(mHeader, mTargetAttrs, mCodeInfoTable, mMemoryMap, mIOOpndToTensorMap, mStaticData,
                mRawSections)

  // What the device read from mRawSections when the runtime prepared the network.
  std::unique_ptr<platforms::LoadedSections> mTargetData;
};

// The compiled results of one graph, in an order in which they can run.
struct CompiledGraph {
  // Appends a result. Adds its inputs and outputs to mIOMap if they are also those of the graph.
  // Call SetIOMapResultIndex before.
  void AddCompiledResult(std::unique_ptr<CompiledResult> result);

  std::vector<std::unique_ptr<CompiledResult>> mCompiledResults;
  IOMap mIOMap;
  std::vector<SectionRecord> mRawSections;
  QUIREN_STORED(mCompiledResults, mIOMap, mRawSections)
};

// The compiler options that the runtime needs, as they are stored.
struct NetworkFlags {
  // Whether the caller provides inputs, or takes outputs, in the layout that the device uses.
  uint32_t suppressInputConversion : 1 = 0;
  uint32_t suppressOutputConversion : 1 = 0;
  uint32_t scratchKilobytes : 16 = 0;  // how much L1 memory the network was compiled for
  uint32_t unused : 14 = 0;
};

struct NetworkHeader {
  static constexpr uint32_t kMagic = 0xD1A;     // "DLA", the name of the file format
  static constexpr uint32_t kVersion = 212802;  // of the file format

  uint32_t GetMagic() const { return mValue & 0xFFF; }
  uint32_t GetVersion() const { return mValue >> 12 & 0xFFFFF; }
  NetworkFlags GetFlags() const {
    return std::bit_cast<NetworkFlags>(static_cast<uint32_t>(mValue >> 32));
  }
  void SetFlags(NetworkFlags flags) {
    mValue = (mValue & 0xFFFFFFFF) | uint64_t{std::bit_cast<uint32_t>(flags)} << 32;
  }

  // From the low end: 12 bits of magic, 20 bits of version, 32 bits of flags.
  uint64_t mValue = uint64_t{kVersion} << 12 | kMagic;
  QUIREN_STORED(mValue)
};

// A network that is ready to be stored, or to be run.
struct CompiledNetwork {
  CompiledGraph& GetFirstGraph();

  NetworkHeader mHeader;
  // The network's own graph first, then the graphs that its If and While layers run.
  std::vector<std::unique_ptr<CompiledGraph>> mGraphs;
  std::vector<SectionRecord> mRawSections;
  QUIREN_STORED(mHeader, mGraphs, mRawSections)
};

// Lists the inputs and outputs of a graph that becomes one compiled result.
IOOpndToTensorMap BuildIOOpndToTensorMap(const qir::Graph& graph);

// Stores `index` in the entries of all inputs and outputs of a compiled result. `index` is the
// position of this compiled result in CompiledGraph::mCompiledResults.
void SetIOMapResultIndex(CompiledResult& result, uint32_t index);

// Appends the entries of `source` that are inputs or outputs of the whole graph to `destination`.
void MergeFrontendLinks(IOMap& destination, const IOOpndToTensorMap& source);

// The tensors that compiled results pass to each other. The key of both maps is the tensor's
// transit link. `producers` has the entry of the result that writes the tensor. `consumers` has the
// entries of the results that have the tensor as an input, even if no layer there reads it. The
// pointers point to entries in the compiled results.
struct TransitMap {
  std::map<uint64_t, const IOEntry*> producers;
  std::map<uint64_t, std::vector<const IOEntry*>> consumers;
};
TransitMap BuildTransitMap(const std::vector<std::unique_ptr<CompiledResult>>& results);

}  // namespace quiren::dla
