#include "host/zuna3/Order.h"

#include <map>
#include <mutex>
#include <optional>
#include <unordered_set>

#include "host/zuna3/KeptTiles.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {

void Progress::AddStores(uint32_t core, uint32_t last) {
  if (stores_.size() <= core) stores_.resize(core + 1);
  stores_[core] = std::max(stores_[core], last);
}

void Progress::Add(const Progress& earlier) {
  for (uint32_t core = 0; core < earlier.stores_.size(); ++core) {
    AddStores(core, earlier.stores_[core]);
  }
}

// --- What the cores of a pack share ---

// A load or a store.
struct Order::Access {
  MemoryRegion region;
  uint32_t core, batch;
  uint32_t store;  // the access is certainly over when the core has finished this store
};

// The loads or the stores of all cores. An access is forgotten when a later store has overwritten
// its memory: whoever waits for this store also comes after the access.
class Order::Accesses {
 public:
  void Add(const Access& access) {
    const MemoryRegion& region = access.region;
    longest_ = std::max(longest_, region.GetEnd() - region.GetBegin());
    accesses_.emplace(region.GetBegin(), access);
  }

  // Returns an access for which isOver(access) is false, and that has a byte in common with
  // `region`, or nullptr if there is none.
  template <class F>
  const Access* FindConflict(const MemoryRegion& region, F isOver) const {
    const auto end = accesses_.lower_bound(region.GetEnd());
    for (auto i = accesses_.lower_bound(region.GetBegin() - longest_); i != end; ++i) {
      if (!isOver(i->second) && i->second.region.Overlaps(region)) return &i->second;
    }
    return nullptr;
  }

  // Forgets all accesses that have a byte in common with `region`.
  void Forget(const MemoryRegion& region) {
    const auto end = accesses_.lower_bound(region.GetEnd());
    for (auto i = accesses_.lower_bound(region.GetBegin() - longest_); i != end;) {
      i = i->second.region.Overlaps(region) ? accesses_.erase(i) : std::next(i);
    }
  }

 private:
  std::multimap<int64_t, Access> accesses_;  // by the beginning of their region
  int64_t longest_ = 0;                      // the length of the longest region
};

struct Order::Pack {
  uint32_t cores = 0, finishedCores = 0;
  uint64_t hash = 0;                    // of the commands of all cores
  std::optional<bool> hasPassedBefore;  // what HasPassedBefore returns, once it was called
  Accesses loads, stores;
  Accesses edges;  // where HSFL has written edges of tiles
  // The signals of hardware semaphores, by number, that were given and not taken yet. Each one is
  // represented by the point at which it was given.
  std::map<uint32_t, std::deque<Progress>> signals;
  Progress latest;  // all stores so far
};

// Returns the pack of the cores that have these signals. It exists as long as one of them.
std::shared_ptr<Order::Pack> Order::FindPack(const soc::Signals* signals) {
  static std::mutex mutex;  // several packs can run at the same time, each in a thread of its own
  // Never destroyed, since other threads may still use it while the process ends.
  static auto& packs = *new std::map<const soc::Signals*, std::weak_ptr<Pack>>;
  const std::lock_guard lock(mutex);
  std::erase_if(packs, [](const auto& pack) { return pack.second.expired(); });
  std::shared_ptr<Pack> pack = packs[signals].lock();
  if (!pack) packs[signals] = pack = std::make_shared<Pack>();
  return pack;
}

// The field of STE's commands that gives a loader a signal, and the field of the loader's commands
// that takes it.
struct Order::SignalFields {
  AnyField given, taken;
};
const Order::SignalFields Order::kSignals[] = {
    {STE_CFG::wakeup_ste_cfld, CFLD_CFG::wait_ste_cfld},          // kTables
    {STE_CFG::wakeup_ste_sbld, SBLD_CFG::wait_ste_sbld},          // kTensors
    {STE_CFG::wakeup_ste_cbld_act, CBLD_CFG::wait_ste_cbld_act},  // kInputs
    {STE_CFG::wakeup_ste_cbld_wt, CBLD_CFG::wait_ste_cbld_wt}};   // kFilters

namespace {

// Remembers packs whose cores have executed their commands without an error, by the hashes of these
// commands.
class PassedPacks {
 public:
  // Returns the only object. It is never destroyed, since other threads may still use it while the
  // process ends.
  static PassedPacks& Get() {
    static PassedPacks& passedPacks = *new PassedPacks;
    return passedPacks;
  }

  bool Contains(uint64_t hash) {
    const std::lock_guard lock(mutex_);
    return hashes_.contains(hash);
  }
  void Add(uint64_t hash) {
    constexpr size_t kMaxHashes = 10'000;
    const std::lock_guard lock(mutex_);
    if (hashes_.size() == kMaxHashes) hashes_.clear();
    hashes_.insert(hash);
  }

 private:
  std::mutex mutex_;
  std::unordered_set<uint64_t> hashes_;
};

uint64_t GetHash(std::span<const uint32_t> stream) {
  return std::hash<std::string_view>()(
      {reinterpret_cast<const char*>(stream.data()), stream.size_bytes()});
}

}  // namespace

Order::Order(const soc::Memory& memory, const soc::Signals* signals,
             std::span<const uint32_t> stream)
    : memory_(memory), pack_(FindPack(signals)), core_(pack_->cores++), start_(pack_->latest) {
  // Any large odd number does: it lets the order of the cores matter.
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
  pack_->hash = pack_->hash * kFactor + GetHash(stream);
}

bool Order::HasPassedBefore() const {
  if (!pack_->hasPassedBefore) pack_->hasPassedBefore = PassedPacks::Get().Contains(pack_->hash);
  return *pack_->hasPassedBefore;
}

void Order::Finish() {
  for (size_t loader = 0; loader < kLoaders; ++loader) {
    const auto& [given, taken] = kSignals[loader];
    if (signals_[loader].empty()) continue;
    zuna3::Refuse(given, /*value=*/1,
                  fmt::format("{} more are given than {} takes", signals_[loader].size(),
                              InfoOf(CommandOf(taken)).name));
  }
  ++pack_->finishedCores;
  if (pack_->finishedCores == pack_->cores) PassedPacks::Get().Add(pack_->hash);
}

// --- The packets of each engine ---

void Order::CheckBatch(std::span<const Step> batch) {
  const Packet* flow = nullptr;
  for (const Step& step : batch) {
    const Packet& packet = *step.packet;
    batch_ = packet.batch;
    switch (packet.engine) {
      case Engine::CFG:
        flow = &packet;
        break;
      case Engine::CTRL:
        TakeSignals(packet);
        break;
      case Engine::CFLD:
        Begin(kTables, packet);
        LoadTables(packet);
        break;
      case Engine::SBLD:
        Begin(kTensors, packet);
        LoadTensors(packet, *flow, batch);
        break;
      case Engine::CBLD:
        Begin(kInputs, packet);
        Begin(kFilters, packet);
        break;
      case Engine::CONV:
        LoadConvolution(step, *flow);
        break;
      case Engine::HSFL:
        KeepEdges(step, *flow);
        break;
      case Engine::STE:
        Store(step);
        break;
      default:  // the other engines don't access tensors in memory
        break;
    }
  }

  // The batch's loads are over when its last store is finished.
  for (const MemoryRegion& region : loadsOfBatch_) {
    pack_->loads.Add({region, core_, batch_, stores_});
  }
  loadsOfBatch_.clear();
}

// Lets the core wait for the hardware semaphores that the packet names.
void Order::TakeSignals(const Packet& packet) {
  for (const Command& command : packet.commands) {
    if (command.info->id != CommandId::WAIT_VID) continue;
    for (const AnyField field :
         {WAIT_VID::mrv_id_0, WAIT_VID::mrv_id_1, WAIT_VID::mrv_id_2, WAIT_VID::mrv_id_3,
          WAIT_VID::mrv_id_4, WAIT_VID::mrv_id_5, WAIT_VID::mrv_id_6, WAIT_VID::mrv_id_7}) {
      const auto number = static_cast<uint32_t>(command.Get(field));
      if (number == kNoSignal) continue;
      std::deque<Progress>& signals = pack_->signals[number];
      if (signals.empty()) {
        // Another accelerator has given the signal, such as EDMA. It can have waited for any core,
        // and stored tensors where HSFL had written edges.
        start_.Add(pack_->latest);
        pack_->edges = {};
      } else {
        start_.Add(signals.front());
        signals.pop_front();
      }
    }
  }
}

void Order::LoadTables(const Packet& packet) {
  // The network can only compute the table for an element-wise operation. All other tables are
  // constants.
  const int64_t value = packet.Get(CFLD_BN::mul_addr);
  if (value == 0) return;
  const auto format = static_cast<DataFormat>(packet.Get(CFLD_CFG::ewe_i_data_format));
  const bool hasBytes = format == DataFormat::kSymmetric8 || format == DataFormat::kAsymmetric8;
  const uint32_t channels = packet.Get(CFLD_CFG::bn_1ch_en) ? 1 : GetNumber(packet, CFLD_CFG::oc);
  const FieldAddress address(memory_, CFLD_BN::mul_addr, value);
  CheckLoad(address, MemoryRegion(address, uint64_t{channels} * (hasBytes ? 1 : 2)),
            startsOfLoaders_[kTables]);
}

void Order::LoadTensors(const Packet& packet, const Packet& flow, std::span<const Step> batch) {
  const Progress& start = startsOfLoaders_[kTensors];
  if (packet.Find(CommandId::SBLD_ACT1)) {
    const auto place = GetFirstPlace(packet, flow, memory_);
    CheckLoad(place.address, MemoryRegion(place), start);
  }
  if (packet.Find(CommandId::SBLD_ACT2)) {
    // The step that uses the second tensor tells its type and extents.
    const auto user = std::ranges::find(batch, &packet, &Step::loader);
    if (user == batch.end()) return;
    const bool hasTypeOfResult =
        ActivatesOperand(*user->packet) && user->packet->Get(EWE_CFG::type_conv_in_acti);
    const auto place =
        GetSecondPlace(packet, memory_, (hasTypeOfResult ? user->result : user->input)->type,
                       user->input->GetExtents(),
                       static_cast<Broadcast>(user->packet->Get(EWE_CFG::broadcast_mode)));
    CheckLoad(place.address, MemoryRegion(place), start);
  }
}

void Order::LoadConvolution(const Step& step, const Packet& flow) {
  const Packet packet = Join(Join(*step.packet, *step.loader), flow);

  // The input comes from the share buffer, from memory, or from both.
  const bool comesFromBoth = packet.Get(CBLD_CFG::fuse_concat_en) != 0;
  if (!step.buffered || comesFromBoth) {
    const Extents buffered = step.buffered ? step.buffered->GetExtents() : Extents();
    const auto place = GetConvolutionPlace(packet, memory_, step.buffered ? &buffered : nullptr);
    CheckLoad(place.address, MemoryRegion(place), startsOfLoaders_[kInputs]);
  }

  const FieldAddress filter(memory_, CBLD_WT::wt_baddr, packet.Get(CBLD_WT::wt_baddr));
  CheckLoad(filter, MemoryRegion(filter, GetFilterSize(packet)), startsOfLoaders_[kFilters]);
}

void Order::KeepEdges(const Step& step, const Packet& flow) {
  for (const auto& buffer : GetRingBuffers(flow, *step.packet, *step.input, memory_)) {
    const MemoryRegion region(buffer);
    CheckStore(buffer.address, region);
    // The batch is computed tile by tile. So HSFL would overwrite what STE has stored of earlier
    // tiles.
    const auto isOfOtherBatch = [&](const Access& store) {
      return store.core != core_ || store.batch != batch_;
    };
    if (pack_->stores.FindConflict(region, isOfOtherBatch)) {
      buffer.address.Refuse("the batch stores its result there");
    }
    // CBLD loads the edges for later tiles, until the end of the batch.
    loadsOfBatch_.push_back(region);
    pack_->edges.Add({region, core_, batch_, stores_});
  }
}

void Order::Store(const Step& step) {
  const Packet& packet = *step.packet;
  const TiledTensor& tensor = *step.input;
  std::vector<MemoryRegion> regions;
  for (const auto& place :
       GetStoredPlaces(packet, memory_, tensor.interleaving, tensor.type, tensor.GetExtents())) {
    CheckStore(place.address, regions.emplace_back(place));
  }
  ++stores_;
  for (const MemoryRegion& region : regions) {
    pack_->loads.Forget(region);
    pack_->stores.Forget(region);
    pack_->edges.Forget(region);
  }
  for (const MemoryRegion& region : regions) {
    pack_->stores.Add({region, core_, batch_, stores_});
  }

  // A store ends after the loads before it have begun, since it needs what they load.
  endOfStore_.Add(start_);
  for (const Progress& start : startsOfLoaders_) endOfStore_.Add(start);
  endOfStore_.AddStores(core_, stores_);
  pack_->latest.Add(endOfStore_);

  // Give the signals that the packet asks for.
  for (size_t loader = 0; loader < kLoaders; ++loader) {
    if (packet.Get(kSignals[loader].given)) signals_[loader].push_back(endOfStore_);
  }
  for (const AnyField field :
       {STE_CFG::wakeup_ste_mrv_id_0, STE_CFG::wakeup_ste_mrv_id_1, STE_CFG::wakeup_ste_mrv_id_2,
        STE_CFG::wakeup_ste_mrv_id_3, STE_CFG::wakeup_ste_mrv_id_4, STE_CFG::wakeup_ste_mrv_id_5,
        STE_CFG::wakeup_ste_mrv_id_6, STE_CFG::wakeup_ste_mrv_id_7}) {
    const uint32_t number = GetNumber(packet, field);
    if (number != kNoSignal) pack_->signals[number].push_back(endOfStore_);
  }
}

// --- The checks ---

void Order::Begin(Loader loader, const Packet& packet) {
  Progress& start = startsOfLoaders_[loader];
  start.Add(start_);
  const AnyField field = kSignals[loader].taken;
  if (packet.Get(field) == 0) return;
  if (signals_[loader].empty()) zuna3::Refuse(packet, field, "no store before gives this signal");
  start.Add(signals_[loader].front());
  signals_[loader].pop_front();
}

void Order::CheckLoad(const zuna::Address& address, const MemoryRegion& region,
                      const Progress& start) {
  const Access* const store = pack_->stores.FindConflict(
      region, [&](const Access& access) { return start.HasFinished(access.core, access.store); });
  if (store) address.Refuse(Describe(*store));
  const Access* const edges =
      pack_->edges.FindConflict(region, /*isOver=*/[](const Access&) { return false; });
  if (edges) {
    address.Refuse(fmt::format("HSFL has written edges of tiles there in batch {}", edges->batch));
  }
  loadsOfBatch_.push_back(region);
}

void Order::CheckStore(const zuna::Address& address, const MemoryRegion& region) const {
  for (const MemoryRegion& load : loadsOfBatch_) {
    if (load.Overlaps(region)) address.Refuse("the batch still loads from there");
  }
  // A core's stores come one after the other, and after the loads of earlier batches.
  const auto isOver = [&](const Access& access) {
    return access.core == core_ || start_.HasFinished(access.core, access.store);
  };
  if (const Access* load = pack_->loads.FindConflict(region, isOver))
    address.Refuse(Describe(*load));
  if (const Access* store = pack_->stores.FindConflict(region, isOver))
    address.Refuse(Describe(*store));
}

std::string Order::Describe(const Access& other) const {
  if (other.core != core_) {
    return fmt::format("batch {} of another core can use it at the same time", other.batch);
  }
  if (other.batch == batch_) return "the batch has just stored there, and doesn't wait for that";
  return fmt::format("batch {} stores there, and nothing waits for that", other.batch);
}

}  // namespace quiren::host::zuna3
