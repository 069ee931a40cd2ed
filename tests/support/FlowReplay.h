#pragma once

#include <fmt/format.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>

#include <random>
#include <span>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren::test {

// Checks that flows of ZUNA 3.0 which run on several cores find the right data, whichever core is
// faster. A flow is the chain of operations that the engines run for a layer.
//
// Nothing is computed. Instead, each flow marks the bytes that it writes with a stamp of its own.
// The constructor runs the flows one after the other, with separate memory for each object, and
// notes the stamps that each flow reads. Run() then expects the same stamps in the compiler's
// memory map:
//
//   const FlowReplay replay(function);
//   for (uint32_t seed = 0; seed < 20; ++seed) ASSERT_EQ(replay.Run(map, seed), "");
class FlowReplay {
 public:
  explicit FlowReplay(mlir::func::FuncOp function) {
    using namespace mlir::zuna::V3_0;  // NOLINT: operations
    // Collect the flows, with what they read and write, and the signals between their cores.
    std::vector<uint32_t> awaited;
    llvm::DenseMap<mlir::Block*, uint32_t> numbers;
    for (mlir::Block& block : function) {
      for (auto wait : block.getOps<WaitOp>()) {
        for (mlir::Value signal : wait.getInputs()) {
          awaited.push_back(numbers.lookup(signal.getParentBlock()));
        }
      }
      FlowIndicatorOp end = zuna::V3_0::GetFlow(block);
      if (!end) continue;
      numbers[&block] = flows_.size();
      Flow& flow = flows_.emplace_back();
      flow.stamp = 2 * flows_.size();
      flow.core = end.getCoreId();
      for (uint32_t other : std::exchange(awaited, {})) {
        flow.awaited.push_back(flows_[other].core);
        flows_[other].woken.push_back(flow.core);
      }
      for (mlir::Operation& op : block) AddAccesses(op, flow);
    }
    function.walk([&](OutputTensorOp output) { AddTensor(output.getInput(), outputs_.reads); });

    // Run the flows in the order of the function, and note the stamps that each of them reads.
    Memory memory;
    for (Flow& flow : flows_) {
      for (Access& access : flow.reads) {
        const auto found = memory.Find(access);
        access.expected.assign(found.begin(), found.end());
      }
      for (const Access& access : flow.writes) memory.Fill(access, flow.stamp);
    }
    for (Access& access : outputs_.reads) {
      const auto found = memory.Find(access);
      access.expected.assign(found.begin(), found.end());
    }
  }

  size_t NumFlows() const { return flows_.size(); }

  // Runs the flows in a random order that the signals between cores allow, with each object where
  // `map` places it. Returns the first error, or an empty text. For example, an error can be
  //
  //   flow 3 finds 2 instead of 4 in object 17
  //
  // Flows are counted from 0 in the order of the function, and flow -1 stands for the caller, who
  // reads the outputs in the end. "2" and "4" are stamps: 2 * n + 2 marks bytes that flow n has
  // written, 2 * n + 1 those that it is still writing, and 0 those that no flow has written. So
  // flow 3 should have read what flow 1 writes, but found the result of flow 0.
  std::string Run(const dla::MemoryMap& map, uint32_t seed) const {
    struct Core {
      std::vector<const Flow*> flows;  // those that haven't ended, with the next one at the end
      bool isRunning = false;
    };
    std::map<uint8_t, Core> coresById;
    for (const Flow& flow : llvm::reverse(flows_)) coresById[flow.core].flows.push_back(&flow);
    std::vector<Core*> cores;
    for (auto& [id, core] : coresById) cores.push_back(&core);
    std::mt19937 random(seed);
    std::shuffle(cores.begin(), cores.end(), random);

    // Each flow has two moments: its start and its end. Its operands must be there at both.
    Memory memory{&map};
    Signals signals;
    for (size_t moment = 0; moment < 2 * flows_.size(); ++moment) {
      // With an even seed, the same core is always the fastest. Else it changes all the time.
      if (seed % 2) std::shuffle(cores.begin(), cores.end(), random);
      const auto core = llvm::find_if(cores, [&](Core* candidate) {
        return !candidate->flows.empty() &&
               (candidate->isRunning || TakeSignals(*candidate->flows.back(), signals));
      });
      if (core == cores.end()) return "cores wait for ever";

      const Flow& flow = *(*core)->flows.back();
      if (std::string fault = memory.Check(flow); !fault.empty()) return fault;
      const bool ends = std::exchange((*core)->isRunning, !(*core)->isRunning);
      // Bytes that a flow has begun to write have another stamp than those that are finished.
      for (const Access& access : flow.writes) {
        if (ends && !memory.Has(access, flow.stamp - 1)) {
          return fmt::format("flow {} is overwritten", flow.stamp / 2 - 1);
        }
      }
      for (const Access& access : flow.writes) memory.Fill(access, flow.stamp - !ends);
      if (!ends) continue;

      (*core)->flows.pop_back();
      for (uint8_t other : flow.woken) ++signals[{flow.core, other}];
    }
    return memory.Check(outputs_);
  }

 private:
  // How many signals wait to be used, by the core that sent them and the one that gets them.
  using Signals = std::map<std::pair<uint8_t, uint8_t>, int>;

  struct Access {
    uint64_t object;                      // the id of the memory object
    uint64_t begin, size;                 // the part of the object, in bytes
    std::vector<uint32_t> expected = {};  // for reads: the stamp of each byte
  };
  struct Flow {
    uint32_t stamp = 0;  // of finished bytes; those that it has begun to write have one less
    uint8_t core = 0;
    std::vector<uint8_t> awaited;  // the cores that it waits for, with an element for each signal
    std::vector<uint8_t> woken;    // the cores that it signals at its end
    std::vector<Access> reads, writes;
  };

  // The stamp of each byte.
  struct Memory {
    // Returns the stamps of the bytes that are read or written.
    std::span<uint32_t> Find(const Access& access) {
      uint64_t place = access.object, begin = access.begin;
      if (map) {
        const dla::MemoryObject* object = map->FindObject(access.object);
        place = object->bufferIdx;
        begin += object->offsetInBuffer;
      }
      std::vector<uint32_t>& bytes = stamps[place];
      if (bytes.size() < begin + access.size) bytes.resize(begin + access.size);
      return {bytes.data() + begin, size_t(access.size)};
    }
    void Fill(const Access& access, uint32_t stamp) { std::ranges::fill(Find(access), stamp); }
    bool Has(const Access& access, uint32_t stamp) {
      return llvm::all_of(Find(access), [=](uint32_t found) { return found == stamp; });
    }
    // Returns an error if the flow would read other stamps than it expects.
    std::string Check(const Flow& flow) {
      for (const Access& access : flow.reads) {
        const auto found = Find(access);
        const auto [now, wanted] =
            std::mismatch(found.begin(), found.end(), access.expected.begin());
        if (now == found.end()) continue;
        return fmt::format("flow {} finds {} instead of {} in object {}", int(flow.stamp / 2) - 1,
                           *now, *wanted, access.object);
      }
      return "";
    }

    const dla::MemoryMap* map = nullptr;  // nullptr: each object has memory of its own
    std::map<uint64_t, std::vector<uint32_t>> stamps = {};  // by buffer, or by object without a map
  };

  // Uses up the signals that the flow waits for. Returns false, and takes none, if one is missing.
  static bool TakeSignals(const Flow& flow, Signals& signals) {
    Signals left = signals;
    for (uint8_t other : flow.awaited) {
      if (--left[{other, flow.core}] < 0) return false;
    }
    signals = std::move(left);
    return true;
  }

  // Adds the memory that an operation of the flow reads or writes.
  static void AddAccesses(mlir::Operation& op, Flow& flow) {
    using namespace mlir::zuna::V3_0;  // NOLINT: operations
    if (mlir::isa<SteOp, SteReshapeOp>(op)) {
      AddStore(op, flow.writes);
    } else if (mlir::isa<HsflROp, HsflBOp, HsflMOp>(op)) {
      const uint64_t size = mlir::cast<DramBufferInterface>(op).getBufferSize();
      flow.writes.push_back({GetObjectId(&op), 0, size});
    } else if (mlir::isa<SbldAct1Op, SbldAct2Op, CbldActOp, CbldWtOp, CfldBnOp, FusedConcatOp>(
                   op)) {
      for (mlir::Value operand : op.getOperands()) {
        const bool isTensor = mlir::isa<mlir::qir::ShapeType>(operand.getType());
        if (isTensor && operand.getParentBlock() != op.getBlock()) AddTensor(operand, flow.reads);
      }
    }
  }

  // Adds the memory of all pixels. Those that lie side by side become a single access.
  // `getOffset(n, h, w)` returns how many elements a pixel lies behind the first one.
  template <typename GetOffset>
  static void AddPixels(const mlir::zuna::V3_0::BufferPitch& pitch, const qir::Dimensions& extents,
                        GetOffset getOffset, std::vector<Access>& accesses) {
    const uint64_t object = mlir::zuna::V3_0::GetObjectId(pitch.value.getDefiningOp());
    const uint64_t size = extents[3] * pitch.elemBytes;
    for (int64_t n = 0; n < extents[0]; ++n) {
      for (int64_t h = 0; h < extents[1]; ++h) {
        for (int64_t w = 0; w < extents[2]; ++w) {
          const uint64_t begin = (pitch.base + getOffset(n, h, w)) * pitch.elemBytes;
          Access* const last = accesses.empty() ? nullptr : &accesses.back();
          if (last && last->object == object && last->begin + last->size == begin) {
            last->size += size;
          } else {
            accesses.push_back({object, begin, size});
          }
        }
      }
    }
  }

  // Adds the memory of a tensor that is read. Leaves out constants, which no flow writes.
  static void AddTensor(mlir::Value tensor, std::vector<Access>& accesses) {
    using namespace mlir::zuna::V3_0;  // NOLINT: queries
    if (WalkToInterfaceOp(tensor).getMemoryKind() == MemoryKind::kConstant) return;
    BufferPitch pitch;
    GetPitch(tensor, pitch);
    AddPixels(
        pitch, NormalizeTo4D(mlir::qir::GetValueShape(tensor).dims()),
        [&](int64_t n, int64_t h, int64_t w) {
          return n * pitch.pitchN + h * pitch.pitchH + w * pitch.pitchW;
        },
        accesses);
  }

  // Adds what a store writes. FlowMachine::Store and StoreGroups explain the two forms that aren't
  // usual.
  static void AddStore(mlir::Operation& store, std::vector<Access>& accesses) {
    using namespace mlir::zuna::V3_0;  // NOLINT: operations
    BufferPitch pitch;
    GetPitch(store.getResult(0), pitch);
    qir::Dimensions extents = NormalizeTo4D(mlir::qir::GetValueShape(store.getResult(0)).dims());
    NNSize spread{1, 1};
    if (auto reshape = mlir::dyn_cast<SteReshapeOp>(store)) {
      const uint64_t elements = reshape.getInputType().getShape().GetNumElements();
      extents[0] = elements / (extents[1] * extents[2] * extents[3]);
    } else if (auto move = store.getOperand(0).getDefiningOp<ConvToSbOp>()) {
      auto conv = move.getInput().getDefiningOp<ConvOp>();
      spread = conv.getMode() == ConvMode::TnpsConv ? conv.getStride() : conv.getDilationRate();
    }
    AddPixels(
        pitch, extents,
        [&](int64_t n, int64_t h, int64_t w) {
          if (mlir::isa<SteReshapeOp>(store)) {
            return n * pitch.pitchNCopy + h * pitch.pitchH + w * pitch.pitchW;
          }
          if (!pitch.interleaved) return n * pitch.pitchN + h * pitch.pitchH + w * pitch.pitchW;
          return h % spread.height * pitch.pitchNCopy + h / spread.height * pitch.pitchH +
                 w % spread.width * pitch.pitchN + w / spread.width * pitch.pitchW;
        },
        accesses);
  }

  std::vector<Flow> flows_;
  Flow outputs_;  // reads the network's outputs, when all flows have ended
};

}  // namespace quiren::test
