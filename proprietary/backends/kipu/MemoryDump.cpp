#include "proprietary/backends/kipu/MemoryDump.h"

#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::kipu {
namespace {

// A request that starts, or a tensor that a layer computes. `freed` are the requests and tensors
// that the layer uses. Their memory is free after the last step that lists them.
struct Step {
  Id id;
  std::vector<Id> freed;
};

// Lists the steps in the order of layers.
std::vector<Step> ListSteps(const MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();
  const int32_t end = network.GetLayerCount();
  std::vector<std::vector<Id>> starting(end), alive(end);
  for (const auto& [id, request] : memory.GetRequests()) {
    if (request.first >= 0 && request.first < end) starting[request.first].push_back(id);
    for (int32_t i = std::max(request.first, 0); i <= std::min(request.last, end - 1); ++i) {
      alive[i].push_back(id);
    }
  }

  std::vector<Step> steps;
  for (int32_t layer = 0; layer < end; ++layer) {
    std::vector<Id> freed;
    for (const Id input : network.GetLayerInputs(layer)) {
      if (!network.IsGraphInput(input) && !network.IsConstant(input)) freed.push_back(input);
    }
    freed.insert(freed.end(), alive[layer].begin(), alive[layer].end());
    for (const Id id : starting[layer]) steps.push_back({id, {}});
    for (const Id id : network.GetLayerOutputs(layer)) steps.push_back({id, freed});
  }
  return steps;
}

}  // namespace

void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed) {
  const std::vector<Step> steps = ListSteps(memory);
  // For each id in a free list, the first and the last step that list it.
  std::map<Id, std::pair<Id, Id>> freeingSteps;
  CsvTable freeLists = {{"[Dump Free List]"}, {"Tensor", "Free List"}};
  for (const Step& step : steps) {
    for (const Id id : step.freed) {
      freeingSteps.try_emplace(id, step.id, step.id).first->second.second = step.id;
    }
    freeLists.push_back({std::to_string(step.id), JoinInts(step.freed)});
  }

  CsvTable table = {
      {"[Dump Memory Information]"},
      {"Handle", "Request Type", "Request Size", "Debug", "Start Tensor", "End Tensor",
       "Start Layer", "End Layer", "Parent Name", "Buff Name", "Buff Type", "Buff Size", "Offset"}};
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
    const auto [first, last] = freeingSteps[id];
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
