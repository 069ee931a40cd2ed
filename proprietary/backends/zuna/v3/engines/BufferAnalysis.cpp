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

SmallVector<BufferAnalysis::Origin> BufferAnalysis::GetOrigins(ValueRange values) const {
  SmallVector<Origin> origins;
  for (Value value : values) {
    const auto found = origins_.find(value);
    if (found != origins_.end()) origins.append(found->second.begin(), found->second.end());
  }
  return origins;
}

bool BufferAnalysis::IsShifted(Value value) const {
  return llvm::any_of(GetOrigins(value), [](const Origin& origin) {
    return origin.ignored != 0 || origin.tensor->Positions() != 0;
  });
}

bool BufferAnalysis::DeclareLoaded(Value result, OpOperand& operand, uint8_t channel,
                                   uint8_t pixel) {
  loadedTensors_.push_back(std::make_unique<LoadedTensor>());
  LoadedTensor* const tensor = loadedTensors_.back().get();
  *tensor = {&operand, channel, pixel, 0};
  origins_[result].push_back({tensor, 0});
  return mode_ == kAlways && RequireAligned(result, kAny);
}

void BufferAnalysis::DeclareAligned(Value result) { origins_[result].push_back({&aligned_, 0}); }

void BufferAnalysis::InheritPosition(ValueRange inputs, Value result, bool movesPixels) {
  for (Origin origin : GetOrigins(inputs)) {
    origin.ignored = movesPixels ? kPixel : 0;
    origins_[result].push_back(origin);
  }
}

bool BufferAnalysis::RequestCopies(ArrayRef<Origin> origins, uint8_t positions) {
  bool wantsCopy = false;
  for (const Origin& origin : origins) {
    const uint8_t unreadable = origin.tensor->Positions() & positions & ~origin.ignored;
    origin.tensor->reasonsForCopy |= unreadable;
    wantsCopy |= unreadable != 0;
  }
  return wantsCopy;
}

bool BufferAnalysis::RequireAligned(ValueRange values, Position position) {
  return RequestCopies(GetOrigins(values), position);
}

uint32_t BufferAnalysis::Origin::CountBefore(Position position) const {
  // `position` says what to count: the channels (kChannel) or the whole pixels (kPixel) before the
  // loaded tensor in its line of 16 bytes. Return 0 if the tensor will be copied because of these
  // channels or pixels, since the copy will begin at the start of a line.
  const bool willBeCopied = tensor->reasonsForCopy & position;
  // Also return 0 if `ignored` contains `position`. For example, the pixels are ignored for the
  // result of a resize, because a resize gives pixels new places.
  const bool isIgnored = ignored & position;
  if (willBeCopied || isIgnored) return 0;
  return position == kChannel ? tensor->channel : tensor->pixel;
}

// Checks whether all `values` begin at the same position in a line of 16 bytes, e.g. behind 2
// pixels and 1 channel. If they don't, marks loaded tensors for copying. Returns whether it has
// marked a tensor.
bool BufferAnalysis::RequireSamePosition(ValueRange values) {
  const SmallVector<Origin> origins = GetOrigins(values);
  uint8_t differences = 0;  // kChannel, kPixel or both
  for (const Origin& origin : origins) {
    for (const Position position : {kChannel, kPixel}) {
      const uint32_t expected = origins.front().CountBefore(position);
      if (origin.CountBefore(position) != expected) differences |= position;
    }
  }
  return RequestCopies(origins, differences);
}

//===-- What each operation tells the analysis --===//

// Declares the tensor that a loader reads. `pitch` tells where it lies in memory.
static bool DeclareTensor(Operation* loader, const BufferPitch& pitch, BufferAnalysis& analysis) {
  const auto [channel, pixel] = SplitLineOffset(pitch);
  return analysis.DeclareLoaded(loader->getResult(0), loader->getOpOperand(1), channel, pixel);
}

bool SbldAct1Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return DeclareTensor(*this, GetInputPitch(*this), analysis);
}
bool SbldAct2Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return !getEnableCBroadcast() && DeclareTensor(*this, GetSlicePitch(*this), analysis);
}
bool CfldBnOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  // This table must begin at a multiple of 128 bytes in memory. `begin` is the number of bytes
  // between the last such multiple and the table. Pass `begin` to DeclareLoaded as if it were a
  // number of channels: then RequireAligned marks the table for copying if `begin` isn't 0.
  constexpr int64_t kTableLineBytes = 128;
  const BufferPitch pitch = GetInputPitch(*this);
  const uint8_t begin = pitch.base * pitch.elemBytes % kTableLineBytes;
  const bool wantsCopy = analysis.DeclareLoaded(getResult(), (*this)->getOpOperand(1), begin, 0);
  return analysis.RequireAligned(getResult(), BufferAnalysis::kChannel) || wantsCopy;
}

bool CbldActOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  if (getInput().getDefiningOp<FusedConcatOp>()) return false;
  // Channels and whole pixels can lie before the tensor in the line of 16 bytes where it begins.
  // Only declare the channels. The pixels don't matter: the loader's command has the exact address
  // of the tensor, so the loader can begin at any pixel of the line.
  const uint8_t channel = SplitLineOffset(GetInputPitch(*this)).first;
  const bool wantsCopy = analysis.DeclareLoaded(getResult(), (*this)->getOpOperand(1), channel, 0);
  if (!GetConvolution(*this)->hasAttr(annotations::CannotHaveInvalidC)) return wantsCopy;
  return analysis.RequireAligned(getResult(), BufferAnalysis::kChannel) || wantsCopy;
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
  analysis.InheritPosition(getInput(), getResult());
  return wantsCopy;
}
bool ResizeOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool wantsCopy = analysis.RequireAligned(getInput(), BufferAnalysis::kChannel);
  analysis.InheritPosition(getInput(), getResult(), /*movesPixels=*/true);
  return wantsCopy;
}
bool TnpsOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool wantsCopy = analysis.RequireAligned(getInput(), BufferAnalysis::kAny);
  analysis.InheritPosition(getInput(), getResult());
  return wantsCopy;
}

// For operations that can read an input that begins anywhere in a line of 16 bytes. Declares that
// the result begins at the same position in a line as the input. Returns false, which means that no
// tensor has been marked for copying.
template <typename Op>
static bool InheritFromInput(Op op, BufferAnalysis& analysis) {
  analysis.InheritPosition(op->getOperand(0), op->getResult(0));
  return false;
}
bool SbToEweAct1Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return InheritFromInput(*this, analysis);
}
bool SbToEweAct2Op::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return InheritFromInput(*this, analysis);
}
bool EweActiOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return InheritFromInput(*this, analysis);
}
bool EweToSbOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return InheritFromInput(*this, analysis);
}
bool EweElwOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  const bool readsTable = getAct2() && getAct2().getDefiningOp<CfldBnOp>();
  if (readsTable) {
    analysis.InheritPosition(getAct1(), getResult());
    return analysis.RequireAligned(getAct1(), BufferAnalysis::kChannel);
  }
  analysis.InheritPosition((*this)->getOperands(), getResult());
  return analysis.RequireSamePosition((*this)->getOperands());
}

bool HsflCfgOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireAligned(getInput(), BufferAnalysis::kAny);
}
bool SteOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireSamePosition(getInput());
}
bool SteReshapeOp::handleBufferCModeRequirement(BufferAnalysis& analysis) {
  return analysis.RequireSamePosition(getInput());
}

}  // namespace mlir::zuna::V3_0
