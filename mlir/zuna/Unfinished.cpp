/*
 * Defines placeholder bodies for three methods of the operations, one macro for each method. Only
 * encode reports that it can't do its work; analyzeDependency does nothing and
 * handleBufferCModeRequirement returns false, both without a message. The lists are independent:
 * ConvOp is in the first two but not in the third. A body written elsewhere while its line is
 * still here defines the method twice, which breaks the build.
 */
#include "mlir/zuna/Ops.h"

// Methods without a body yet. Whoever writes one removes its line here.

namespace mlir::zuna::V3_0 {

// The diagnostic from emitOpError converts to a failed LogicalResult, so one statement both prints
// the message at the operation and tells the caller of the failure.
#define NO_ENCODER(name)                                                \
  LogicalResult name::encode(quiren::zuna::V3_0::CmdStreamAssembler&) { \
    return emitOpError("encoder is not implemented");                   \
  }
NO_ENCODER(CalSfOp)
NO_ENCODER(CbldCfgOp)
NO_ENCODER(CfldCfgOp)
NO_ENCODER(ConvOp)
NO_ENCODER(EweToSbOp)
NO_ENCODER(HsflCfgOp)
NO_ENCODER(PoolOp)
NO_ENCODER(ResizeOp)
NO_ENCODER(SbldCfgOp)
NO_ENCODER(SteOp)
NO_ENCODER(SteReshapeOp)
NO_ENCODER(TnpsOp)
NO_ENCODER(WaitOp)

#define NO_DEPENDENCY(name) \
  void name::analyzeDependency(DependencyAnalysis&) {}
NO_DEPENDENCY(CbldActOp)
NO_DEPENDENCY(CbldLhOp)
NO_DEPENDENCY(CbldThOp)
NO_DEPENDENCY(CbldWtOp)
NO_DEPENDENCY(CfldActLutOp)
NO_DEPENDENCY(CfldBnOp)
NO_DEPENDENCY(CfldConvTablesOp)
NO_DEPENDENCY(CfldPreluOp)
NO_DEPENDENCY(ConvOp)
NO_DEPENDENCY(EweActiOp)
NO_DEPENDENCY(EweElwOp)
NO_DEPENDENCY(FlowIndicatorOp)
NO_DEPENDENCY(HsflBOp)
NO_DEPENDENCY(HsflMOp)
NO_DEPENDENCY(HsflROp)
NO_DEPENDENCY(SbldCfgOp)
NO_DEPENDENCY(SbldLhOp)
NO_DEPENDENCY(SbldMhOp)
NO_DEPENDENCY(SbldThOp)
NO_DEPENDENCY(SteOp)
NO_DEPENDENCY(SteReshapeOp)

#define NO_CMODE(name) \
  bool name::handleBufferCModeRequirement(BufferAnalysis&) { return false; }
NO_CMODE(CbldActOp)
NO_CMODE(CbldFuseOp)
NO_CMODE(CfldBnOp)
NO_CMODE(ConvToSbOp)
NO_CMODE(EweActiOp)
NO_CMODE(EweElwOp)
NO_CMODE(EweToSbOp)
NO_CMODE(FusedCbActOp)
NO_CMODE(HsflCfgOp)
NO_CMODE(PoolOp)
NO_CMODE(ResizeOp)
NO_CMODE(SbToEweAct1Op)
NO_CMODE(SbToEweAct2Op)
NO_CMODE(SbldAct1Op)
NO_CMODE(SbldAct2Op)
NO_CMODE(SteOp)
NO_CMODE(SteReshapeOp)
NO_CMODE(TnpsOp)

}  // namespace mlir::zuna::V3_0
