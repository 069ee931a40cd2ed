#include "proprietary/backends/kipu/MemoryDump.h"

#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::kipu {
namespace {

// A row of "kipu_dump_free_list.csv": a memory request whose lifespan begins, or a tensor that a
// layer computes. `used` are the requests and tensors that the layer uses. The last row that lists
// a request tells when its memory becomes free.
struct FreeListRow {
  Id id;
  std::vector<Id> used;
};

// Returns the rows of "kipu_dump_free_list.csv", in which developers see when memory becomes free.
// Each layer first has a row without a list for each memory request that begins with it. Then
// follows a row for each of its results, which lists the tensors and requests that the layer uses.
// The memory of a tensor or request is free after the last row that lists it.
std::vector<FreeListRow> MakeFreeList(const MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();

  // For each layer, the requests that begin with it, and all whose lifespan includes it.
  const int32_t end = network.GetLayerCount();
  std::vector<std::vector<Id>> starting(end), alive(end);
  for (const auto& [id, request] : memory.GetRequests()) {
    if (request.first >= 0 && request.first < end) starting[request.first].push_back(id);
    for (int32_t i = std::max(request.first, 0); i <= std::min(request.last, end - 1); ++i) {
      alive[i].push_back(id);
    }
  }

  std::vector<FreeListRow> rows;
  for (int32_t layer = 0; layer < end; ++layer) {
    // The layer uses its inputs, as far as other layers compute them, and all requests that are
    // alive.
    std::vector<Id> used;
    for (const Id input : network.GetLayerInputs(layer)) {
      if (!network.IsGraphInput(input) && !network.IsConstant(input)) used.push_back(input);
    }
    used.insert(used.end(), alive[layer].begin(), alive[layer].end());
    for (const Id id : starting[layer]) rows.push_back({id, {}});
    for (const Id id : network.GetLayerOutputs(layer)) rows.push_back({id, used});
  }
  return rows;
}

}  // namespace

// Writes two tables for developers: where tensors and memory requests lie, and which ones each
// layer uses.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed) {
  const std::vector<FreeListRow> rows = MakeFreeList(memory);
  // For each tensor or request that a row lists, the ids of the first and the last row that list
  // it.
  std::map<Id, std::pair<Id, Id>> spansById;
  CsvTable freeLists = {{"[Dump Free List]"}, {"Tensor", "Free List"}};
  for (const FreeListRow& row : rows) {
    for (const Id id : row.used) {
      spansById.try_emplace(id, row.id, row.id).first->second.second = row.id;
    }
    freeLists.push_back({std::to_string(row.id), JoinInts(row.used)});
  }

  CsvTable table = {
      {"[Dump Memory Information]"},
      {"Handle", "Request Type", "Request Size", "Debug", "Start Tensor", "End Tensor",
       "Start Layer", "End Layer", "Parent Name", "Buff Name", "Buff Type", "Buff Size", "Offset"}};
  // Adds a row about the buffer that belongs to `id`, and returns that buffer. `span` has the cells
  // about its lifespan.
  const auto addRow = [&](Id id, const std::string& type, uint32_t size, const std::string& name,
                          const std::vector<std::string>& span) {
    const MemoryObject object = memory.GetMemoryObject(id, 0);
    std::vector<std::string>& row = table.emplace_back();
    row = {std::to_string(id), type, std::to_string(size), name};
    row.insert(row.end(), span.begin(), span.end());
    for (std::string cell :
         {GetParentName(object), GetBufferName(object),
          std::string(GetLevelName(object.memoryType)), std::to_string(object.size)}) {
      row.push_back(std::move(cell));
    }
    return object;
  };

  const std::vector<std::string> noSpan(4, "-1");  // start and end tensor, start and end layer
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const auto& constant : constants) {
      addRow(constant.id, "DRAM", constant.size, constant.name, noSpan);
    }
  }
  for (const Id id : placed) {
    const auto found = memory.GetRequests().find(id);
    if (found == memory.GetRequests().end()) {
      const MemoryObject object = memory.GetMemoryObject(id, 0);
      addRow(id, GetLevelName(object.memoryType), object.size, "", noSpan);
      continue;
    }
    const MemoryRequest& request = found->second;
    const auto [first, last] = spansById[id];
    const MemoryObject object =
        addRow(id, GetRequestTypeName(request.type), request.size, request.name,
               {std::to_string(first), std::to_string(last), std::to_string(request.first),
                std::to_string(request.last)});
    table.back().push_back(std::to_string(GetBufferOffset(object.buffer)));
  }
  WriteCsv(GetKipuLogTmpPath() + "kipu_dump_mem_info.csv", table);
  WriteCsv(GetKipuLogTmpPath() + "kipu_dump_free_list.csv", freeLists);
}

}  // namespace quiren::kipu
