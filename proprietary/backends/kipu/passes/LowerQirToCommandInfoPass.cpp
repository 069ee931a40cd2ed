#include "common/Log.h"
#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/NeedlessCopies.h"
#include "proprietary/backends/kipu/TileCommands.h"
#include "proprietary/backends/kipu/passes/Passes.h"
#include "proprietary/backends/kipu/tiles/KernelTiles.h"
#include "proprietary/backends/kipu/tiles/TileJobsFile.h"

namespace quiren::kipu {
namespace {

// Writes two files for developers: one lists the layers of each fusion, the other one its tiles.
// Another compilation can read its fusions and tiles from these files.
void WriteFusions(const std::vector<OpFusionConfig>& fusions, const NetworkInfo& network) {
  CsvTable table = {{"OP fusion index", "OP list"}};
  for (size_t i = 0; i < fusions.size(); ++i) {
    table.push_back({std::to_string(i), JoinInts(fusions[i].ops)});
  }
  WriteCsv(GetKipuLogTmpPath() + "op_fusion.csv", table);
  WriteTileJobs(GetKipuLogTmpPath() + "tile_jobs.csv", network, fusions);
}

// Records the tile operations of a network, that is, its copies, fills and kernels, as commands of
// the batch.
class Lowering {
 public:
  // With `dumps`, also collects the table that GetTable() returns.
  Lowering(const KIPURuntimeConfig& config, MemCtrl& memory, std::vector<KipuOp>& operations,
           bool dumps)
      : config_(config),
        network_(memory.GetNetwork()),
        operations_(operations),
        commands_(*config.batch, memory, dumps ? &names_ : nullptr) {}

  // Records the commands of `ops` in this order. Each waits for the operations in its `deps`.
  // Returns false and logs the reason on failure.
  bool Run(const std::vector<TileOp*>& ops) {
    // The first command waits for the graph's semaphores.
    BatchEvent begin;
    if (!network_.GetWaits().empty()) {
      begin = SetSemaphores(nullptr, kWaitForSemaphores, network_.GetWaits());
      if (!begin) return false;
    }

    BatchEvent end;  // of the last command
    for (TileOp* op : ops) {
      std::vector<BatchEvent> waits;
      if (begin) waits.push_back(std::exchange(begin, nullptr));
      for (const TileOp* before : op->deps) {
        waits.insert(waits.end(), before->done.begin(), before->done.end());
      }
      if (!Emit(*op, std::move(waits))) return false;
      if (!op->done.empty()) end = op->done.back();
    }

    // The last command sends the graph's semaphores.
    if (network_.GetWakes().empty()) return true;
    if (end) return SetSemaphores(end, kSendSemaphores, network_.GetWakes()) != nullptr;
    LogError("the KIPU has nothing to do that semaphores could follow");
    return false;
  }

  // Returns a table for developers with the commands of all copies and fills: the tile that a
  // command belongs to, and its name.
  const CsvTable& GetTable() const { return table_; }

 private:
  // Writes the commands of a copy, a fill or a kernel, which start after the events `waits`.
  bool Emit(TileOp& op, std::vector<BatchEvent> waits) {
    const size_t firstName = names_.size();
    bool isWritten = false;
    switch (op.kind) {
      case TileOp::Kind::kCopy:
        isWritten = commands_.Emit(static_cast<DmaCopyOp&>(op), std::move(waits));
        break;
      case TileOp::Kind::kPad:
        isWritten = commands_.Emit(static_cast<PadOp&>(op), std::move(waits));
        break;
      case TileOp::Kind::kKernel: {
        const auto& kernel = static_cast<KernelOp&>(op);
        DescribeTiles(network_, kernel, tiles_);
        isWritten =
            operations_[kernel.job->op].operation->EmitCommands(runtime_, waits, op.done, tiles_);
        if (!isWritten) LogError("the KIPU's operation {} has no commands", kernel.job->op);
        break;
      }
    }

    // Developers get a table of the commands for copies and fills, with the tile of each.
    for (size_t i = firstName; i < names_.size(); ++i) {
      table_.push_back({fmt::format("fusion_{}_tile_{}", op.fusionIndex, op.tileIndex), names_[i]});
    }
    return isWritten;
  }

  // Lets an event of the batch wait for hardware semaphores or send them, by which accelerators
  // wait for each other. Creates the event if `event` is nullptr. Returns the event, or nullptr and
  // logs the reason on failure.
  BatchEvent SetSemaphores(BatchEvent event, BatchEventProperty property,
                           const std::vector<uint32_t>& ids) const {
    const std::vector<uint32_t> values(ids.size(), 1);
    const SemaphoreList list = {static_cast<uint32_t>(ids.size()), values.data(), ids.data()};
    ClBatchEvent* handle = event.get();
    const Status status = clSetBatchEventPropertyVYK(config_.context.get(), config_.batch.get(),
                                                     &handle, property, &list);
    const char* name = property == kWaitForSemaphores ? "Wait" : "Wake";
    if (status != kSuccess || !handle) {
      LogError("[KIPU Backend flow] {} HSE fail. err={}", name, status);
      return nullptr;
    }
    for (const uint32_t id : ids) LogInfo("[KIPU Backend flow] {} HSE ID: {}", name, id);
    return event ? event : Own(handle);
  }

  const KIPURuntimeConfig& config_;
  const RuntimeContext runtime_ = config_.GetRuntimeContext();
  const NetworkInfo& network_;
  std::vector<KipuOp>& operations_;
  std::vector<std::string> names_;  // of commands for copies and fills; empty without `dumps`
  TileCommands commands_;
  KernelTiles tiles_;  // of the latest kernel; reused to save allocations
  CsvTable table_ = {{"#tile_group", "cmd_name"}};
};

// Returns whether a function of the runtime has succeeded. Logs an error if not.
bool CheckStatus(Status status, const char* function) {
  if (status != kSuccess) LogError("{}() fail ! err={}", function, status);
  return status == kSuccess;
}

// Puts the batch into a group of its own, and finishes the group. Returns false and logs the reason
// on failure.
bool FinishGroup(const KIPURuntimeConfig& config) {
  const uint64_t endOfProperties = 0;  // the group has no properties
  Status status = kInvalidOperation;   // an output of clCreateBatchGroupVYK; it isn't checked
  const auto group =
      Own(clCreateBatchGroupVYK(config.context.get(), "bg", &endOfProperties, &status));
  const Status added = clAddBatchToBatchGroupVYK(group.get(), config.batch.get(), /*waitCount=*/0,
                                                 /*waits=*/nullptr, /*event=*/nullptr);
  return CheckStatus(added, "addBatchVYK") &&
         CheckStatus(clFinalizeBatchGroupVYK(group.get()), "finalizeVYK");
}

// Finishes the batch after all commands are recorded. This turns them into a pattern, the program
// that the KIPU runs. Returns false and logs the reason on failure.
bool FinishBatch(const KIPURuntimeConfig& config) {
  if (!CheckStatus(clFinalizeBatchVYK(config.batch.get()), "finalizeVYK")) return false;
  // Put the batch into a group, an object of the runtime. The compiler doesn't use this group: it
  // reads the finished program from the batch. Whether the runtime needs the group isn't known.
  return FinishGroup(config);
}

}  // namespace

// Records the commands of the network in `config.batch`, and finishes the batch. If a setting asks
// for it, also writes files about fusions, tiles and commands.
bool LowerQirToCommandInfoPass::Run(qir::Graph&) {
  MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory;
  const TileJobPlan& plan = qir::FindCompletedPass<BuildTileJobPass>(completedPasses)->plan;

  // The network consists of tile operations: copies, fills and kernels. `copyOps` lists all of
  // them, despite its name.
  const std::vector<TileOp*> tileOps = RemoveNeedlessCopies(plan.copyOps, memory);
  const bool dumps = tuning::kKIPUDumpDebugInfo.Get();
  if (dumps) WriteFusions(plan.fusions, memory.GetNetwork());
  // Developers can end the process here, before the commands are recorded.
  if (tuning::kKIPUUserStop.Get()) LogFatal("USER STOP");

  // Record the commands. Those of a kernel are written by the operation (KipuOp) of its layer.
  std::vector<KipuOp>& layerOperations =
      qir::FindCompletedPass<CreateKipuOpPass>(completedPasses)->operations;
  Lowering lowering(config, memory, layerOperations, dumps);
  if (!lowering.Run(tileOps)) return false;
  if (dumps) WriteCsv(GetKipuLogTmpPath() + "dot_tile_info.csv", lowering.GetTable());
  return FinishBatch(config);
}

}  // namespace quiren::kipu
