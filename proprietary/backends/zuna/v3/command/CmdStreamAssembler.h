#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "proprietary/backends/zuna/v3/command/OpBuilder.h"

namespace quiren::zuna::V3_0 {

class CmdStreamAssembler;

// Commands for one engine, which become a packet of the stream. quiren/proprietary/zuna3/Commands.h
// describes the parts of a stream.
class EngineCmdGroup {
 public:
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

// Builds the program of one core, a stream of commands. A batch is open until EndBatch is called.
// Errors are logged, and afterwards IsSound returns false.
class CmdStreamAssembler {
 public:
  // The group must not outlive the assembler.
  EngineCmdGroup NewGroup(zuna3::Engine engine) { return {engine, *this}; }
  // Appends the open batch to the stream, and opens the next one.
  void EndBatch();

  // Returns the number of batches that have ended, which is also the index of the open one.
  uint32_t NumBatches() const { return numBatches_; }
  // Returns whether there are commands that aren't in the stream before EndBatch is called.
  bool HasOpenBatch() const { return !batch_.empty(); }
  bool IsSound() const { return isSound_; }

  const std::vector<uint32_t>& Words() const { return words_; }
  // Addresses that must be filled in once buffers have their places. `mOffset` counts bytes from
  // the start of the stream.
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
