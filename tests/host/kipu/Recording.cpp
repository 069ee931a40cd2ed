/*
 * Records commands in a batch, turns the batch into the bytes of a pattern, and plays these bytes
 * on memory allocated for the pattern's arguments. Both forms of Copy, and Fill, end in Record,
 * whose event tells whether the command was accepted and lets later commands wait for it. Finish
 * gives the bytes from which a PlayedPattern is made. There, arguments are filled with Set before
 * Play, and results are read with Get afterwards; both find memory by the argument's name.
 */
#include "tests/host/kipu/Recording.h"

#include <algorithm>
#include <cstring>
#include <sstream>
#include <stdexcept>

namespace quiren::host::kipu {

using namespace quiren::kipu;

Recording::Recording(bool isOutOfOrder)
    : config(KIPURuntimeConfig::Create(test::OpenKipu(), 0).value()) {
  const uint64_t properties = isOutOfOrder ? kOutOfOrder : 0;
  config.batch = Own(
      clCreateBatchVYK(config.context.get(), config.device.get(), "a test", &properties, nullptr));
}

Buffer Recording::Create(const std::string& name, uint32_t size, uint64_t flags) {
  return Own(clCreateBufferVYK(config.context.get(), flags, size, nullptr, nullptr, name.c_str()));
}

Buffer Recording::CreateConstant(const Bytes& bytes) {
  Buffer buffer = Create("constant", bytes.size(), kConstantBuffer);
  // The mapping blocks, so the memory can be written as soon as the call returns. Unmapping ends
  // the CPU's access, and has to come before a command reads the constant.
  void* memory =
      clEnqueueMapBuffer(config.queue.get(), buffer.get(), /*blocking=*/1, kMapReadWrite,
                         /*offset=*/0, bytes.size(), /*waitCount=*/0, nullptr, nullptr, nullptr);
  std::memcpy(memory, bytes.data(), bytes.size());
  clEnqueueUnmapMemObject(config.queue.get(), buffer.get(), memory, 0, nullptr, nullptr);
  return buffer;
}

// The region is counted in bytes from the start of the parent: origin 16 and size 8 give the bytes
// 16 to 23.
Buffer Recording::Carve(const Buffer& parent, uint32_t origin, uint32_t size, uint64_t flags,
                        const std::string& name) {
  const BufferRegion region = {origin, size};
  return Own(
      clCreateSubBufferVYK(parent.get(), flags, kCreateByRegion, &region, nullptr, name.c_str()));
}

// The status of the call is dropped. A refused command shows only in `done`, which stays null, so
// that the returned event tests as false.
BatchEvent Recording::Record(uint32_t code, const void* command, const std::vector<Event>& waits) {
  std::vector<ClBatchEvent*> events;
  for (const Event& event : waits) events.push_back(event.get());
  ClBatchEvent* done = nullptr;
  clBatchCopyBufferAdvanceVYK(config.batch.get(), code, command, events.size(),
                              events.empty() ? nullptr : events.data(), &done, nullptr);
  return Own(done);
}

BatchEvent Recording::Copy(const Box& source, const Box& target, std::array<uint32_t, 4> extents,
                           const std::vector<Event>& waits) {
  // The command's arrays begin with the innermost dimension, those of a Box with the outermost one.
  std::ranges::reverse(extents);
  // The command only points to these arrays, so they are local copies that live until Record
  // returns.
  std::array from = source.begin, to = target.begin;
  std::ranges::reverse(from);
  std::ranges::reverse(to);
  CopyRectCommand copy;
  copy.source = source.buffer.get();
  copy.target = target.buffer.get();
  copy.sourceOrigin = from.data();
  copy.targetOrigin = to.data();
  copy.region = extents.data();
  // Pitches are the bytes from one row, slice or block to the next, and come from the whole box,
  // not from the part that is copied. A box with the extents {1, 10, 4, 2} has the pitches 2, 8
  // and 80, so the origin {0, 5, 0, 0} begins at byte 5 * 8 = 40.
  copy.sourceRowPitch = source.extents[3];
  copy.sourceSlicePitch = copy.sourceRowPitch * source.extents[2];
  copy.sourceThirdPitch = copy.sourceSlicePitch * source.extents[1];
  copy.targetRowPitch = target.extents[3];
  copy.targetSlicePitch = copy.targetRowPitch * target.extents[2];
  copy.targetThirdPitch = copy.targetSlicePitch * target.extents[1];
  return Record(kCopyRect, &copy, waits);
}

// Copies from the start of both buffers as many bytes as the smaller one has, as a single row.
BatchEvent Recording::Copy(const Buffer& source, const Buffer& target,
                           const std::vector<Event>& waits) {
  size_t sizes[2] = {};
  clGetMemObjectInfo(source.get(), kBufferSize, sizeof(size_t), &sizes[0], nullptr);
  clGetMemObjectInfo(target.get(), kBufferSize, sizeof(size_t), &sizes[1], nullptr);
  const auto size = static_cast<uint32_t>(std::min(sizes[0], sizes[1]));
  return Copy({source, {1, 1, 1, size}}, {target, {1, 1, 1, size}}, {1, 1, 1, size}, waits);
}

BatchEvent Recording::Fill(const Box& target, std::array<uint32_t, 4> extents, const Bytes& pattern,
                           const std::vector<Event>& waits) {
  // The command's arrays begin with the innermost dimension, those of a Box with the outermost one.
  std::ranges::reverse(extents);
  std::array origin = target.begin;
  std::ranges::reverse(origin);
  FillCommand fill;
  fill.buffer = target.buffer.get();
  fill.origin = origin.data();
  fill.region = extents.data();
  // For the extents {1, 1, 4, 9} the row pitch is 9, so a fill with the origin {0, 0, 1, 2} begins
  // at byte 1 * 9 + 2 = 11.
  fill.rowPitch = target.extents[3];
  fill.slicePitch = fill.rowPitch * target.extents[2];
  fill.thirdPitch = fill.slicePitch * target.extents[1];
  fill.pattern = pattern.data();
  fill.patternSize = pattern.size();
  return Record(kFill, &fill, waits);
}

BatchEvent Recording::SetSemaphores(const Event& event, BatchEventProperty property,
                                    const std::vector<uint32_t>& ids) {
  // Each semaphore gets the count 1, so the ids {3, 5} go with the counts {1, 1}.
  const std::vector<uint32_t> ones(ids.size(), 1);
  const SemaphoreList list = {static_cast<uint32_t>(ids.size()), ones.data(), ids.data()};
  ClBatchEvent* handle = event.get();
  clSetBatchEventPropertyVYK(config.context.get(), config.batch.get(), &handle, property, &list);
  // With a null event, the library stores a new one in `handle`, which needs an owner. The handle
  // of a given event already has one.
  return event ? event : Own(handle);
}

Bytes Recording::Finish() { return test::FinishPattern(config); }

std::string Recording::GetKernels() const {
  return GetText(clGetBatchInfoVYK, config.batch.get(), kBatchKernels).value_or("none");
}

// An entry of memory_ has the same index as its argument, which Find relies on. Without a pattern,
// memory_ stays empty.
PlayedPattern::PlayedPattern(const Bytes& pattern)
    : player_(kipu_player_createInstance()),
      pattern_(kipu_player_createPatternBinary(player_, pattern.data(), pattern.size(), nullptr,
                                               nullptr)) {
  if (!pattern_) return;
  for (const uint32_t size : GetList(kArgumentSizes)) {
    memory_.push_back(cmm_alloc(nullptr, size, 256, 0));
    const uint32_t argument = memory_.size() - 1;
    // The null stays in memory_, so that later entries keep the index of their argument.
    if (!memory_.back()) continue;
    kipu_player_setPatternInfo(pattern_, argument, sizeof(EngineMemoryRecord), memory_.back());
  }
}

PlayedPattern::~PlayedPattern() {
  // The pattern refers to the memory and was made by the player, so it is closed before either of
  // them goes.
  kipu_player_closePatternBinary(pattern_);
  for (EngineMemoryRecord* record : memory_) cmm_free(nullptr, record);
  kipu_player_deleteInstance(player_);
}

std::vector<uint32_t> PlayedPattern::GetList(uint32_t item) const {
  // The first call asks only for the size in bytes, the second one for the values. For example, 12
  // bytes make 3 values.
  uint32_t size = 0;
  kipu_player_getPatternInfo(pattern_, item, 0, nullptr, &size);
  std::vector<uint32_t> values(size / sizeof(uint32_t));
  kipu_player_getPatternInfo(pattern_, item, size, values.data(), nullptr);
  return values;
}

std::vector<std::string> PlayedPattern::GetNames() const {
  uint32_t size = 0;
  kipu_player_getPatternInfo(pattern_, kArgumentNames, 0, nullptr, &size);
  std::string text(size, ' ');
  kipu_player_getPatternInfo(pattern_, kArgumentNames, size, text.data(), nullptr);
  // c_str() ends the text at its first null, which would otherwise become part of the last name.
  // "arena;y" gives two names, and a semicolon at the end adds no empty one.
  std::istringstream stream(text.c_str());
  std::vector<std::string> names;
  for (std::string name; std::getline(stream, name, ';');) names.push_back(name);
  return names;
}

bool PlayedPattern::Play() { return kipu_player_playPattern(pattern_) == 0; }

EngineMemoryRecord* PlayedPattern::Find(const std::string& argument) {
  const std::vector<std::string> names = GetNames();
  // An unknown name gives the index names.size(), for which at() throws if there are as many
  // entries as names.
  const size_t i = std::ranges::find(names, argument) - names.begin();
  return memory_.at(i);
}

// Fewer bytes than the argument has are allowed, and leave the rest of its memory as it was. This
// writes to the memory from the constructor, even if a test has since given the argument another
// buffer.
void PlayedPattern::Set(const std::string& argument, const Bytes& bytes) {
  const EngineMemoryRecord* record = Find(argument);
  if (bytes.size() > record->size) throw std::length_error(argument);
  std::memcpy(reinterpret_cast<void*>(static_cast<uintptr_t>(record->hostAddress)), bytes.data(),
              bytes.size());
  cmm_flush(nullptr, Find(argument));
}

Bytes PlayedPattern::Get(const std::string& argument) {
  EngineMemoryRecord* record = Find(argument);
  // Drops what the CPU may have cached, so that the copy below has what the KIPU wrote.
  cmm_invalidate(nullptr, record);
  const auto* memory =
      reinterpret_cast<const uint8_t*>(static_cast<uintptr_t>(record->hostAddress));
  return Bytes(memory, memory + record->size);
}

}  // namespace quiren::host::kipu
