#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "proprietary/backends/zuna/v3/command/OpBuilder.h"

namespace quiren::zuna::V3_0 {

class CmdStreamAssembler;

// Commands for one engine, which become a packet of the stream.
class EngineCmdGroup {
 public:
  template <typename Command>
  OpBuilder<Command>& Add() {
    auto builder = std::make_unique<OpBuilder<Command>>();
    OpBuilder<Command>& added = *builder;
    Add(std::move(builder));
    return added;
  }

  // Puts them into the assembler's batch, behind what is there.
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

// The program of one core. What doesn't fit into it is logged; then the stream isn't sound.
class CmdStreamAssembler {
 public:
  // Must not outlive the assembler.
  EngineCmdGroup NewGroup(zuna3::Engine engine) { return {engine, *this}; }
  // Closes the batch that the groups have gone to.
  void EndBatch();

  // Batches that have ended: the position of the one that is open.
  uint32_t NumBatches() const { return numBatches_; }
  // Its commands get lost unless it ends.
  bool HasOpenBatch() const { return !batch_.empty(); }
  bool IsSound() const { return isSound_; }

  const std::vector<uint32_t>& Words() const { return words_; }
  // Their offsets count from the start of the stream.
  const std::vector<dla::Binding>& Bindings() const { return bindings_; }

 private:
  friend EngineCmdGroup;
  void AddPacket(zuna3::Engine engine, std::span<const std::unique_ptr<OpBuilderBase>> builders);

  std::vector<uint32_t> words_;
  std::vector<dla::Binding> bindings_;
  uint32_t numBatches_ = 0;
  bool isSound_ = true;

  std::vector<uint32_t> batch_;
  std::vector<dla::Binding> batchBindings_;  // from the start of the batch
  uint32_t numPackets_ = 0;                  // in the batch
};

}  // namespace quiren::zuna::V3_0
