#include "proprietary/backends/kipu/MemoryDump.h"

#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::kipu {
namespace {

// A row of "kipu_dump_free_list.csv". `id` is a memory request whose lifespan begins, or a tensor
// that a layer computes. For a tensor, `used` are the requests and tensors that the layer uses.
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

// Returns the rows of "kipu_dump_free_list.csv", in which developers see when memory becomes free:
// behind the last row that lists it. If a layer reads tensor 3 and computes tensor 4, and if memory
// request 7 begins with it, its rows are:
//
//   7 |
//   4 | 3 7
std::vector<FreeListRow> MakeFreeList(const MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();
  const RequestsByLayer requests = GroupRequestsByLayer(memory);
  std::vector<FreeListRow> rows;
  for (int32_t layer = 0; layer < static_cast<int32_t>(network.GetLayerCount()); ++layer) {
    for (const Id request : requests.starting[layer]) rows.push_back({.id = request, .used = {}});

    // The layer uses its inputs, as far as other layers compute them, and the requests.
    std::vector<Id> used;
    for (const Id input : network.GetLayerInputs(layer)) {
      if (!network.IsGraphInput(input) && !network.IsConstant(input)) used.push_back(input);
    }
    const std::vector<Id>& alive = requests.alive[layer];
    used.insert(used.end(), alive.begin(), alive.end());
    for (const Id result : network.GetLayerOutputs(layer)) rows.push_back({result, used});
  }
  return rows;
}

// For each tensor or request that a row lists, the ids of the first and the last row that list it.
using RowSpans = std::map<Id, std::pair<Id, Id>>;

RowSpans FindRowSpans(const std::vector<FreeListRow>& rows) {
  RowSpans spans;
  for (const FreeListRow& row : rows) {
    for (const Id id : row.used) {
      const auto [span, isNew] = spans.try_emplace(id, row.id, row.id);
      span->second.second = row.id;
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

  // Adds a row about a memory request. `span` has the ids of the rows in the other table where its
  // lifespan begins and ends.
  void Add(Id id, const MemoryRequest& request, const std::pair<Id, Id>& span) {
    const MemoryObject object = AddRow(
        id, {std::to_string(id), GetRequestTypeName(request.type), std::to_string(request.size),
             request.name, std::to_string(span.first), std::to_string(span.second),
             std::to_string(request.first), std::to_string(request.last)});
    rows.back().push_back(std::to_string(GetBufferOffset(object.buffer)));
  }

  CsvTable rows = {
      {"[Dump Memory Information]"},
      {"Handle", "Request Type", "Request Size", "Debug", "Start Tensor", "End Tensor",
       "Start Layer", "End Layer", "Parent Name", "Buff Name", "Buff Type", "Buff Size", "Offset"}};

 private:
  // Adds a row with these first cells, and with others that describe the buffer of `id`. Returns
  // the buffer.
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

}  // namespace

// Writes two tables for developers: where tensors and memory requests lie, and which ones each
// layer uses.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed) {
  const std::vector<FreeListRow> rows = MakeFreeList(memory);
  CsvTable freeLists = {{"[Dump Free List]"}, {"Tensor", "Free List"}};
  for (const FreeListRow& row : rows) {
    freeLists.push_back({std::to_string(row.id), JoinInts(row.used)});
  }

  MemoryTable table(memory);
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const auto& constant : constants) {
      table.Add(constant.id, "DRAM", constant.size, constant.name);
    }
  }
  // For each memory request, the first and the last row of the other table that list it.
  RowSpans spans = FindRowSpans(rows);
  for (const Id id : placed) {
    const auto request = memory.GetRequests().find(id);
    if (request != memory.GetRequests().end()) {
      table.Add(id, request->second, spans[id]);
    } else {
      const MemoryObject object = memory.GetMemoryObject(id, 0);
      table.Add(id, GetLevelName(object.memoryType), object.size, /*name=*/"");
    }
  }
  WriteCsv(GetKipuLogTmpPath() + "kipu_dump_mem_info.csv", table.rows);
  WriteCsv(GetKipuLogTmpPath() + "kipu_dump_free_list.csv", freeLists);
}

}  // namespace quiren::kipu
