#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"
#include "qir/Float16.h"

// The element-wise engine: an operation on one or two tensors, an activation, or both in a row.
//
// Integers are multiplied by fixed-point factors. The engine shifts by some more bits than its
// command says: the field has only five.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;
using quiren::zuna::QuantizedMultiplier;
using quiren::zuna::V3_0::GetElwHWHiddenShift;
using quiren::zuna::V3_0::GetElwMultiplierAndShifts;

namespace {

// Zero points, where there are integers: of one operand or two, and of the result.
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

std::optional<ElementWiseFunction> GetFunction(ElwMode mode) {
  if (mode == ElwMode::None) return ElementWiseFunction::kNone;
  // The others have an operand in the form that older engines read.
  if (mode < ElwMode::ELW_Abs || mode > ElwMode::ELW_Sqr) return std::nullopt;
  return static_cast<ElementWiseFunction>(mode);
}
std::optional<ActivationFunction> GetFunction(ActiMode mode) {
  switch (mode) {
    case ActiMode::HardSwish:  // another table, but the same way to look it up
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

  void SetFlow() {
    const auto type = op_.getInput().getDefiningOp<EweElwOp>()
                          ? operation_.getResultDataType().getDataType()
                          : activation_.getResultDataType().getDataType();
    Set(EWE_CFG::data_out_type, GetTypeCode(type));
    Set(EWE_CFG::out_tc_en, HasSign(type));
    Set(EWE_CFG::func_order, activatesFirst_);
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
  bool IsMarked(const IntegerNote& mark) const {
    return (operation_ && HasAnyMark(operation_, {mark})) ||
           (activation_ && HasAnyMark(activation_, {mark}));
  }
  // Tables of both the operation and the activation lie whole on the chip, or both in halves.
  LogicalResult SetTableMode(CfgConsumerInterface loader) {
    const bool isInHalves = loader.getCfgOp()->hasAttr(notes::PingPongMode);
    if (isInHalves_.value_or(isInHalves) != isInHalves) return failure();
    isInHalves_ = isInHalves;
    Set(EWE_CFG::cfld_buf_ctrl_mode, !isInHalves);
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
      if (function == ElementWiseFunction::kSubtract) {
        cfg_.Set(EWE_CFG::ewe_func, ElementWiseFunction::kSubtractFrom);
      } else if (function == ElementWiseFunction::kSubtractFrom) {
        cfg_.Set(EWE_CFG::ewe_func, ElementWiseFunction::kSubtract);
      }
    }
    return success();
  }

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

  // Of a sum, the operand with the larger factor comes first; the other one is shifted by the rest.
  void ComputeFactors(float first, std::optional<float> second) {
    const auto type = operation_.getResultDataType().getDataType();
    const bool isProduct = IsMultiplyingElwMode(operation_.getMode());
    const int32_t hiddenShift = GetElwHWHiddenShift(type, isProduct).value_or(0);
    QuantizedMultiplier a = GetElwMultiplierAndShifts(type, first, isProduct);
    if (!second) {
      first_ = a.FitShift(hiddenShift);
      return;
    }
    QuantizedMultiplier b = GetElwMultiplierAndShifts(type, *second, isProduct);
    isExchanged_ = a.shift > b.shift;
    if (isExchanged_) std::swap(a, b);
    first_ = a.FitShift(hiddenShift);
    second_ = QuantizedMultiplier{b.multiplier, b.shift - first_.shift - hiddenShift}.FitShift(0);
  }

  // --- Activation ---

  LogicalResult EncodeActivation() {
    const std::optional<ActivationFunction> function = GetFunction(activation_.getMode());
    const bool isUnknown = activation_.getMode() == ActiMode::HardSwish && !activation_.getLut();
    if (!function || isUnknown) return failure();
    cfg_.Set(EWE_CFG::acti_func, *function);
    Set(EWE_CFG::acti_requant_en, activation_->hasAttr(notes::EnableActRqu));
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

  // What comes in is cut to them.
  void AddBounds() {
    const auto type = activation_.getAct1DataType().getDataType();
    const SmallVector<int64_t, 3> offsets = GetOffsets(activation_);
    const auto toCode = [&](const RealNote& note) -> int64_t {
      const float bound = *GetFloat(activation_, note);
      if (offsets.empty()) return static_cast<int16_t>(quiren::Float16::FromFloat(bound));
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

  LogicalResult AddSlopes() {
    const std::optional<float> positive = GetFloat(activation_, notes::realMultiplier1);
    const std::optional<float> negative = GetFloat(activation_, notes::realMultiplier2);
    const std::optional<float> alpha = GetFloat(activation_, notes::alpha);
    const bool hasHalf = activation_->hasAttr(notes::negMulConst);
    // Between two stages, this command has the zero point.
    const bool isBetween = activatesFirst_ && operation_ && !GetOffsets(operation_).empty();
    if (!positive && !alpha && !hasHalf && !activation_.getSlope() && !isBetween) return success();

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
    } else if (hasHalf) {
      command.Set(EWE_ACT_PRELU::neg_mul_const, GetIntAttr(activation_, notes::negMulConst));
    } else if (alpha) {
      command.Set(EWE_ACT_PRELU::neg_mul_const, quiren::Float16::FromFloat(*alpha));
    }
    if (isBetween) {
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

  // --- Both ---

  // The zero point of the operation's first operand, whichever tensor that is by now.
  int64_t GetFirstOffset() const { return GetOffsets(operation_)[isExchanged_]; }

  void AddRescaling() {
    const SmallVector<int64_t, 3> offsets = GetOffsets(operation_);
    const SmallVector<int64_t, 3> activationOffsets = GetOffsets(activation_);
    if (offsets.empty() && (!activatesFirst_ || activationOffsets.empty())) return;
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
    if (offsets.size() > 2) command.Set(EWE_REQUANT::act2_add_const, offsets[!isExchanged_]);
    command.Set(EWE_REQUANT::add_out_const, offsets.back());
  }

  EweToSbOp op_;
  EngineCmdGroup& group_;
  CommandBuilder<EWE_CFG>& cfg_;
  EweActiOp activation_;
  EweElwOp operation_;
  SbToEweAct1Op source_;
  bool activatesFirst_ = false;
  bool isExchanged_ = false;  // the first tensor is the second operand
  std::optional<bool> isInHalves_;
  QuantizedMultiplier first_, second_;  // of the operation's operands
};

}  // namespace

LogicalResult EweToSbOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::EWE);
  const LogicalResult result = ElementWiseEncoder(*this, group).Encode();
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
