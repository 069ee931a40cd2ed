#include "tests/proprietary/backends/kipu/TileMachine.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cstring>
#include <queue>
#include <random>
#include <unordered_map>

#include "proprietary/backends/kipu/tiles/KernelTiles.h"

namespace quiren::kipu::test {
namespace {

template <typename... Args>
[[noreturn]] void Fail(fmt::format_string<Args...> format, Args&&... args) {
  throw Fault(fmt::format(format, std::forward<Args>(args)...));
}

bool IsEmpty(const Shape& shape) {
  return std::any_of(shape.begin(), shape.end(), [](int32_t extent) { return extent == 0; });
}

// Throws Fault if a shape has another number of dimensions than the tensor of its record.
void CheckRanks(size_t rank, std::initializer_list<Extents> shapes) {
  for (const Extents shape : shapes) {
    if (shape.size() != rank) Fail("[{}] has no {} dimensions", fmt::join(shape, " "), rank);
  }
}

bool IsInside(const Position& position, const Position& extents) {
  return std::equal(position.begin(), position.end(), extents.begin(),
                    [](int32_t index, int32_t extent) { return index >= 0 && index < extent; });
}

// The extents of a border in front of the data and behind it, in each dimension.
struct Margins {
  Position before = {}, after = {};
};
Margins MakeMargins(const Borders& padding, size_t rank) {
  Shape before(rank), after(rank);
  if (!padding.empty() && padding.size() != rank) Fail("borders of {} dimensions", padding.size());
  for (size_t i = 0; i < padding.size(); ++i) std::tie(before[i], after[i]) = padding[i];
  return {MakePosition(before, 0), MakePosition(after, 0)};
}

// Lists for each record those that wait for it.
std::vector<std::vector<uint32_t>> ListFollowers(const Records& records) {
  std::unordered_map<const TileOp*, uint32_t> indices;
  std::vector<std::vector<uint32_t>> followers(records.size());
  for (uint32_t i = 0; i < records.size(); ++i) {
    for (const TileOp* dependency : records[i]->deps) {
      const auto found = indices.find(dependency);
      if (found == indices.end()) Fail("{} waits for what stands behind it", records[i]->name);
      followers[found->second].push_back(i);
    }
    indices.emplace(records[i].get(), i);
  }
  return followers;
}

}  // namespace

Position operator+(const Position& a, const Position& b) {
  return {a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3]};
}
Position operator-(const Position& a, const Position& b) {
  return {a[0] - b[0], a[1] - b[1], a[2] - b[2], a[3] - b[3]};
}

Position MakePosition(const Shape& shape, int32_t missing) {
  Position position;
  if (shape.size() > position.size()) Fail("[{}] has too many dimensions", fmt::join(shape, " "));
  position.fill(missing);
  std::copy(shape.begin(), shape.end(), position.end() - shape.size());
  return position;
}

// Returns which element of the data a border repeats at `position`. Positions count from the
// first element of the data, so those in the border are negative or too large.
Position FindRepeated(uint32_t mode, Position position, const Position& extents) {
  // Returns how far the repeated element is away from the edge of the data. `distance` tells how
  // far the position is away from that edge, on the other side. Both are 0 directly at the edge.
  const auto mirror = [mode](int32_t distance, bool isBefore) {
    switch (mode) {
      case kPadWithEdge:
        return 0;
      case kPadSymmetric:
        return distance;
      case kPadReflected:
        return distance + 1;
      case kPadReflectedStart:
        return isBefore ? distance + 1 : 0;
      case kPadAlternating:
        return 1 - distance % 2;
    }
    Fail("fills in mode {}", mode);
  };
  for (size_t i = 0; i < position.size(); ++i) {
    const int32_t last = extents[i] - 1;
    if (position[i] < 0)
      position[i] = mirror(-1 - position[i], /*isBefore=*/true);
    else if (position[i] > last)
      position[i] = last - mirror(position[i] - last - 1, /*isBefore=*/false);
    if (position[i] < 0 || position[i] > last) Fail("a border repeats more than there is");
  }
  return position;
}

std::vector<uint8_t> Memory::Get(Id handle) const {
  const Region region = regions.at(handle);
  const auto begin = bytes.begin() + region.begin;
  return {begin, begin + region.size};
}

Elements::Elements(Memory& memory, Id handle, const Shape& extents, uint32_t elementBytes)
    : memory_(&memory),
      handle_(handle),
      extents_(MakePosition(extents, 1)),
      elementBytes_(elementBytes) {
  const auto found = memory.regions.find(handle);
  if (found == memory.regions.end()) Fail("{} has no memory", handle);
  region_ = found->second;
}

// Returns where in the machine's memory the element at this position lies. Throws Fault if it
// lies outside of the buffer.
size_t Elements::Find(const Position& position) const {
  size_t index = 0;
  bool isInside = true;
  for (size_t i = 0; i < position.size(); ++i) {
    isInside &= position[i] >= 0 && position[i] < extents_[i];
    index = index * extents_[i] + position[i];
  }
  const size_t offset = index * elementBytes_;
  if (!isInside || offset + elementBytes_ > region_.size) {
    Fail("[{}] lies outside of {}, [{}] in {} bytes", fmt::join(position, " "), handle_,
         fmt::join(extents_, " "), region_.size);
  }
  return region_.begin + offset;
}

uint32_t Elements::Read(const Position& position) const {
  const size_t address = Find(position);
  if (memory_->onAccess) memory_->onAccess(address, elementBytes_, /*isWrite=*/false);
  uint32_t value = 0;
  std::memcpy(&value, &memory_->bytes[address], elementBytes_);
  return value;
}

void Elements::Write(const Position& position, uint32_t value) const {
  const size_t address = Find(position);
  if (memory_->onAccess) memory_->onAccess(address, elementBytes_, /*isWrite=*/true);
  std::memcpy(&memory_->bytes[address], &value, elementBytes_);
}

bool TileView::Box::Contains(const Position& position) const {
  return IsInside(position - begin, end - begin);
}

// Finds out which part of its tensor a tile has, and where in the buffer it lies. Throws Fault
// if the description contradicts itself, or if the tile has a border that isn't at the edge of
// the tensor.
TileView::TileView(Memory& memory, const TileBufferDesc& tile, uint32_t elementBytes)
    : elements_(memory, tile.handle, tile.pitch, elementBytes) {
  const size_t rank = tile.fullShape.size();
  CheckRanks(rank, {tile.bufferShape, tile.pitch, tile.dataOffset, tile.offset});
  const Margins border = MakeMargins(tile.padding, rank);
  tensor_.end = MakePosition(tile.fullShape, 1);
  data_.begin = MakePosition(tile.offset, 0);
  tile_.begin = data_.begin - border.before;
  tile_.end = tile_.begin + MakePosition(tile.bufferShape, 1);
  data_.end = tile_.end - border.after;
  tileInBuffer_ = MakePosition(tile.dataOffset, 0);
  for (size_t i = 0; i < tensor_.end.size(); ++i) {
    const int32_t begin = data_.begin[i], end = data_.end[i], extent = tensor_.end[i];
    if (begin < 0 || end > extent || (border.before[i] != 0 && begin != 0) ||
        (border.after[i] != 0 && end != extent)) {
      Fail("rows {} to {} of {}, with a border of {} and {}", begin, end, extent, border.before[i],
           border.after[i]);
    }
  }
}

TileView::TileView(Memory& memory, Id tensor, const Shape& shape, uint32_t elementBytes)
    : elements_(memory, tensor, shape, elementBytes) {
  tensor_.end = MakePosition(shape, 1);
  data_ = tile_ = tensor_;
}

uint32_t TileView::Read(const Position& position) const {
  if (border && !tensor_.Contains(position)) {
    const bool repeatsData = border->mode >= kPadWithEdge;
    return repeatsData ? Read(FindRepeated(border->mode, position, tensor_.end)) : border->element;
  }
  if (!tile_.Contains(position)) {
    Fail("reads [{}], the tile is [{}] to [{}]", fmt::join(position, " "),
         fmt::join(tile_.begin, " "), fmt::join(tile_.end, " "));
  }
  return elements_.Read(position - tile_.begin + tileInBuffer_);
}

void TileView::Write(const Position& position, uint32_t value) const {
  elements_.Write(position - tile_.begin + tileInBuffer_, value);
}

// Describes a copy, a fill or a kernel with all of its buffers and with the records that it
// waits for, for messages about faults.
std::string ToText(const NetworkInfo& network, const TileOp& record) {
  const auto describe = [](const char* role, const TileBufferDesc& tile) {
    return fmt::format("\n    {} {} {} at {} in {}, from {} of {}, border {}", role, tile.handle,
                       tile.bufferShape, tile.dataOffset, tile.pitch, tile.offset, tile.fullShape,
                       tile.padding);
  };
  std::string text = record.name + ", after";
  for (const TileOp* dependency : record.deps) text += ' ' + dependency->name;
  if (record.kind == TileOp::Kind::kCopy) {
    const auto& copy = static_cast<const DmaCopyOp&>(record);
    text += fmt::format("\n    {} of {} bytes from {} at {} in {} to {} at {} in {}",
                        copy.copyShape, copy.elementBytes, copy.srcHandle, copy.srcOffset,
                        copy.srcPitch, copy.dstHandle, copy.dstOffset, copy.dstPitch);
  } else if (record.kind == TileOp::Kind::kPad) {
    const auto& fill = static_cast<const PadOp&>(record);
    text += fmt::format("\n    {} at {} in {}, {}, border {}", fill.handle, fill.dataOffset,
                        fill.pitch, fill.regionShape, fill.padding);
  } else {
    KernelTiles tiles;
    DescribeTiles(network, static_cast<const KernelOp&>(record), tiles);
    for (const TileBufferDesc& tile : tiles.inputs) text += describe("reads", tile);
    for (const TileBufferDesc& tile : tiles.outputs) text += describe("writes", tile);
  }
  return text + '\n';
}

uint32_t GetElementBytes(const NetworkInfo& network, Id id) {
  const qir::Tensor* tensor = network.GetTensor(id);
  return tensor ? qir::GetDataTypeSize(tensor->shape.type) : 1;
}

size_t GetByteSize(const NetworkInfo& network, Id id) {
  size_t size = GetElementBytes(network, id);
  for (const int32_t extent : network.GetShape(id)) size *= extent;
  return size;
}

// Lays out the memory: L1 and L2 come first, in which requests overlap as planned, then the
// buffers in DRAM, then the inputs, outputs and constants of the graph.
TileMachine::TileMachine(const MemCtrl& memory, const MemoryPlan& plan, Kernel kernel)
    : network_(memory.GetNetwork()), kernel_(std::move(kernel)) {
  size_t end = 0;
  // Reserves `size` bytes behind all others, and returns where they begin.
  const auto take = [&](size_t size) { return std::exchange(end, end + size); };

  const size_t l1 = take(plan.l1Peak), l2 = take(plan.l2Peak);
  std::vector<size_t> begins;
  for (const MemoryPlan::Place& place : plan.places) {
    begins.push_back(place.level == MemoryObject::kL1   ? l1 + place.offset
                     : place.level == MemoryObject::kL2 ? l2 + place.offset
                                                        : take(place.size));
  }
  for (const auto& [id, place] : plan.placeOfRequest) {
    const MemoryRequest& request = memory.GetRequests().at(id);
    memory_.regions[id] = {begins[place] + request.leadingShift, request.size};
  }

  for (uint32_t layer = 0; layer < network_.GetLayerCount(); ++layer) {
    for (const auto* tensors :
         {&network_.GetLayerInputs(layer), &network_.GetLayerOutputs(layer)}) {
      for (const Id id : *tensors) {
        if (network_.IsIntermediate(id) || memory_.regions.count(id) != 0) continue;
        const size_t size = GetByteSize(network_, id);
        memory_.regions[id] = {take(size), size};
      }
    }
  }
  memory_.bytes.resize(end);
}

void TileMachine::FillMemory(uint32_t seed) {
  std::mt19937 random(seed);
  for (uint8_t& byte : memory_.bytes) byte = random();
  for (const auto& [tensor, bytes] : contents_) {
    const Memory::Region region = memory_.regions.at(tensor);
    if (bytes.size() != region.size) Fail("{} has {} bytes", tensor, region.size);
    std::copy(bytes.begin(), bytes.end(), memory_.bytes.begin() + region.begin);
  }
}

// Executes the records in one of the orders that their dependencies allow. Among those that wait
// for nothing any more, the most urgent one is next.
void TileMachine::Run(const Records& records, const std::vector<uint32_t>& urgency, uint32_t seed) {
  FillMemory(seed);
  const auto followers = ListFollowers(records);
  std::vector<size_t> waits(records.size());
  std::priority_queue<std::pair<uint32_t, uint32_t>> ready;  // urgency and index
  for (uint32_t i = 0; i < records.size(); ++i) {
    waits[i] = records[i]->deps.size();
    if (waits[i] == 0) ready.emplace(urgency[i], i);
  }
  while (!ready.empty()) {
    const uint32_t next = ready.top().second;
    ready.pop();
    Execute(*records[next]);
    for (const uint32_t follower : followers[next]) {
      if (--waits[follower] == 0) ready.emplace(urgency[follower], follower);
    }
  }
}

void TileMachine::Run(const Records& records, uint32_t seed) {
  std::vector<uint32_t> urgency(records.size());
  for (uint32_t i = 0; i < urgency.size(); ++i) urgency[i] = urgency.size() - i;
  Run(records, urgency, seed);
}

// Looks for two records that access the same byte, one of them to write it, although neither
// waits for the other. Then the result depends on which one is faster. Returns a sentence about
// the first such case, or an empty text.
std::string TileMachine::FindRace(const Records& records) {
  // `before[i][j]` tells whether record `i` always waits for record `j`, directly or through other
  // records. It is also true if both are the same.
  std::vector<std::vector<bool>> before(records.size(), std::vector<bool>(records.size()));
  const auto followers = ListFollowers(records);
  for (uint32_t i = 0; i < records.size(); ++i) {
    before[i][i] = true;
    for (const uint32_t follower : followers[i]) {
      for (uint32_t j = 0; j <= i; ++j) {
        if (before[i][j]) before[follower][j] = true;
      }
    }
  }

  struct Byte {
    std::vector<uint32_t> readers, writers;
  };
  std::vector<Byte> bytes(memory_.bytes.size());
  std::string race;
  uint32_t current = 0;
  memory_.onAccess = [&](size_t address, uint32_t size, bool isWrite) {
    for (size_t i = address; i < address + size && race.empty(); ++i) {
      const auto compare = [&](const std::vector<uint32_t>& others, const char* what) {
        for (const uint32_t other : others) {
          if (before[current][other]) continue;
          race = fmt::format("{} {} byte {} that {} {}, and doesn't wait for it",
                             records[current]->name, isWrite ? "writes" : "reads", i,
                             records[other]->name, what);
        }
      };
      Byte& byte = bytes[i];
      compare(byte.writers, "writes");
      if (isWrite) compare(byte.readers, "reads");
      std::vector<uint32_t>& list = isWrite ? byte.writers : byte.readers;
      if (list.empty() || list.back() != current) list.push_back(current);
    }
  };
  FillMemory(0);
  try {
    for (; current < records.size(); ++current) Execute(*records[current]);
  } catch (const Fault& fault) {
    if (race.empty()) race = fault.what();
  }
  memory_.onAccess = nullptr;
  return race;
}

// Executes one record. Faults get its name, so that the message tells where they happened.
void TileMachine::Execute(const TileOp& record) {
  try {
    switch (record.kind) {
      case TileOp::Kind::kCopy:
        return Copy(static_cast<const DmaCopyOp&>(record));
      case TileOp::Kind::kKernel:
        return Compute(static_cast<const KernelOp&>(record));
      case TileOp::Kind::kPad:
        return Fill(static_cast<const PadOp&>(record));
    }
  } catch (const Fault& fault) {
    Fail("{}: {}", record.name, fault.what());
  }
}

void TileMachine::Copy(const DmaCopyOp& copy) {
  CheckRanks(copy.copyShape.size(), {copy.srcOffset, copy.srcPitch, copy.dstOffset, copy.dstPitch});
  if (IsEmpty(copy.copyShape)) return;
  const Elements source(memory_, copy.srcHandle, copy.srcPitch, copy.elementBytes);
  const Elements destination(memory_, copy.dstHandle, copy.dstPitch, copy.elementBytes);
  const Position from = MakePosition(copy.srcOffset, 0), to = MakePosition(copy.dstOffset, 0);
  ForEachPosition(MakePosition(copy.copyShape, 1), [&](const Position& position) {
    destination.Write(to + position, source.Read(from + position));
  });
}

// Fills the border around the data in a buffer: with one value, or with elements of the data.
void TileMachine::Fill(const PadOp& fill) {
  const size_t rank = fill.regionShape.size();
  CheckRanks(rank, {fill.dataOffset, fill.pitch});
  const Elements buffer(memory_, fill.handle, fill.pitch, fill.elementBytes);
  const Margins border = MakeMargins(fill.padding, rank);
  const Position extents = MakePosition(fill.regionShape, 1),
                 begin = MakePosition(fill.dataOffset, 0);
  const Position data = extents - border.before - border.after, first = begin + border.before;
  const int32_t element = fill.padMode == kPadWithValue ? fill.padValue : fill.quant.zeroPoints[0];
  const bool repeatsData = fill.padMode >= kPadWithEdge;
  ForEachPosition(extents, [&](const Position& position) {
    const Position place = position - border.before;  // counted from the first element of the data
    if (IsInside(place, data)) return;
    buffer.Write(
        begin + position,
        repeatsData ? buffer.Read(first + FindRepeated(fill.padMode, place, data)) : element);
  });
}

// Runs the kernel of one operation on one tile, after checking that it reads and writes the
// right tensors.
void TileMachine::Compute(const KernelOp& kernel) {
  KernelTiles tiles;
  DescribeTiles(network_, kernel, tiles);
  const auto isEmpty = [](const TileBufferDesc& tile) { return IsEmpty(tile.bufferShape); };
  if (std::any_of(tiles.outputs.begin(), tiles.outputs.end(), isEmpty)) return;  // without a buffer

  const auto makeViews = [&](const std::vector<TileBufferDesc>& described,
                             const std::vector<TensorTile>& ofJob, const std::vector<Id>& tensors) {
    if (described.size() != tensors.size()) Fail("has other tensors");
    std::vector<TileView> views;
    for (size_t i = 0; i < described.size(); ++i) {
      if (ofJob[i].tensor != tensors[i]) Fail("has other tensors");
      if (described[i].fullShape != network_.GetShape(tensors[i]))
        Fail("{} is no such tensor", tensors[i]);
      views.emplace_back(memory_, described[i], GetElementBytes(network_, tensors[i]));
    }
    return views;
  };
  const TileJob& job = *kernel.job;
  kernel_(job.op, makeViews(tiles.inputs, job.inputs, tiles.inputTensors),
          makeViews(tiles.outputs, job.outputs, tiles.outputTensors));
}

}  // namespace quiren::kipu::test
