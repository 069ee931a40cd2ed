#include "proprietary/backends/kipu/MemoryDump.h"

#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::kipu {
namespace {

// Memory requests get their ids from the same counter as tensors. So an id in the lists below is
// either that of a tensor or that of a memory request.

// A row of "kipu_dump_free_list.csv". There are two kinds of rows:
// - For a tensor that a layer computes: `id` is the tensor. `used` lists what the layer uses to
//   compute it, that is, results of other layers, and memory requests.
// - For a memory request: `id` is the request, and `used` is empty. This row stands in front of
//   the rows of the first layer that needs the memory.
struct UsageRow {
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

// Returns what a layer uses: those of its inputs that other layers have computed, and the memory
// requests that are alive while it runs.
std::vector<Id> ListUsedMemory(const NetworkInfo& network, int32_t layer,
                               const std::vector<Id>& aliveRequests) {
  std::vector<Id> used;
  for (const Id input : network.GetLayerInputs(layer)) {
    if (!network.IsGraphInput(input) && !network.IsConstant(input)) used.push_back(input);
  }
  used.insert(used.end(), aliveRequests.begin(), aliveRequests.end());
  return used;
}

// Returns the rows of "kipu_dump_free_list.csv", in which developers see what each layer uses:
// results of other layers, and memory requests. A memory request also has a row of its own, which
// shows where it is first needed. For example, these are the rows of a layer that computes tensor 4
// from tensor 3, and is the first one that needs memory request 7:
//
//   id | used
//    7 |       memory request 7 is needed from here on
//    4 | 3 7   the layer uses tensor 3 and memory request 7 to compute tensor 4
std::vector<UsageRow> ListUsageByLayer(const MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();
  const RequestsByLayer requests = GroupRequestsByLayer(memory);
  std::vector<UsageRow> rows;
  for (int32_t layer = 0; layer < static_cast<int32_t>(network.GetLayerCount()); ++layer) {
    for (const Id request : requests.starting[layer]) rows.push_back({.id = request, .used = {}});

    const std::vector<Id> used = ListUsedMemory(network, layer, requests.alive[layer]);
    for (const Id result : network.GetLayerOutputs(layer)) {
      rows.push_back({.id = result, .used = used});
    }
  }
  return rows;
}

// Tells when layers use a certain tensor or memory request: `first` and `last` are the ids of the
// first and the last tensor that these layers compute. For example, if layers use memory request 7
// to compute the tensors 4, 5 and 8, `first` is 4 and `last` is 8. Without such layers, both are 0.
struct ComputedTensors {
  Id first = 0, last = 0;
};

// Returns when each tensor or memory request is used. The keys are the ids in UsageRow::used. For
// example, if the rows of the tensors 4, 5 and 8 list memory request 7 in `used`, the result for
// key 7 is {4, 8}.
std::map<Id, ComputedTensors> FindComputedTensors(const std::vector<UsageRow>& rows) {
  std::map<Id, ComputedTensors> computed;
  for (const UsageRow& row : rows) {
    for (const Id id : row.used) {
      const auto [entry, isNew] = computed.try_emplace(id, ComputedTensors{row.id, row.id});
      entry->second.last = row.id;
    }
  }
  return computed;
}

// The table of tensors and memory requests with their buffers, "kipu_dump_mem_info.csv".
class MemoryTable {
 public:
  explicit MemoryTable(MemCtrl& memory) : memory_(memory) {}

  void AddConstant(const MemCtrl::ProprietaryConst& constant) {
    AddWithoutLifespan(constant.id, "DRAM", constant.size, constant.name);
  }

  void AddTensor(Id id) {
    const MemoryObject object = memory_.GetMemoryObject(id, 0);
    AddWithoutLifespan(id, GetLevelName(object.memoryType), object.size, /*name=*/"");
  }

  // Adds a row about a memory request. `computed` has the first and the last tensor that are
  // computed by layers which use this memory.
  void AddRequest(Id id, const MemoryRequest& request, const ComputedTensors& computed) {
    const MemoryObject object = AddRow(
        id, {std::to_string(id), GetRequestTypeName(request.type), std::to_string(request.size),
             request.name, std::to_string(computed.first), std::to_string(computed.last),
             std::to_string(request.first), std::to_string(request.last)});
    rows.back().push_back(std::to_string(GetBufferOffset(object.buffer)));
  }

  CsvTable rows = {
      {"[Dump Memory Information]"},
      {"Handle", "Request Type", "Request Size", "Debug", "Start Tensor", "End Tensor",
       "Start Layer", "End Layer", "Parent Name", "Buff Name", "Buff Type", "Buff Size", "Offset"}};

 private:
  void AddWithoutLifespan(Id id, const std::string& type, uint32_t size, const std::string& name) {
    const std::string kNone = "-1";  // start and end tensor, start and end layer
    AddRow(id, {std::to_string(id), type, std::to_string(size), name, kNone, kNone, kNone, kNone});
  }

  // Adds a row about the tensor or memory request `id`. The row begins with `cells`. The other
  // cells describe the MemoryObject of `id`, for example its size. Returns this MemoryObject.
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
// has a row for each constant that an operation made for itself, and for each id in `placed`: that
// of a tensor, or of a memory request. `usage` tells which layers use a memory request.
CsvTable MakeMemoryTable(MemCtrl& memory, const std::vector<Id>& placed,
                         const std::vector<UsageRow>& usage) {
  MemoryTable table(memory);
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const MemCtrl::ProprietaryConst& constant : constants) table.AddConstant(constant);
  }

  // The row of a memory request also shows the first and the last tensor that layers compute while
  // they use this memory.
  std::map<Id, ComputedTensors> computed = FindComputedTensors(usage);
  for (const Id id : placed) {
    const auto request = memory.GetRequests().find(id);
    const bool isTensor = request == memory.GetRequests().end();
    if (isTensor) {
      table.AddTensor(id);
    } else {
      table.AddRequest(id, request->second, computed[id]);
    }
  }
  return std::move(table.rows);
}

// Returns the content of "kipu_dump_free_list.csv".
CsvTable MakeUsageTable(const std::vector<UsageRow>& usage) {
  CsvTable table = {{"[Dump Free List]"}, {"Tensor", "Free List"}};
  for (const UsageRow& row : usage) {
    table.push_back({std::to_string(row.id), JoinInts(row.used)});
  }
  return table;
}

}  // namespace

// Writes two files for developers: the first one tells where constants, tensors and memory requests
// lie, and the second one which memory each layer uses. `placed` has the ids of the tensors and
// memory requests that the first file lists.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed) {
  const std::vector<UsageRow> usage = ListUsageByLayer(memory);
  const CsvTable memoryTable = MakeMemoryTable(memory, placed, usage);
  const std::string folder = GetKipuLogTmpPath();
  WriteCsv(folder + "kipu_dump_mem_info.csv", memoryTable);
  WriteCsv(folder + "kipu_dump_free_list.csv", MakeUsageTable(usage));
}

}  // namespace quiren::kipu
