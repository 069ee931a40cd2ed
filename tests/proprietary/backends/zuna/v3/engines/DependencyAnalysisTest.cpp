#include <random>
#include <set>

#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::test {
namespace {

using mlir::Operation;
using mlir::StringRef;
using mlir::Value;

constexpr Channel kChannels[] = {notes::ste_sbld, notes::ste_cbld_act, notes::ste_cbld_wt,
                                 notes::ste_cfld};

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

// Three loaders and the store engine go through their commands side by side, each in its order.
// Nothing else holds them up than signals, and that a result needs what it is made of.
class Engines {
 public:
  // `parts` has the stores of tensors that consist of several.
  Engines(const std::vector<mlir::Block*>& flows,
          const mlir::DenseMap<Value, std::vector<Value>>& parts)
      : parts_(parts) {
    for (mlir::Block* flow : flows) {
      for (Operation& op : *flow) {
        if (mlir::isa<SbldCfgOp, CbldCfgOp, CfldCfgOp>(op)) AddLoader(op);
      }
      // The engines go through a flow tile by tile: it stores when all is loaded.
      for (auto op : flow->getOps<SteOp>()) {
        stores_.push_back({op, {loaders_[0].size(), loaders_[1].size(), loaders_[2].size()}});
      }
    }
  }

  // What goes wrong, or nothing.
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
    return !error_.empty() ? error_ : isDone ? "" : "somebody waits for ever";
  }

 private:
  struct Store_ {
    Operation* op;
    std::array<size_t, 3> loaders;  // so many commands of each must be done before
  };

  void AddLoader(Operation& cfg) {
    loaders_[mlir::isa<SbldCfgOp>(cfg) ? 0 : mlir::isa<CbldCfgOp>(cfg) ? 1 : 2].push_back(&cfg);
  }

  bool Waits(Operation* cfg, const Channel& channel) const {
    const auto isMarked = [&](Operation* op) { return GetIntAttr(op, channel.wait) != 0; };
    return isMarked(cfg) || llvm::any_of(cfg->getUsers(), isMarked);
  }

  bool Load() {
    for (size_t i = 0; i < loaders_.size(); ++i) {
      if (done_[i] == loaders_[i].size()) continue;
      Operation* const cfg = loaders_[i][done_[i]];
      const auto lacksSignal = [&](const Channel& c) { return Waits(cfg, c) && signals_[c] == 0; };
      if (llvm::any_of(kChannels, lacksSignal)) continue;
      for (const Channel& channel : kChannels) signals_[channel] -= Waits(cfg, channel);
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
  void Check(Value tensor, Operation* reader) {
    Operation* const store = tensor.getDefiningOp();
    // What the same flow stores is handed on inside of the chip.
    if (!mlir::isa<SteOp>(store) || store->getBlock() == reader->getBlock()) return;
    if (!stored_.contains(store)) error_ = "a tensor is read too early";
  }

  bool Store() {
    if (numStored_ == stores_.size()) return false;
    const auto& [op, needed] = stores_[numStored_];
    for (size_t i = 0; i < needed.size(); ++i) {
      if (done_[i] < needed[i]) return false;
    }
    for (const Channel& channel : kChannels) {
      signals_[channel] += GetIntAttr(op, channel.wakeup);
      if (signals_[channel] > 15) error_ = "a channel overflows";
    }
    stored_.insert(op);
    ++numStored_;
    return error_.empty();
  }

  const mlir::DenseMap<Value, std::vector<Value>>& parts_;
  std::array<std::vector<Operation*>, 3> loaders_;
  std::array<size_t, 3> done_ = {};
  std::vector<Store_> stores_;
  size_t numStored_ = 0;
  std::set<Operation*> stored_;
  std::map<Channel, int> signals_;
  std::string error_;
};

class RandomNetwork : public ZunaFlowModule {
 public:
  explicit RandomNetwork(uint32_t seed) : ZunaFlowModule(qir::DataType::Int8), random_(seed) {
    // Networks differ in how far back their layers look, and in how many flows are joined.
    // Some first fan out, and read all that came of it in its order.
    const uint32_t reach = Draw(1, 40), joined = Draw(0, 4), fan = Draw(0, 1) * Draw(10, 30);
    const uint32_t kinds = Draw(0, 6);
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
          tensors_.push_back(Convolve(input, 1, 1, 0, 16));
          FindLast<CbldWtOp>()->setOperand(1, pick());
          break;
        default:
          tensors_.push_back(Convolve(input, 1, 1, 0, 16));
      }
    }
    for (size_t i = flows.size(); i-- > 1;) {
      if (Draw(0, 9) < joined) Join(i);
    }
  }

  mlir::DenseMap<Value, std::vector<Value>> parts;

 private:
  uint32_t Draw(uint32_t low, uint32_t high) {
    return std::uniform_int_distribution(low, high)(random_);
  }
  template <typename Op>
  Op FindLast() {
    return *flows.back()->getOps<Op>().begin();
  }

  // Both tensors lie in a third one. A tensor can be a part of one only.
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

  // The flow becomes a part of the one before.
  void Join(size_t i) {
    flows[i]->getTerminator()->erase();
    flows[i - 1]->getOperations().splice(std::prev(flows[i - 1]->end()), flows[i]->getOperations());
    flows.erase(flows.begin() + i);
  }

  std::mt19937 random_;
  std::vector<Value> tensors_;
  std::set<void*> merged_;
};

TEST(DependencyAnalysis, LoadsFindTheirTensors) {
  const char* rounds = getenv("QUIREN_TEST_ROUNDS");
  for (int seed = 0, end = rounds ? atoi(rounds) : 1000; seed < end; ++seed) {
    RandomNetwork network(seed);
    Analyze(network.flows);
    for (const bool loadersFirst : {true, false}) {
      ASSERT_EQ(Engines(network.flows, network.parts).Run(loadersFirst), "") << "seed " << seed;
    }
  }
}

template <typename Op>
Op FindIn(mlir::Block* flow) {
  return *flow->getOps<Op>().begin();
}

TEST(DependencyAnalysis, OneWaitIsEnoughForAllStoresBefore) {
  ZunaFlowModule network(qir::DataType::Int8);
  const Value x = network.Convolve(network.AddInput({1, 4, 4, 16}), 1, 1, 0, 16);
  const Value y = network.Convolve(x, 1, 1, 0, 16);
  network.Add(x, y);
  network.Pool(x, 2, 2);
  Analyze(network.flows);
  EXPECT_FALSE(x.getDefiningOp()->hasAttr(notes::ste_sbld.wakeup));
  EXPECT_TRUE(y.getDefiningOp()->hasAttr(notes::ste_sbld.wakeup));
  EXPECT_TRUE(FindIn<SbldCfgOp>(network.flows[2])->hasAttr(notes::ste_sbld.wait));
  EXPECT_FALSE(FindIn<SbldCfgOp>(network.flows[3])->hasAttr(notes::ste_sbld.wait));
}

TEST(DependencyAnalysis, TablesCanBeComputedByTheNetwork) {
  ZunaFlowModule network(qir::DataType::Int8);
  const Value x = network.AddInput({1, 4, 4, 16});
  const Value mean = network.Pool(x, 4, 0);
  network.Scale(x, mean);
  Analyze(network.flows);
  EXPECT_TRUE(mean.getDefiningOp()->hasAttr(notes::ste_cfld.wakeup));
  EXPECT_TRUE(FindIn<CfldCfgOp>(network.flows[1])->hasAttr(notes::ste_cfld.wait));
}

// Operations that wait and wake within one flow, by position, and how often.
TEST(DependencyAnalysis, SignalsWithinAFlow) {
  const struct {
    Channel channel;
    int pairs;
    bool reloads;
    std::vector<int> waiting, waking;
    int count;
  } cases[] = {{notes::ewe_cfld_const, 3, false, {0}, {2}, 1},
               {notes::ewe_cfld_const, 3, true, {0, 1, 2}, {0, 1, 2}, 3},
               {notes::ewe_cfld_lut, 2, false, {0, 1}, {0, 1}, 2},
               {notes::sbld_hsfl_r, 8, false, {0}, {7}, 1},  // more than there are places
               {notes::hsfl_r_sbld, 3, false, {0, 1, 2}, {0, 1, 2}, 0},
               {notes::hsfl_r_sbld, 13, false, {0}, {12}, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(fmt::format("{} {}", c.channel.name.str(), c.pairs));
    ZunaFlowModule network(qir::DataType::Int8);
    const Value input = network.AddInput({1, 4, 4, 16});
    network.Activate(input);
    auto flow = FindIn<FlowIndicatorOp>(network.flows[0]);
    if (c.reloads) flow->setAttr(notes::UseConstReload, network.builder.getUnitAttr());
    DependencyAnalysis analysis;
    std::vector<Operation*> waiters, wakers;
    std::vector<Value> values;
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
    const auto getMarked = [&](const std::vector<Operation*>& operations, const IntegerNote& mark) {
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
