#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

bool BufferAnalysis::Analyze(Block& flow) {
  bool wantsCopy = false;
  for (Operation& op : flow) {
    if (auto interface = dyn_cast<BufferCModeInterface>(op)) {
      wantsCopy |= interface.handleBufferCModeRequirement(*this);
    }
  }
  return wantsCopy;
}

SmallVector<BufferAnalysis::Record> BufferAnalysis::Collect(ValueRange values) const {
  SmallVector<Record> records;
  for (Value value : values) {
    const auto found = records_.find(value);
    if (found != records_.end()) records.append(found->second.begin(), found->second.end());
  }
  return records;
}

bool BufferAnalysis::IsShifted(Value value) const {
  return llvm::any_of(Collect(value), [](const Record& record) {
    return record.exempt != 0 || record.requirement->Positions() != 0;
  });
}

bool BufferAnalysis::Declare(Value result, OpOperand& operand, uint8_t channel, uint8_t pixel) {
  requirements_.push_back(std::make_unique<Requirement>());
  Requirement* const requirement = requirements_.back().get();
  *requirement = {&operand, channel, pixel, 0};
  records_[result].push_back({requirement, 0});
  return mode_ == kAlways && RequireAligned(result, kAny);
}

void BufferAnalysis::DeclareAligned(Value result) { records_[result].push_back({&aligned_, 0}); }

void BufferAnalysis::Link(ValueRange inputs, Value result, bool movesPixels) {
  for (Record record : Collect(inputs)) {
    record.exempt = movesPixels ? kPixel : 0;
    records_[result].push_back(record);
  }
}

bool BufferAnalysis::Request(ArrayRef<Record> records, uint8_t positions) {
  bool wantsCopy = false;
  for (const Record& record : records) {
    const uint8_t shifted = record.requirement->Positions() & positions & ~record.exempt;
    record.requirement->requested |= shifted;
    wantsCopy |= shifted != 0;
  }
  return wantsCopy;
}

bool BufferAnalysis::RequireAligned(ValueRange values, Position position) {
  return Request(Collect(values), position);
}

bool BufferAnalysis::RequireEqual(ValueRange values) {
  const SmallVector<Record> records = Collect(values);
  // Returns whether not all records have the same number of channels, or pixels, before them.
  const auto differs = [&](Position position, uint8_t Requirement::*count) {
    const auto get = [&](const Record& record) {
      // A tensor that will be copied begins a line.
      const bool counts = !((record.exempt | record.requirement->requested) & position);
      return counts ? record.requirement->*count : 0;
    };
    return llvm::any_of(records, [&](const Record& r) { return get(r) != get(records.front()); });
  };
  const uint8_t positions = (differs(kChannel, &Requirement::channel) ? kChannel : 0) |
                            (differs(kPixel, &Requirement::pixel) ? kPixel : 0);
  return Request(records, positions);
}

// --- What each operation declares and needs: handleBufferCModeRequirement ---

static bool DeclareTensor(Operation* loader, const BufferPitch& pitch, BufferAnalysis& analysis) {
  const auto [channel, pixel] = SplitLineOffset(pitch);
  return analysis.Declare(loader->getResult(0), loader->getOpOperand(1), channel, pixel);
}

bool SbldAct1Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return DeclareTensor(*this, GetInputPitch(*this), analysis);
}
bool SbldAct2Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return !getEnableCBroadcast() && DeclareTensor(*this, GetSlicePitch(*this), analysis);
}
bool CfldBnOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  // Tables must begin at a multiple of 128 bytes.
  constexpr int64_t kTableLineBytes = 128;
  const BufferPitch pitch = GetInputPitch(*this);
  const uint8_t begin = pitch.base * pitch.elemBytes % kTableLineBytes;
  const bool isDeclared = analysis.Declare(getResult(), (*this)->getOpOperand(1), begin, 0);
  return analysis.RequireAligned(getResult(), BufferAnalysis::kChannel) || isDeclared;
}

bool CbldActOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  if (getInput().getDefiningOp<FusedConcatOp>()) return false;
  // The loader's command has a whole address, not just the number of a line. So it doesn't matter
  // how many pixels lie before the tensor.
  const uint8_t channel = SplitLineOffset(GetInputPitch(*this)).first;
  const bool isDeclared = analysis.Declare(getResult(), (*this)->getOpOperand(1), channel, 0);
  if (!GetConvolution(*this)->hasAttr(notes::CannotHaveInvalidC)) return isDeclared;
  return analysis.RequireAligned(getResult(), BufferAnalysis::kChannel) || isDeclared;
}
bool CbldFuseOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireAligned(getInput(), BufferAnalysis::kAny);
}
bool FusedCbActOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireAligned((*this)->getOperands(), BufferAnalysis::kAny);
}
bool ConvToSbOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  analysis.DeclareAligned(getResult());
  return false;
}

bool PoolOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool wantsCopy = analysis.RequireAligned(getInput(), BufferAnalysis::kPixel);
  analysis.Link(getInput(), getResult());
  return wantsCopy;
}
bool ResizeOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool wantsCopy = analysis.RequireAligned(getInput(), BufferAnalysis::kChannel);
  analysis.Link(getInput(), getResult(), /*movesPixels=*/true);
  return wantsCopy;
}
bool TnpsOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool wantsCopy = analysis.RequireAligned(getInput(), BufferAnalysis::kAny);
  analysis.Link(getInput(), getResult());
  return wantsCopy;
}

template <typename Op>
static bool LinkInput(Op op, BufferAnalysis& analysis) {
  analysis.Link(op->getOperand(0), op->getResult(0));
  return false;
}
bool SbToEweAct1Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return LinkInput(*this, analysis);
}
bool SbToEweAct2Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return LinkInput(*this, analysis);
}
bool EweActiOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return LinkInput(*this, analysis);
}
bool EweToSbOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return LinkInput(*this, analysis);
}
bool EweElwOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool readsTable = getAct2() && getAct2().getDefiningOp<CfldBnOp>();
  if (readsTable) {
    analysis.Link(getAct1(), getResult());
    return analysis.RequireAligned(getAct1(), BufferAnalysis::kChannel);
  }
  analysis.Link((*this)->getOperands(), getResult());
  return analysis.RequireEqual((*this)->getOperands());
}

bool HsflCfgOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireAligned(getInput(), BufferAnalysis::kAny);
}
bool SteOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireEqual(getInput());
}
bool SteReshapeOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireEqual(getInput());
}

}  // namespace mlir::zuna::V3_0
