#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "proprietary/backends/zuna/v3/command/OpBuilder.h"

namespace quiren::zuna::V3_0 {

class CmdStreamAssembler;

// Collects commands for one engine. Together they become a packet: a part of the command stream
// that begins with a header word. quiren/proprietary/zuna3/Commands.h describes the parts of a
// stream.
class EngineCmdGroup {
 public:
  // Adds a command, and returns it so that its fields can be set before Emit is called.
  template <typename Command>
  OpBuilder<Command>& Add() {
    auto builder = std::make_unique<OpBuilder<Command>>();
    OpBuilder<Command>& added = *builder;
    Add(std::move(builder));
    return added;
  }

  // Appends the commands as a packet to the assembler's open batch.
  void Emit() const;

 private:
  friend CmdStreamAssembler;
  EngineCmdGroup(zuna3::Engine engine, CmdStreamAssembler& assembler)
      : engine_(engine), assembler_(assembler) {}
  void Add(std::unique_ptr<OpBuilderBase> builder);

  zuna3::Engine engine_;
  CmdStreamAssembler& assembler_;
  std::vector<std::unique_ptr<OpBuilderBase>> builders_;
};

// Builds the program of one core, a stream of commands. The stream consists of batches, one for
// each flow. A batch is open, so that packets can be added to it, until EndBatch is called. Logs
// errors. After an error, IsSound returns false.
class CmdStreamAssembler {
 public:
  // Returns an empty group of commands for `engine`. It must not outlive the assembler.
  EngineCmdGroup NewGroup(zuna3::Engine engine) { return {engine, *this}; }
  // Appends the open batch to the stream, and opens the next one.
  void EndBatch();

  // Returns the number of batches in the stream, which is also the index of the open batch.
  uint32_t NumBatches() const { return numBatches_; }
  // Returns whether the open batch has commands. They only get into the stream with EndBatch.
  bool HasOpenBatch() const { return !batch_.empty(); }
  bool IsSound() const { return isSound_; }

  const std::vector<uint32_t>& Words() const { return words_; }
  // Returns the places in the stream where a value must be filled in when it is known: an address,
  // or the number that identifies a signal. `mOffset` counts bytes from the start of the stream.
  const std::vector<dla::Binding>& Bindings() const { return bindings_; }

 private:
  friend EngineCmdGroup;
  void AddPacket(zuna3::Engine engine, std::span<const std::unique_ptr<OpBuilderBase>> builders);

  std::vector<uint32_t> words_;
  std::vector<dla::Binding> bindings_;
  uint32_t numBatches_ = 0;
  bool isSound_ = true;

  // The open batch.
  std::vector<uint32_t> batch_;
  std::vector<dla::Binding> batchBindings_;  // offsets count from the start of the batch
  uint32_t numPackets_ = 0;
};

}  // namespace quiren::zuna::V3_0
