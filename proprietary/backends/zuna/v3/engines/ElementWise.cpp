#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"
#include "qir/Float16.h"

// The commands of the element-wise engine. In one pass it computes an operation on one or two
// tensors (zuna.EWE_ELW), an activation (zuna.EWE_ACTI), or one after the other.
//
// To bring integers to the scale of the result, the engine multiplies them and shifts the product
// to the right. Its command has only five bits for the shift, so the engine always shifts by some
// more bits: the hidden shift.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;
using quiren::zuna::QuantizedMultiplier;
using quiren::zuna::V3_0::GetElwHWHiddenShift;
using quiren::zuna::V3_0::GetElwMultiplierAndShifts;

namespace {

// Returns the zero points of the operands (one or two) and of the result, in this order. Returns an
// empty vector for floats, and if `op` is null.
SmallVector<int64_t, 3> GetOffsets(Operation* op) {
  SmallVector<int64_t, 3> offsets;
  for (const IntegerNote& note : {notes::input1Offset, notes::input2Offset, notes::outputOffset}) {
    if (op && op->hasAttr(note)) offsets.push_back(GetIntAttr(op, note));
  }
  return offsets;
}
std::optional<float> GetFloat(Operation* op, const RealNote& note) {
  auto attribute = op->getAttrOfType<FloatAttr>(note);
  return attribute ? std::optional<float>(attribute.getValueAsDouble()) : std::nullopt;
}

// Both functions return std::nullopt for a mode that the engine doesn't have. Most modes have the
// number that the command uses.
std::optional<ElementWiseFunction> GetFunction(ElwMode mode) {
  if (mode == ElwMode::None) return ElementWiseFunction::kNone;
  // No layer is converted to the BN_ modes or LN_Sub, and ElementWiseFunction doesn't have them.
  if (mode < ElwMode::ELW_Abs || mode > ElwMode::ELW_Sqr) return std::nullopt;
  return static_cast<ElementWiseFunction>(mode);
}
std::optional<ActivationFunction> GetFunction(ActiMode mode) {
  switch (mode) {
    case ActiMode::HardSwish:  // looked up like a sigmoid, but in another table
      return ActivationFunction::kSigmoid;
    case ActiMode::Gelu:
      return std::nullopt;
    default:
      return static_cast<ActivationFunction>(mode);
  }
}

class ElementWiseEncoder {
 public:
  ElementWiseEncoder(EweToSbOp op, EngineCmdGroup& group)
      : op_(op), group_(group), cfg_(group.Add<EWE_CFG>()) {
    std::tie(activation_, operation_) = FindEwePair(op);
    source_ = FindSbToEweAct1(op);
    activatesFirst_ = !isa_and_nonnull<EweElwOp>(GetFirstUser(source_));
  }

  LogicalResult Encode() {
    SetFlow();
    if (operation_ && failed(EncodeOperation())) return ReportNoEncoder(operation_);
    if (activation_ && failed(EncodeActivation())) return ReportNoEncoder(activation_);
    AddRescaling();
    return success();
  }

 private:
  void Set(EWE_CFG::Field field, int64_t value) { cfg_.Set(field, value); }

  // What comes in, what goes out, and in which order it is computed.
  void SetFlow() {
    const auto type = op_.getInput().getDefiningOp<EweElwOp>()
                          ? operation_.getResultDataType().getDataType()
                          : activation_.getResultDataType().getDataType();
    Set(EWE_CFG::data_out_type, GetTypeCode(type));
    Set(EWE_CFG::out_tc_en, HasSign(type));
    Set(EWE_CFG::func_order, activatesFirst_);

    // The first operand comes from the share buffer, or from the convolution engine directly.
    auto mover = source_.getInput().getDefiningOp<ConvToSbOp>();
    Set(EWE_CFG::rqu_acti_link, mover && mover->hasAttr(notes::IsDirectLink));

    SetWrittenBanks(cfg_, op_);
    Set(EWE_CFG::act1_rsbuf_mode, 1);
    SetFromAttrs(cfg_, source_,
                 {{EWE_CFG::act1_rsbuf_startaddr, notes::RSBufStartAddr},
                  {EWE_CFG::act1_rsbuf_endaddr, notes::RSBufEndAddr}});

    Set(EWE_CFG::wait_cfld_ewe_const, IsMarked(notes::cfld_ewe_const.wait));
    Set(EWE_CFG::wakeup_ewe_cfld_const, IsMarked(notes::ewe_cfld_const.wakeup));
    Set(EWE_CFG::cfld_buf_ctrl_mode, 1);
  }
  // Returns whether the operation or the activation has the note.
  bool IsMarked(const IntegerNote& mark) const {
    return (operation_ && HasAnyMark(operation_, {mark})) ||
           (activation_ && HasAnyMark(activation_, {mark}));
  }
  // Tells the engine whether a table takes its whole place on the chip, or one half of it while the
  // other half is filled. Fails if the operation's table and the activation's table differ in this,
  // since the command has one field for both.
  LogicalResult SetTableMode(CfgConsumerInterface loader) {
    const bool isPingPong = loader.getCfgOp()->hasAttr(notes::PingPongMode);
    if (isPingPong_.value_or(isPingPong) != isPingPong) return failure();
    isPingPong_ = isPingPong;
    Set(EWE_CFG::cfld_buf_ctrl_mode, !isPingPong);
    return success();
  }

  // --- Operation ---

  LogicalResult EncodeOperation() {
    const std::optional<ElementWiseFunction> function = GetFunction(operation_.getMode());
    if (!function || failed(SetSecondTensor())) return failure();
    cfg_.Set(EWE_CFG::ewe_func, *function);
    if (const std::optional<float> factor = GetFloat(operation_, notes::realMultiplier1)) {
      Set(EWE_CFG::ewe_requant_en, 1);
      ComputeFactors(*factor, GetFloat(operation_, notes::realMultiplier2));
    }
    if (isExchanged_) {
      Set(EWE_CFG::large_scale_for_2nd_tensor, 1);
      // a - b with exchanged operands is the other subtraction.
      if (function == ElementWiseFunction::kSubtract) {
        cfg_.Set(EWE_CFG::ewe_func, ElementWiseFunction::kSubtractFrom);
      } else if (function == ElementWiseFunction::kSubtractFrom) {
        cfg_.Set(EWE_CFG::ewe_func, ElementWiseFunction::kSubtract);
      }
    }
    return success();
  }

  // Sets where the second operand comes from, if there is one: a table that has a value for each
  // channel, or the share buffer.
  LogicalResult SetSecondTensor() {
    if (!operation_.getAct2()) return success();
    Operation* const producer = operation_.getAct2().getDefiningOp();
    if (auto table = dyn_cast<CfldBnOp>(producer)) {
      cfg_.Set(EWE_CFG::broadcast_mode, Broadcast::kTable);
      Set(EWE_CFG::bn_1ch_en, qir::GetValueShape(table.getInput()).GetNumElements() == 1);
      SetFromAttrs(cfg_, producer,
                   {{EWE_CFG::bn_const_sram_startptr_0, notes::SramPtr0},
                    {EWE_CFG::bn_const_sram_startptr_1, notes::SramPtr1}});
      return SetTableMode(table);
    }
    if (!isa<SbToEweAct2Op>(producer)) return failure();
    if (operation_->hasAttr(notes::enableCBroadcast)) {
      cfg_.Set(EWE_CFG::broadcast_mode, Broadcast::kChannel);
      Set(EWE_CFG::broadcast_sb_hl_switch, 1);
    } else if (operation_->hasAttr(notes::enableXYBroadcast)) {
      cfg_.Set(EWE_CFG::broadcast_mode, Broadcast::kPixel);
    }
    Set(EWE_CFG::act2_rsbuf_mode, 1);
    SetFromAttrs(cfg_, producer,
                 {{EWE_CFG::act2_rsbuf_startaddr, notes::RSBufStartAddr},
                  {EWE_CFG::act2_rsbuf_endaddr, notes::RSBufEndAddr}});
    return success();
  }

  // Computes the multipliers and shifts of the operands. `second` is the factor of the second
  // operand of a sum or difference, and std::nullopt for any other operation.
  void ComputeFactors(float first, std::optional<float> second) {
    const auto type = operation_.getResultDataType().getDataType();
    const bool isProduct = IsMultiplyingElwMode(operation_.getMode());
    const int32_t hiddenShift = GetElwHWHiddenShift(type, isProduct).value_or(0);
    QuantizedMultiplier a = GetElwMultiplierAndShifts(type, first, isProduct);
    if (!second) {
      first_ = a.FitShift(hiddenShift);
      return;
    }

    // The engine shifts the sum by the shift of its first operand, and the second operand by some
    // more bits before that. So the operand with the smaller shift has to come first.
    QuantizedMultiplier b = GetElwMultiplierAndShifts(type, *second, isProduct);
    isExchanged_ = a.shift > b.shift;
    if (isExchanged_) std::swap(a, b);
    first_ = a.FitShift(hiddenShift);
    second_ = QuantizedMultiplier{b.multiplier, b.shift - first_.shift - hiddenShift}.FitShift(0);
  }

  // --- Activation ---

  LogicalResult EncodeActivation() {
    const std::optional<ActivationFunction> function = GetFunction(activation_.getMode());
    const bool lacksTable = activation_.getMode() == ActiMode::HardSwish && !activation_.getLut();
    if (!function || lacksTable) return failure();
    cfg_.Set(EWE_CFG::acti_func, *function);
    Set(EWE_CFG::acti_requant_en, activation_->hasAttr(notes::EnableActRqu));

    // Whether the activation, not the operation, changes the type.
    const auto from = activation_.getAct1DataType().getDataType(),
               to = activation_.getResultDataType().getDataType();
    Set(EWE_CFG::type_conv_in_acti,
        GetTypeCode(from) != GetTypeCode(to) ||
            quiren::qir::IsSignedInteger(from) != quiren::qir::IsSignedInteger(to));

    if (activation_.getLut()) {
      SetFromAttrs(cfg_, activation_.getLut().getDefiningOp(),
                   {{EWE_CFG::lut_sel_0, notes::LutSel0}, {EWE_CFG::lut_sel_1, notes::LutSel1}});
      SetFromAttrs(cfg_, activation_,
                   {{EWE_CFG::wait_cfld_ewe_lut, notes::cfld_ewe_lut.wait},
                    {EWE_CFG::wakeup_ewe_cfld_lut, notes::ewe_cfld_lut.wakeup}});
    }
    if (activation_->hasAttr(notes::realMax)) AddBounds();
    return AddSlopes();
  }

  // Adds the bounds to which the activation clamps its input.
  void AddBounds() {
    const auto type = activation_.getAct1DataType().getDataType();
    const SmallVector<int64_t, 3> offsets = GetOffsets(activation_);
    // Returns the bound as the input stores numbers: in half precision, or quantised.
    const auto toCode = [&](const RealNote& note) -> int64_t {
      const float bound = *GetFloat(activation_, note);
      const bool isFloat = offsets.empty();
      if (isFloat) return static_cast<int16_t>(quiren::Float16::FromFloat(bound));

      const float steps = std::round(bound / *GetFloat(activation_, notes::input1Scale));
      const int64_t code = quiren::SaturatingCast<int32_t>(steps) + offsets.front();
      if (quiren::qir::IsUnsignedInteger(type)) return std::clamp<int64_t>(code, 0, UINT8_MAX);
      if (quiren::zuna::Is8Bit(type)) return std::clamp<int64_t>(code, INT8_MIN, INT8_MAX);
      return std::clamp<int64_t>(code, INT16_MIN, INT16_MAX);
    };
    group_.Add<EWE_ACT_RELU>()
        .Set(EWE_ACT_RELU::acti_relu_max, toCode(notes::realMax))
        .Set(EWE_ACT_RELU::acti_relu_min, toCode(notes::realMin));
  }

  // Adds EWE_ACT_PRELU if the activation needs it: factors for numbers above and below 0, and a
  // zero point.
  LogicalResult AddSlopes() {
    const std::optional<float> positive = GetFloat(activation_, notes::realMultiplier1);
    const std::optional<float> negative = GetFloat(activation_, notes::realMultiplier2);
    const std::optional<float> alpha = GetFloat(activation_, notes::alpha);
    const bool hasFloatSlope = activation_->hasAttr(notes::negMulConst);
    // An activation before an operation on integers hands on numbers with the zero point of the
    // operation's operand.
    const bool isBeforeOperation = activatesFirst_ && operation_ && !GetOffsets(operation_).empty();
    if (!positive && !alpha && !hasFloatSlope && !activation_.getSlope() && !isBeforeOperation) {
      return success();
    }

    auto& command = group_.Add<EWE_ACT_PRELU>();
    const int32_t hiddenShift =
        GetElwHWHiddenShift(activation_.getResultDataType().getDataType(), /*isProduct=*/false)
            .value_or(0);
    if (positive) {
      const auto factor = quiren::zuna::QuantizeMultiplier(*positive).FitShift(hiddenShift);
      command.Set(EWE_ACT_PRELU::pos_mul_const, factor.multiplier);
      command.Set(EWE_ACT_PRELU::pos_shift_const, factor.shift);
    }
    if (negative) {
      const auto factor = quiren::zuna::QuantizeMultiplier(*negative).FitShift(hiddenShift);
      command.Set(EWE_ACT_PRELU::neg_mul_const, factor.multiplier);
      command.Set(EWE_ACT_PRELU::neg_shift_const, factor.shift);
    } else if (hasFloatSlope) {
      command.Set(EWE_ACT_PRELU::neg_mul_const, GetIntAttr(activation_, notes::negMulConst));
    } else if (alpha) {
      command.Set(EWE_ACT_PRELU::neg_mul_const, quiren::Float16::FromFloat(*alpha));
    }

    if (isBeforeOperation) {
      command.Set(EWE_ACT_PRELU::acti_prelu_zp, GetFirstOffset());
    } else if (const auto offsets = GetOffsets(activation_); !offsets.empty()) {
      command.Set(EWE_ACT_PRELU::acti_prelu_zp, offsets.back());
    }

    if (!activation_.getSlope()) return success();
    auto table = activation_.getSlope().getDefiningOp<CfldPreluOp>();
    Set(EWE_CFG::prelu_const_channelwise_en, 1);
    SetFromAttrs(command, table,
                 {{EWE_ACT_PRELU::sram_startptr_0, notes::SramPtr0},
                  {EWE_ACT_PRELU::sram_startptr_1, notes::SramPtr1}});
    return SetTableMode(table);
  }

  // --- Operation and activation together ---

  // Returns the zero point of the operand that the engine takes as the first one.
  int64_t GetFirstOffset() const { return GetOffsets(operation_)[isExchanged_]; }

  // Adds EWE_REQUANT for integers: the factors of the operation, and the zero points.
  void AddRescaling() {
    const SmallVector<int64_t, 3> offsets = GetOffsets(operation_);
    const SmallVector<int64_t, 3> activationOffsets = GetOffsets(activation_);
    if (offsets.empty() && (!activatesFirst_ || activationOffsets.empty())) return;

    // act1_add_const is the zero point of what comes in, whichever is computed first.
    auto& command = group_.Add<EWE_REQUANT>();
    if (!activatesFirst_) {
      command.Set(EWE_REQUANT::act1_add_const, GetFirstOffset());
    } else if (!activationOffsets.empty()) {
      command.Set(EWE_REQUANT::act1_add_const, activationOffsets.front());
    }
    if (offsets.empty()) return;

    command.Set(EWE_REQUANT::act1_mul_const, first_.multiplier);
    command.Set(EWE_REQUANT::act1_shift_const, first_.shift);
    command.Set(EWE_REQUANT::act2_mul_const, second_.multiplier);
    command.Set(EWE_REQUANT::act2_shift_const, second_.shift);
    const bool hasSecondOperand = offsets.size() > 2;
    if (hasSecondOperand) command.Set(EWE_REQUANT::act2_add_const, offsets[!isExchanged_]);
    command.Set(EWE_REQUANT::add_out_const, offsets.back());
  }

  EweToSbOp op_;  // the end of the pass
  EngineCmdGroup& group_;
  CommandBuilder<EWE_CFG>& cfg_;
  EweActiOp activation_;  // null if the pass has none
  EweElwOp operation_;    // null if the pass has none
  SbToEweAct1Op source_;  // the beginning of the pass
  bool activatesFirst_ = false;
  bool isExchanged_ = false;  // the engine takes the second operand as the first one
  // Whether each table takes only half of its place on the chip. std::nullopt if there are none.
  std::optional<bool> isPingPong_;
  QuantizedMultiplier first_, second_;  // the factors of the operands, in the engine's order
};

}  // namespace

LogicalResult EweToSbOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::EWE);
  const LogicalResult result = ElementWiseEncoder(*this, group).Encode();
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
