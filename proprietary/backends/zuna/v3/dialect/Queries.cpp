#include "proprietary/backends/zuna/v3/dialect/Queries.h"

#include "common/Log.h"

namespace mlir::zuna::V3_0 {
namespace {

// Returns whether `a` comes before `b`. Both must be in the same region.
bool StandsBefore(Operation* a, Operation* b) {
  if (a->getBlock() == b->getBlock()) return a->isBeforeInBlock(b);

  // Go on from both blocks at the same time, until one search finds the other block. This is fast
  // if the blocks are close to each other, whichever comes first.
  Block *behindA = a->getBlock(), *behindB = b->getBlock();
  while (behindA && behindB) {
    if (behindA == b->getBlock()) return true;
    if (behindB == a->getBlock()) return false;
    behindA = behindA->getNextNode();
    behindB = behindB->getNextNode();
  }
  // The search that started at the later block has reached the end first, and its pointer is null
  // now. So if `behindB` is null, `b` comes later.
  const bool isBLater = behindB == nullptr;
  return isBLater;
}

// Returns the first of the users that satisfy `condition`, or null. Most users don't, and it takes
// much longer to compare places in the code than to ask for the condition.
template <typename Users, typename Condition>
Operation* FindFirst(Users&& users, Condition&& condition) {
  Operation* first = nullptr;
  for (Operation* user : users) {
    if (condition(user) && (!first || StandsBefore(user, first))) first = user;
  }
  return first;
}

// Returns the operation that makes the first operand of `op`, or null.
Operation* GetProducer(Operation* op) {
  return op && op->getNumOperands() ? op->getOperand(0).getDefiningOp() : nullptr;
}

// Returns `op` as a view if it tells where the tensor `value` lies in memory, or null.
TensorViewInterface GetViewOf(Operation* op, Value value) {
  auto view = dyn_cast_or_null<TensorViewInterface>(op);
  return view && view.isViewOf(value) ? view : TensorViewInterface();
}

// Returns the operation that decides where in memory the tensor `value` lies, or null. This can be
// the operation with the result `value`, e.g. if it takes `value` out of a larger tensor. Otherwise
// it is the first user of `value` that decides, e.g. one that makes `value` a part of a larger
// tensor.
TensorViewInterface FindView(Value value) {
  if (auto view = GetViewOf(value.getDefiningOp(), value)) return view;
  return GetViewOf(FindFirst(value.getUsers(),
                             [&](Operation* user) { return GetViewOf(user, value) != nullptr; }),
                   value);
}

// Returns how many operations decide where in memory the tensor `value` lies, and also satisfy
// `condition`. For example, an operation can make `value` a part of a larger tensor. Stops counting
// at `most`.
template <typename Condition>
uint32_t CountViews(Value value, uint32_t most, Condition&& condition) {
  const auto counts = [&](Operation* op) {
    auto view = GetViewOf(op, value);
    return view && condition(view);
  };
  uint32_t count = counts(value.getDefiningOp());
  for (auto user = value.user_begin(); user != value.user_end() && count < most; ++user) {
    count += counts(*user);
  }
  return count;
}

// The element-wise engine computes one or two operations in a pass. One of them uses the table of
// `tableLoader`. Returns the other one if it has the type `Op`, or else null.
template <typename Op>
Op FindNeighbour(Operation* tableLoader) {
  Operation* user = GetFirstUser(tableLoader);
  if (!user) return {};
  if (auto next = dyn_cast_or_null<Op>(GetFirstUser(user))) return next;
  return dyn_cast_or_null<Op>(GetProducer(user));
}

// Returns the operation that computes `value` if it has the type `Loader`, or else null. `value`
// can be null, since some operands are optional.
template <typename Loader>
Loader GetLoader(Value value) {
  return value ? value.getDefiningOp<Loader>() : Loader();
}

}  // namespace

//===-- Operations and their attributes --===//

FlowIndicatorOp GetFlow(Block& block) {
  return block.empty() ? FlowIndicatorOp() : dyn_cast<FlowIndicatorOp>(block.back());
}

uint8_t GetCoreId(Operation* op) {
  if (FlowIndicatorOp flow = GetFlow(*op->getBlock())) return flow.getCoreId();
  if (auto control = dyn_cast<CtrlOpEncodingInterface>(op)) return control.getCoreId();
  quiren::LogFatal(
      "The operations that does not have CtrlOpEncodingInterface and EncodingInterface should not "
      "be encoded.");
}

// Returns the two names in the location of an operation that was created for a layer: the layer's
// id and its name. Returns null if the location doesn't have these names.
static std::pair<NameLoc, NameLoc> GetLayerNames(Operation* op) {
  const Location location = op->getLoc();
  // If the layer's name equals its id, MLIR keeps only one of them.
  if (auto both = dyn_cast<NameLoc>(location)) return {both, both};
  auto names = dyn_cast<FusedLoc>(location);
  if (!names || names.getLocations().size() != 2) return {};
  return {dyn_cast<NameLoc>(names.getLocations()[0]), dyn_cast<NameLoc>(names.getLocations()[1])};
}

// Returns the id of the layer for which an operation was created, or std::nullopt if there is none.
// Also writes the layer's name to `name`, unless that is null.
std::optional<uint32_t> ParseLayerLocation(Operation* op, std::string* name) {
  const auto [idText, layerName] = GetLayerNames(op);
  if (!idText || !layerName) return std::nullopt;
  uint32_t id = 0;
  const bool isNumber = !idText.getName().getValue().getAsInteger(/*Radix=*/10, id);
  if (!isNumber) return std::nullopt;
  if (name) *name = layerName.getName().str();
  return id;
}

Operation* GetFirstUser(Operation* op) {
  return FindFirst(op->getUsers(), [](Operation*) { return true; });
}

Operation* GetSecondUser(Operation* op) {
  Operation* user = GetFirstUser(op);
  return user ? GetFirstUser(user) : nullptr;
}

SmallVector<Operation*, 4> GetUsersInOrder(Operation* op,
                                           function_ref<bool(Operation*)> condition) {
  auto users = llvm::to_vector<4>(llvm::make_filter_range(op->getUsers(), condition));
  llvm::sort(users, StandsBefore);
  return users;
}

SmallVector<Operation*, 4> detail::GetCfgConsumers(Operation* op) {
  return GetUsersInOrder(op, [](Operation*) { return true; });
}

//===-- Where tensors lie in memory --===//

bool IsTensor(Value value) { return isa<qir::ShapeType>(value.getType()); }

// Returns the operation that owns the buffer in which the tensor `value` lies, or null. `value` can
// be a view, e.g. a slice of another tensor, which can be a view itself. Appends all these views to
// `views`, beginning with that of `value`.
DramBufferInterface WalkToInterfaceOp(Value value, SmallVectorImpl<TensorViewInterface>* views) {
  while (auto view = FindView(value)) {
    const Value source = view.getSource();
    const bool ownsBuffer = source == value;
    if (ownsBuffer) return dyn_cast<DramBufferInterface>(view.getOperation());
    if (views) views->push_back(view);
    value = source;
  }
  // The tensor is no view, so the operation that computes it owns its buffer.
  return dyn_cast_or_null<DramBufferInterface>(value.getDefiningOp());
}

Value GetBufferRoot(Operation* op) {
  auto view = dyn_cast<TensorViewInterface>(op);
  return view ? view.getSource() : op->getResult(0);
}

void GetPitch(Value value, BufferPitch& pitch) {
  SmallVector<TensorViewInterface> views;
  DramBufferInterface owner = WalkToInterfaceOp(value, &views);
  QUIREN_CHECK(owner) << "no buffer holds a tensor";
  owner.getBufferPitch(pitch);
  for (TensorViewInterface view : llvm::reverse(views)) view.applyViewTransform(pitch);
}

BufferPitch GetInputPitch(Operation* loader) {
  constexpr unsigned kInput = 1;  // operand 0 is the loader's configuration
  BufferPitch pitch;
  GetPitch(loader->getOperand(kInput), pitch);
  return pitch;
}

BufferPitch GetSlicePitch(Operation* loader) {
  BufferPitch pitch = GetInputPitch(loader);
  if (auto begin = loader->getAttrOfType<qir::NNTesseractAttr>(annotations::SliceBeginSizes)) {
    AddOffset(pitch, begin.getRecord());
  }
  return pitch;
}

// The shuffler engine copies a part of each tile to memory, because a later tile or operation needs
// this part again. Returns where in memory the part lies.
BufferPitch GetHistoryPitch(Operation* shuffler) {
  auto buffer = dyn_cast<DramBufferInterface>(shuffler);
  if (!buffer) detail::FailMissingMethod(shuffler, __func__);
  BufferPitch pitch;
  pitch.kind = isa<HsflROp>(shuffler)   ? BufferPitch::kRightHistory
               : isa<HsflBOp>(shuffler) ? BufferPitch::kBottomHistory
                                        : BufferPitch::kMiddleHistory;
  buffer.getBufferPitch(pitch);
  return pitch;
}

// Memory is read in lines of 16 bytes. If a tensor is a part of a larger one, it can begin in the
// middle of a line. Returns how many channels and how many whole pixels lie before the tensor in
// this line. For example, 9 elements before the tensor are 1 channel and 2 pixels in a buffer with
// channel mode 4: {1, 2}. In other buffers, all elements count as channels: {9, 0}.
std::pair<uint32_t, uint32_t> SplitLineOffset(const BufferPitch& pitch) {
  constexpr uint32_t kNarrowCMode = 4;  // pixels take the room of 4 channels
  const uint32_t offset = static_cast<uint64_t>(pitch.base) % (kLineBytes / pitch.elemBytes);
  if (WalkToInterfaceOp(pitch.value).getBufferCMode() != kNarrowCMode) return {offset, 0};
  return {offset % kNarrowCMode, offset / kNarrowCMode};
}

uint32_t CountTensorViews(Value value, uint32_t most) {
  return CountViews(value, most, [](TensorViewInterface) { return true; });
}
uint32_t CountTensorHolders(Value value, uint32_t most) {
  const auto ownsBuffer = [&](TensorViewInterface view) { return view.getSource() == value; };
  return CountViews(value, most, ownsBuffer);
}

//===-- Convolutions --===//

// Returns the convolution that uses `op`, which is a constant, a table or a loader. Loaders and
// views, for example, can stand between `op` and the convolution. Only follows the first user of
// each operation. Returns null if this path doesn't lead to a convolution.
ConvOp GetConvolution(Operation* op) {
  while ((op = GetFirstUser(op))) {
    if (auto convolution = dyn_cast<ConvOp>(op)) return convolution;
    // This user isn't a convolution. Only go on to its own users if it has one of these types.
    if (!isa<CbldActOp, CbldFuseOp, CbldWtOp, CfldConvTablesOp, FusedCbActOp, ReshapeLoadViewOp,
             TensorLoadViewOp>(op)) {
      break;
    }
  }
  return {};
}

quiren::NNSize GetConsumerStride(Operation* op) {
  ConvOp convolution = GetConvolution(op);
  if (convolution.getMode() == ConvMode::TnpsConv) return {1, 1};
  return convolution.getStride();
}

uint8_t GetInputDepth(ConvOp convolution) {
  auto info = convolution.getConv3DInfoAttr();
  return info ? info.GetInputDepth() : 1;
}
uint8_t GetFilterDepth(ConvOp convolution) {
  auto info = convolution.getConv3DInfoAttr();
  return info ? info.GetFilterDepth() : 1;
}
uint16_t GetDepthPadding(ConvOp convolution) {
  auto info = convolution.getConv3DInfoAttr();
  if (!info) return 0;
  return info.GetPadFront() | info.GetPadBack() << 8;
}
bool IsDilated(ConvOp convolution) { return convolution.getDilationRate() != quiren::NNSize{1, 1}; }
ConvWeightMode GetProducerWeightMode(ConvOp convolution) {
  return convolution.getWeight().getDefiningOp<CbldWtOp>().getWeightMode();
}

bool IsActFromFusion(ConvOp convolution) {
  if (auto loader = convolution.getAct().getDefiningOp<CbldActOp>()) {
    return loader.getInput().getDefiningOp<FusedConcatOp>() != nullptr;
  }
  return convolution.getAct().getDefiningOp<FusedCbActOp>() != nullptr;
}

uint32_t GetActAlignment(ConvOp convolution) {
  auto loader = convolution.getAct().getDefiningOp<CbldActOp>();
  if (!loader || IsActFromFusion(convolution)) return 0;
  return SplitLineOffset(GetInputPitch(loader)).first;
}

bool IsWeightNonConstant(CbldWtOp loader) {
  auto buffer = loader.getInput().getDefiningOp<DramBufferInterface>();
  return !buffer || buffer.getMemoryKind() != MemoryKind::kConstant;
}

bool HasCompressibleWeightMode(CbldWtOp loader) {
  const ConvMode mode = GetConvolution(loader).getMode();
  return mode == ConvMode::Conv || mode == ConvMode::Nop;
}

RepackWeightOp GetSparseRepack(CbldWtOp loader) {
  return loader.getInput().getDefiningOp<RepackWeightOp>();
}
bool HasSparseWeight(CbldWtOp loader) {
  RepackWeightOp repacked = GetSparseRepack(loader);
  return repacked && repacked.getSparseValueAttr();
}
uint16_t SparseValue(CbldWtOp loader) {
  const uint16_t value = *GetSparseRepack(loader).getSparseValue();
  return qir::GetValueShape(loader.getInput()).IsQuantized() ? value | value << 8 : value;
}

//===-- Element-wise operations --===//

SbldBlOp FindPositions(ResizeOp resize) {
  return resize.getBilinear() ? resize.getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
}

bool IsMultiplyingElwMode(ElwMode mode) {
  return mode == ElwMode::BN_Mul || mode == ElwMode::BN_Mul_Add || mode == ElwMode::ELW_Mul ||
         mode == ElwMode::ELW_Sqr;
}

CfldPreluOp FindActivationPrelu(Operation* op) {
  auto activation = FindNeighbour<EweActiOp>(op);
  return activation ? GetLoader<CfldPreluOp>(activation.getSlope()) : CfldPreluOp();
}

CfldBnOp FindElementwiseBatchNorm(Operation* op) {
  auto elementWise = FindNeighbour<EweElwOp>(op);
  return elementWise ? GetLoader<CfldBnOp>(elementWise.getAct2()) : CfldBnOp();
}

// Returns the activation and the arithmetic operation that the element-wise engine computes in the
// pass that `op` ends. They can have either order. If the pass has only one of them, the other one
// is null.
std::pair<EweActiOp, EweElwOp> FindEwePair(Operation* op) {
  // In this pass, the engine computes one or two operations. `last` is the last one. If there are
  // two, `before` is the first one.
  Operation* last = GetProducer(op);
  Operation* before = GetProducer(last);
  if (auto activation = dyn_cast_or_null<EweActiOp>(last)) {
    return {activation, dyn_cast_or_null<EweElwOp>(before)};
  }
  auto elementWise = dyn_cast_or_null<EweElwOp>(last);
  return {elementWise ? dyn_cast_or_null<EweActiOp>(before) : EweActiOp(), elementWise};
}

SbToEweAct1Op FindSbToEweAct1(Operation* op) {
  do {
    op = GetProducer(op);
  } while (op && !isa<SbToEweAct1Op>(op));
  return cast_or_null<SbToEweAct1Op>(op);
}

EweToSbOp FindEweToSbThroughSte(Operation* op) {
  auto loader = dyn_cast_or_null<SbldAct1Op>(GetProducer(op));
  auto store = loader ? loader.getInput().getDefiningOp<SteOp>() : SteOp();
  return store ? store.getInput().getDefiningOp<EweToSbOp>() : EweToSbOp();
}

float GetActivationAlpha(Operation* op) {
  Operation* activation = GetSecondUser(op);
  auto alpha = activation ? activation->getAttrOfType<FloatAttr>(annotations::alpha) : FloatAttr();
  return alpha ? static_cast<float>(alpha.getValueAsDouble()) : 1.0f;
}

}  // namespace mlir::zuna::V3_0
