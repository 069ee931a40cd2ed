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

// Ties an input or output, of the network or between two results, to the object that carries it.
struct IOEntry {
  static constexpr uint32_t kNoResult = ~0u;
  static constexpr uint32_t kUnread = 1u << 31;

  // Set for an input that nobody reads; such an entry names no object.
  bool IsUnread() const { return mAttrs & kUnread; }

  uint64_t mId = 0;
  uint32_t mCompiledResultIdx = kNoResult;
  uint32_t mAttrs = 0;
  QUIREN_STORED(mId, mCompiledResultIdx, mAttrs)
};

// The inputs or the outputs of one result, by qir::IOLink as a number: a link with bit 63 set leads
// from one result to another, any other has the index of a graph input or output in its low half.
using IOOpndMap = std::map<uint64_t, std::vector<IOEntry>>;
inline bool IsTransitLink(uint64_t link) { return link >> 63; }

struct IOOpndToTensorMap {
  IOOpndMap mInputMap;
  IOOpndMap mOutputMap;
  QUIREN_STORED(mInputMap, mOutputMap)
};

// One element for each input (or output) of a graph: the objects that carry it.
struct IOMapData {
  std::vector<std::vector<IOEntry>> mData;
  QUIREN_STORED(mData)
};

struct IOMap {
  IOMapData mInputMap;
  IOMapData mOutputMap;
  QUIREN_STORED(mInputMap, mOutputMap)
};

// The contents of a constant or code buffer. Points to the buffer's host memory, or, in a network
// that was loaded, into the bytes it was loaded from.
using StaticDataRef = std::span<const uint8_t>;

struct CodeInfo {
  uint64_t mCodeObjId = 0;
  BindingList mBindings;
  QUIREN_STORED(mCodeObjId, mBindings)
};

// What a backend makes of its piece of the network: all that a device needs to run it. A backend
// that needs to keep more with it can derive from it.
struct CompiledResult {
  static constexpr uint64_t kDynamicShape = uint64_t{1} << 63;
  // The shape of an output is known only after the result has run.
  static constexpr uint64_t kDataDependentShape = uint64_t{1} << 62;

  CompiledResult();
  CompiledResult(compiler::TargetId::Kind targetKind, BindingList bindings, MemoryMap memoryMap,
                 IOOpndToTensorMap operands, uint64_t codeObjId);
  // One with several code objects.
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

  uint64_t GetCodeObjectId(size_t i) const;
  BufferRecord& GetCodeBuffer(size_t i);
  const BufferRecord& GetCodeBuffer(size_t i) const;
  // The start of that buffer, whatever the object's offset in it.
  uint8_t* GetCodeHostAddress(HostAddressFunction hostAddress, size_t i) const;

  // The object must exist.
  const qir::Dimensions& GetObjectRuntimeDims(uint64_t id) const;
  void SetObjectRuntimeDims(uint64_t id, qir::Dimensions dims);
  // Derives the runtime dimensions of all objects from those of the inputs, by means of the graph
  // in the target data. False when an input's are not set yet or a layer can't take them.
  bool FitIOShapes();

  bool HasSection(uint32_t tag) const;

  uint64_t mHeader = 0;       // target kind, device group and the flags above
  uint64_t mTargetAttrs = 0;  // kept for the targets
  std::vector<CodeInfo> mCodeInfoTable;
  MemoryMap mMemoryMap;
  IOOpndToTensorMap mIOOpndToTensorMap;
  std::map<uint64_t, StaticDataRef> mStaticData;  // by object id, each with its whole buffer
  std::vector<SectionRecord> mRawSections;
  QUIREN_STORED(mHeader, mTargetAttrs, mCodeInfoTable, mMemoryMap, mIOOpndToTensorMap, mStaticData,
                mRawSections)

  // What the device made of the sections when the network was loaded.
  std::unique_ptr<platforms::LoadedSections> mTargetData;
};

// The results of one graph in the order in which they run.
struct CompiledGraph {
  // Takes the graph inputs and outputs of the result over into mIOMap. Its operand entries should
  // bear the position that it gets, see SetIOMapResultIndex.
  void AddCompiledResult(std::unique_ptr<CompiledResult> result);

  std::vector<std::unique_ptr<CompiledResult>> mCompiledResults;
  IOMap mIOMap;
  std::vector<SectionRecord> mRawSections;
  QUIREN_STORED(mCompiledResults, mIOMap, mRawSections)
};

// The caller's settings that the runtime needs, as they are stored.
struct NetworkFlags {
  uint32_t suppressInputConversion : 1 = 0;
  uint32_t suppressOutputConversion : 1 = 0;
  uint32_t scratchKilobytes : 16 = 0;
  uint32_t unused : 14 = 0;
};

struct NetworkHeader {
  static constexpr uint32_t kMagic = 0xD1A;
  static constexpr uint32_t kVersion = 212802;

  uint32_t GetMagic() const { return mValue & 0xFFF; }
  uint32_t GetVersion() const { return mValue >> 12 & 0xFFFFF; }
  NetworkFlags GetFlags() const {
    return std::bit_cast<NetworkFlags>(static_cast<uint32_t>(mValue >> 32));
  }
  void SetFlags(NetworkFlags flags) {
    mValue = (mValue & 0xFFFFFFFF) | uint64_t{std::bit_cast<uint32_t>(flags)} << 32;
  }

  uint64_t mValue = uint64_t{kVersion} << 12 | kMagic;
  QUIREN_STORED(mValue)
};

// The network's own graph first, then the graphs that its If and While layers run.
struct CompiledNetwork {
  CompiledGraph& GetFirstGraph();

  NetworkHeader mHeader;
  std::vector<std::unique_ptr<CompiledGraph>> mGraphs;
  std::vector<SectionRecord> mRawSections;
  QUIREN_STORED(mHeader, mGraphs, mRawSections)
};

// Which objects the inputs and outputs of a partition's graph are.
IOOpndToTensorMap BuildIOOpndToTensorMap(const qir::Graph& graph);

// Writes the position that a result takes among the results of its graph into its operand entries.
void SetIOMapResultIndex(CompiledResult& result, uint32_t index);

// Appends the entries of the source's graph inputs and outputs to those of the destination.
void MergeFrontendLinks(IOMap& destination, const IOOpndToTensorMap& source);

// Who writes and who reads what passes between the results of a graph, by link. The entries are
// those of the results.
struct TransitMap {
  std::map<uint64_t, const IOEntry*> producers;
  std::map<uint64_t, std::vector<const IOEntry*>> consumers;
};
TransitMap BuildTransitMap(const std::vector<std::unique_ptr<CompiledResult>>& results);

}  // namespace quiren::dla
