#include "proprietary/backends/kipu/MemoryDump.h"

#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::kipu {
namespace {

// A row of "kipu_dump_free_list.csv". `id` is a memory request whose lifespan begins, or a tensor
// that a layer computes. `used` is empty for a request. For a tensor, it has the requests and
// tensors that the layer uses.
struct FreeListRow {
  Id id;
  std::vector<Id> used;
};

// The memory requests of each layer, by the index of the layer.
struct RequestsByLayer {
  std::vector<std::vector<Id>> starting;  // the layer is the first one that needs them
  std::vector<std::vector<Id>> alive;     // their lifespan includes the layer
};

// Returns for each layer which memory requests begin with it, and which are alive while it runs.
RequestsByLayer GroupRequestsByLayer(const MemCtrl& memory) {
  const int32_t layerCount = memory.GetNetwork().GetLayerCount();
  RequestsByLayer requests{std::vector<std::vector<Id>>(layerCount),
                           std::vector<std::vector<Id>>(layerCount)};
  for (const auto& [id, request] : memory.GetRequests()) {
    if (request.first >= 0 && request.first < layerCount) {
      requests.starting[request.first].push_back(id);
    }
    const int32_t first = std::max(request.first, 0);
    const int32_t last = std::min(request.last, layerCount - 1);
    for (int32_t layer = first; layer <= last; ++layer) requests.alive[layer].push_back(id);
  }
  return requests;
}

// Returns the rows of "kipu_dump_free_list.csv", a file in which developers see which tensors and
// memory requests each layer uses. For example, a layer that reads tensor 3, computes tensor 4 and
// is the first one to need memory request 7 has two rows:
//
//   7 |      memory request 7 begins
//   4 | 3 7  tensor 4 is computed, for which the layer uses tensor 3 and memory request 7
std::vector<FreeListRow> MakeFreeList(const MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();
  const RequestsByLayer requests = GroupRequestsByLayer(memory);
  std::vector<FreeListRow> rows;
  for (int32_t layer = 0; layer < static_cast<int32_t>(network.GetLayerCount()); ++layer) {
    for (const Id request : requests.starting[layer]) rows.push_back({.id = request, .used = {}});

    // The layer uses those of its inputs that other layers have computed, and the memory requests
    // that are alive while it runs.
    std::vector<Id> used;
    for (const Id input : network.GetLayerInputs(layer)) {
      if (!network.IsGraphInput(input) && !network.IsConstant(input)) used.push_back(input);
    }
    const std::vector<Id>& alive = requests.alive[layer];
    used.insert(used.end(), alive.begin(), alive.end());
    for (const Id result : network.GetLayerOutputs(layer)) {
      rows.push_back({.id = result, .used = used});
    }
  }
  return rows;
}

// Which layers use a tensor or a memory request, told by the results of these layers: the ids of
// the first and the last one. Both are 0 if no layer uses it.
struct TensorSpan {
  Id first = 0, last = 0;
};

// Returns for each tensor and memory request that a row lists the ids of the first and the last
// such row.
std::map<Id, TensorSpan> FindTensorSpans(const std::vector<FreeListRow>& rows) {
  std::map<Id, TensorSpan> spans;
  for (const FreeListRow& row : rows) {
    for (const Id id : row.used) {
      const auto [span, isNew] = spans.try_emplace(id, TensorSpan{row.id, row.id});
      span->second.last = row.id;
    }
  }
  return spans;
}

// The table of tensors and memory requests with their buffers, "kipu_dump_mem_info.csv".
class MemoryTable {
 public:
  explicit MemoryTable(MemCtrl& memory) : memory_(memory) {}

  // Adds a row without a lifespan.
  void Add(Id id, const std::string& type, uint32_t size, const std::string& name) {
    const std::string kNone = "-1";  // start and end tensor, start and end layer
    AddRow(id, {std::to_string(id), type, std::to_string(size), name, kNone, kNone, kNone, kNone});
  }

  // Adds a row about a memory request. `span` has the first and the last tensor that layers compute
  // during the request's lifespan.
  void Add(Id id, const MemoryRequest& request, const TensorSpan& span) {
    const MemoryObject object = AddRow(
        id, {std::to_string(id), GetRequestTypeName(request.type), std::to_string(request.size),
             request.name, std::to_string(span.first), std::to_string(span.last),
             std::to_string(request.first), std::to_string(request.last)});
    rows.back().push_back(std::to_string(GetBufferOffset(object.buffer)));
  }

  CsvTable rows = {
      {"[Dump Memory Information]"},
      {"Handle", "Request Type", "Request Size", "Debug", "Start Tensor", "End Tensor",
       "Start Layer", "End Layer", "Parent Name", "Buff Name", "Buff Type", "Buff Size", "Offset"}};

 private:
  // Adds a row that begins with `cells`, followed by cells that describe the buffer of `id`.
  // Returns the buffer.
  MemoryObject AddRow(Id id, std::vector<std::string> cells) {
    const MemoryObject object = memory_.GetMemoryObject(id, 0);
    cells.push_back(GetParentName(object));
    cells.push_back(GetBufferName(object));
    cells.push_back(GetLevelName(object.memoryType));
    cells.push_back(std::to_string(object.size));
    rows.push_back(std::move(cells));
    return object;
  }

  MemCtrl& memory_;
};

// Returns the content of "kipu_dump_mem_info.csv", which tells where in memory each object lies. It
// has a row for each proprietary constant, and for each tensor or memory request whose id is in
// `placed`. `freeList` has the rows of "kipu_dump_free_list.csv", which in spite of its name lists
// the tensors and memory requests that each layer uses.
CsvTable MakeMemoryTable(MemCtrl& memory, const std::vector<Id>& placed,
                         const std::vector<FreeListRow>& freeList) {
  MemoryTable table(memory);
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const auto& constant : constants) {
      table.Add(constant.id, "DRAM", constant.size, constant.name);
    }
  }

  std::map<Id, TensorSpan> spans = FindTensorSpans(freeList);
  for (const Id id : placed) {
    // The id is that of a memory request, or else of a tensor.
    const auto request = memory.GetRequests().find(id);
    if (request != memory.GetRequests().end()) {
      table.Add(id, request->second, spans[id]);
    } else {
      const MemoryObject object = memory.GetMemoryObject(id, 0);
      table.Add(id, GetLevelName(object.memoryType), object.size, /*name=*/"");
    }
  }
  return std::move(table.rows);
}

// Returns the content of "kipu_dump_free_list.csv".
CsvTable MakeFreeListTable(const std::vector<FreeListRow>& freeList) {
  CsvTable table = {{"[Dump Free List]"}, {"Tensor", "Free List"}};
  for (const FreeListRow& row : freeList) {
    table.push_back({std::to_string(row.id), JoinInts(row.used)});
  }
  return table;
}

}  // namespace

// Writes two files for developers: the first one tells where tensors and memory requests lie, the
// second one which of them each layer uses. `placed` are the ids of the tensors and requests that
// have a place in memory.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed) {
  const std::vector<FreeListRow> freeList = MakeFreeList(memory);
  const CsvTable memoryTable = MakeMemoryTable(memory, placed, freeList);
  const std::string folder = GetKipuLogTmpPath();
  WriteCsv(folder + "kipu_dump_mem_info.csv", memoryTable);
  WriteCsv(folder + "kipu_dump_free_list.csv", MakeFreeListTable(freeList));
}

}  // namespace quiren::kipu
