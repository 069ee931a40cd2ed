#include <random>
#include <set>

#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::test {
namespace {

using mlir::Operation;
using mlir::StringRef;
using mlir::Value;

// The channels on which the store engine (STE) signals to loaders that it has stored a tensor.
constexpr Channel kChannels[] = {annotations::ste_sbld, annotations::ste_cbld_act,
                                 annotations::ste_cbld_wt, annotations::ste_cfld};

// Annotates the operations of the flows with the signals that they give, and those for which they
// wait.
void Analyze(const std::vector<mlir::Block*>& flows) {
  DependencyAnalysis analysis;
  for (mlir::Block* flow : flows) {
    for (Operation& op : *flow) {
      if (auto interface = mlir::dyn_cast<DependencyInterface>(op)) {
        interface.analyzeDependency(analysis);
      }
    }
  }
}

// Simulates three loaders and the store engine, each of which executes its commands in their order.
// The loaders only wait for the signals with which Analyze has annotated them. The store engine
// waits until the loaders have loaded everything for its flow.
class Engines {
 public:
  // `parts` has the stored tensors that a merged one consists of.
  Engines(const std::vector<mlir::Block*>& flows,
          const mlir::DenseMap<Value, std::vector<Value>>& parts)
      : parts_(parts) {
    for (mlir::Block* flow : flows) {
      for (Operation& op : *flow) {
        if (mlir::isa<SbldCfgOp, CbldCfgOp, CfldCfgOp>(op)) AddLoader(op);
      }
      // The store is done after all loads of its flow, and of the flows before.
      for (auto op : flow->getOps<SteOp>()) {
        stores_.push_back({op, {loaders_[0].size(), loaders_[1].size(), loaders_[2].size()}});
      }
    }
  }

  // Returns what goes wrong, or an empty string. Either the loaders run ahead as far as signals let
  // them, or the store engine does.
  std::string Run(bool loadersFirst) {
    while (true) {
      if (!loadersFirst && Store()) continue;
      if (Load()) continue;
      if (!error_.empty()) return error_;
      if (!loadersFirst || !Store()) break;
    }
    const bool isDone = numStored_ == stores_.size() &&
                        loaders_[0].size() + loaders_[1].size() + loaders_[2].size() ==
                            done_[0] + done_[1] + done_[2];
    return !error_.empty() ? error_ : isDone ? "" : "an engine waits for ever";
  }

 private:
  struct StoreCommand {
    Operation* op;
    std::array<size_t, 3> loaders;  // how many commands each loader must have done before
  };

  void AddLoader(Operation& cfg) {
    loaders_[mlir::isa<SbldCfgOp>(cfg) ? 0 : mlir::isa<CbldCfgOp>(cfg) ? 1 : 2].push_back(&cfg);
  }

  // Returns whether the loader's command waits for a signal of this channel.
  bool Waits(Operation* cfg, const Channel& channel) const {
    const auto isMarked = [&](Operation* op) { return GetIntAttr(op, channel.wait) != 0; };
    return isMarked(cfg) || llvm::any_of(cfg->getUsers(), isMarked);
  }

  // Executes the next command of the first loader that needn't wait. Returns false if all have to
  // wait or are done, and after an error.
  bool Load() {
    for (size_t i = 0; i < loaders_.size(); ++i) {
      if (done_[i] == loaders_[i].size()) continue;
      Operation* const cfg = loaders_[i][done_[i]];
      const auto lacksSignal = [&](const Channel& c) { return Waits(cfg, c) && signals_[c] == 0; };
      if (llvm::any_of(kChannels, lacksSignal)) continue;
      for (const Channel& channel : kChannels) signals_[channel] -= Waits(cfg, channel);
      // Check that all tensors that this command loads have been stored.
      for (Operation* user : cfg->getUsers()) {
        const auto found = parts_.find(user->getOperand(1));
        if (found == parts_.end()) {
          Check(user->getOperand(1), cfg);
        } else {
          for (Value part : found->second) Check(part, cfg);
        }
      }
      ++done_[i];
      return error_.empty();
    }
    return false;
  }

  // Sets the error if the tensor isn't stored yet.
  void Check(Value tensor, Operation* reader) {
    Operation* const store = tensor.getDefiningOp();
    // Results of the same flow reach their readers on the chip.
    if (!mlir::isa<SteOp>(store) || store->getBlock() == reader->getBlock()) return;
    if (!stored_.contains(store)) error_ = "a tensor is read too early";
  }

  // Executes the store engine's next command. Returns false if it has to wait or is done, and after
  // an error.
  bool Store() {
    if (numStored_ == stores_.size()) return false;
    const auto& [op, needed] = stores_[numStored_];
    for (size_t i = 0; i < needed.size(); ++i) {
      if (done_[i] < needed[i]) return false;
    }
    for (const Channel& channel : kChannels) {
      signals_[channel] += GetIntAttr(op, channel.wakeup);
      if (signals_[channel] > kMostSignals) error_ = "a channel overflows";
    }
    stored_.insert(op);
    ++numStored_;
    return error_.empty();
  }

  static constexpr int kMostSignals = 15;  // that a channel can hold

  const mlir::DenseMap<Value, std::vector<Value>>& parts_;
  std::array<std::vector<Operation*>, 3> loaders_;  // the commands of each loader
  std::array<size_t, 3> done_ = {};                 // how many of them have been executed
  std::vector<StoreCommand> stores_;
  size_t numStored_ = 0;
  std::set<Operation*> stored_;
  std::map<Channel, int> signals_;  // that have been given, but nobody has taken yet
  std::string error_;
};

// A network of up to 60 random layers. `seed` decides which ones.
class RandomNetwork : public ZunaFlowModule {
 public:
  explicit RandomNetwork(uint32_t seed) : ZunaFlowModule(qir::DataType::Int8), random_(seed) {
    // Layers read one of the last `reach` tensors. Of ten flows, about `joined` are appended to the
    // flow before them. Half of the networks begin with `fan` layers that all read the input, and
    // then have layers that read the results of these in order.
    const uint32_t reach = Draw(1, 40), joined = Draw(0, 4), fan = Draw(0, 1) * Draw(10, 30);
    const uint32_t kinds = Draw(0, 6);  // the last case of the switch below that can occur
    tensors_.push_back(AddInput({1, 4, 4, 16}));
    for (uint32_t i = Draw(2, 60); i > 0; --i) {
      const auto pick = [&] {
        if (tensors_.size() <= fan) return tensors_.front();
        if (tensors_.size() <= 2 * fan) return tensors_[tensors_.size() - fan];
        return tensors_[tensors_.size() - Draw(1, std::min<uint32_t>(reach, tensors_.size()))];
      };
      const Value input = pick();
      switch (Draw(0, kinds)) {
        case 0:
          tensors_.push_back(Add(input, pick()));
          break;
        case 1:
          tensors_.push_back(Scale(input, pick()));
          break;
        case 2:
          tensors_.push_back(Activate(input));
          break;
        case 3:
          tensors_.push_back(Merge(input, pick()));
          break;
        case 4:  // the network computes the filter
          tensors_.push_back(
              Convolve(input, /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/16));
          FindLast<CbldWtOp>()->setOperand(1, pick());
          break;
        default:
          tensors_.push_back(
              Convolve(input, /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/16));
      }
    }
    for (size_t i = flows.size(); i-- > 1;) {
      if (Draw(0, 9) < joined) Join(i);
    }
  }

  // For each merged tensor, the stored tensors that it consists of.
  mlir::DenseMap<Value, std::vector<Value>> parts;

 private:
  uint32_t Draw(uint32_t low, uint32_t high) {
    return std::uniform_int_distribution(low, high)(random_);
  }
  template <typename Op>
  Op FindLast() {
    return *flows.back()->getOps<Op>().begin();
  }

  // Returns a tensor that both are parts of, or `first` if one of them can't be merged: it has to
  // be stored by itself, and can be a part of one tensor only.
  Value Merge(Value first, Value second) {
    const auto isWhole = [&](Value value) {
      return value.getDefiningOp<SteOp>() && merged_.insert(value.getAsOpaquePointer()).second;
    };
    if (first == second || !isWhole(first) || !isWhole(second)) return first;
    builder.setInsertionPointToStart(&function.getBody().back());
    const Value whole =
        Create<TensorMergeOp>(GetType({1, 4, 8, 16}), mlir::ValueRange{first, second});
    parts[whole] = {first, second};
    return whole;
  }

  // Appends flow `i` to the one before it.
  void Join(size_t i) {
    flows[i]->getTerminator()->erase();
    flows[i - 1]->getOperations().splice(std::prev(flows[i - 1]->end()), flows[i]->getOperations());
    flows.erase(flows.begin() + i);
  }

  std::mt19937 random_;
  std::vector<Value> tensors_;
  std::set<void*> merged_;
};

// Simulates the engines for random networks, once with loaders that run ahead as far as signals let
// them, and once with a store engine that does. The environment variable QUIREN_TEST_ROUNDS says
// how many networks there are.
TEST(DependencyAnalysis, EnginesNeverReadTooEarlyNorWaitForEver) {
  const char* rounds = getenv("QUIREN_TEST_ROUNDS");
  for (int seed = 0, end = rounds ? atoi(rounds) : 1000; seed < end; ++seed) {
    RandomNetwork network(seed);
    Analyze(network.flows);
    for (const bool loadersFirst : {true, false}) {
      ASSERT_EQ(Engines(network.flows, network.parts).Run(loadersFirst), "") << "seed " << seed;
    }
  }
}

// Returns the first operation of class Op in the flow.
template <typename Op>
Op FindIn(mlir::Block* flow) {
  return *flow->getOps<Op>().begin();
}

// The loader of the share buffer, SBLD, reads `x` for the sum and for the pool. For the sum it also
// reads `y`, which is stored after `x`. When it has waited for `y`, it needs no signal for `x`.
// (The second convolution reads `x`, too, but by another loader, which has its own channel.)
TEST(DependencyAnalysis, OneWaitIsEnoughForAllStoresBefore) {
  ZunaFlowModule network(qir::DataType::Int8);
  const Value x = network.Convolve(network.AddInput({1, 4, 4, 16}), /*kernel=*/1, /*stride=*/1,
                                   /*padding=*/0, /*outputs=*/16);
  const Value y = network.Convolve(x, /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/16);
  network.Add(x, y);                            // flow 2
  network.Pool(x, /*kernel=*/2, /*stride=*/2);  // flow 3
  Analyze(network.flows);

  // Only the store of `y` gives a signal to SBLD, and only the sum waits for it.
  EXPECT_FALSE(x.getDefiningOp()->hasAttr(annotations::ste_sbld.wakeup));
  EXPECT_TRUE(y.getDefiningOp()->hasAttr(annotations::ste_sbld.wakeup));
  EXPECT_TRUE(FindIn<SbldCfgOp>(network.flows[2])->hasAttr(annotations::ste_sbld.wait));
  EXPECT_FALSE(FindIn<SbldCfgOp>(network.flows[3])->hasAttr(annotations::ste_sbld.wait));
}

// Flow 0 computes the mean of each channel, and flow 1 multiplies the channels by these means. The
// means are then a table, so CFLD, the loader of tables, must wait until they are stored.
TEST(DependencyAnalysis, TablesCanBeComputedByTheNetwork) {
  ZunaFlowModule network(qir::DataType::Int8);
  const Value x = network.AddInput({1, 4, 4, 16});
  const Value mean = network.Pool(x, /*kernel=*/4, /*stride=*/0);  // over the whole image
  network.Scale(x, mean);
  Analyze(network.flows);
  EXPECT_TRUE(mean.getDefiningOp()->hasAttr(annotations::ste_cfld.wakeup));
  EXPECT_TRUE(FindIn<CfldCfgOp>(network.flows[1])->hasAttr(annotations::ste_cfld.wait));
}

// A flow has several pairs of operations. In each pair, one operation (in `waiters`) could wait for
// a signal of the other one (in `wakers`). Where a single signal is enough for all pairs, or where
// there are too many pairs for a signal each, the last waker gives the only signal, and the first
// waiter waits for it.
TEST(DependencyAnalysis, OperationsOfAFlowOnlyWaitWhereTheyMust) {
  const struct {
    Channel channel;
    int pairs;
    bool reloads;                      // tables are loaded again for each tile
    std::vector<int> waiting, waking;  // the pairs whose operations wait and wake in the end
    int count;                         // the channel's annotation "_Count"; 0: it has none
  } cases[] = {
      // Tables that are loaded only once need a single signal, but one each if they are reloaded.
      {annotations::ewe_cfld_const, 3, false, {0}, {2}, 1},
      {annotations::ewe_cfld_const, 3, true, {0, 1, 2}, {0, 1, 2}, 3},
      // Lookup tables have a signal each, even if they are loaded only once.
      {annotations::ewe_cfld_lut, 2, false, {0, 1}, {0, 1}, 2},
      // A flow can have up to 7 signals on this channel.
      {annotations::sbld_hsfl_r, 8, false, {0}, {7}, 1},
      // A flow can have up to 12 signals on this channel.
      {annotations::hsfl_r_sbld, 3, false, {0, 1, 2}, {0, 1, 2}, 0},
      {annotations::hsfl_r_sbld, 13, false, {0}, {12}, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(fmt::format("{} {}", c.channel.name.str(), c.pairs));
    ZunaFlowModule network(qir::DataType::Int8);
    const Value input = network.AddInput({1, 4, 4, 16});
    network.Activate(input);
    auto flow = FindIn<FlowIndicatorOp>(network.flows[0]);
    if (c.reloads) flow->setAttr(annotations::UseConstReload, network.builder.getUnitAttr());
    DependencyAnalysis analysis;
    std::vector<Operation*> waiters, wakers;
    std::vector<Value> values;

    // On release channels, a waiter waits until the waker has read old data, which the waiter will
    // overwrite. On the others, it waits until the waker has written new data. Only release
    // channels have a count.
    const bool isRelease = c.count != 0;
    for (int i = 0; i < c.pairs; ++i) {
      waiters.push_back(network.Create<SbldCfgOp>());
      wakers.push_back(network.Create<SbldCfgOp>());
      values.push_back(waiters.back()->getResult(0));
      if (isRelease) {
        analysis.OpenReleaseChannel(waiters.back(), values.back(), c.channel);
      } else {
        analysis.OpenWakeChannel(wakers.back(), values.back(), c.channel);
      }
    }
    for (int i = 0; i < c.pairs; ++i) {
      if (isRelease) {
        analysis.CloseReleaseChannel(wakers[i], values[i], c.channel);
      } else {
        analysis.CloseWakeChannel(waiters[i], values[i], c.channel);
      }
    }
    analysis.EndFlow(flow);

    // Returns the numbers of the pairs whose operation has the annotation `mark`.
    const auto getMarked = [&](const std::vector<Operation*>& operations,
                               const IntegerAnnotation& mark) {
      std::vector<int> marked;
      for (int i = 0; i < c.pairs; ++i) {
        if (operations[i]->hasAttr(mark)) marked.push_back(i);
      }
      return marked;
    };
    EXPECT_EQ(getMarked(waiters, c.channel.wait), c.waiting);
    EXPECT_EQ(getMarked(wakers, c.channel.wakeup), c.waking);
    EXPECT_EQ(GetIntAttr(waiters[0], c.channel.count), c.count);
  }
}

}  // namespace
}  // namespace quiren::test
