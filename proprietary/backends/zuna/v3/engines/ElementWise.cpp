#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"
#include "qir/Float16.h"

// The commands of the element-wise engine. In one pass, it computes an operation on one or two
// tensors (zuna.EWE_ELW), an activation function (zuna.EWE_ACTI), or one after the other.
//
// To bring integers to the scale of the result, the engine multiplies them and shifts the product
// to the right. A part of the shift is built into the engine: the hidden shift. The command only
// holds the rest, in five bits.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;
using quiren::zuna::QuantizedMultiplier;
using quiren::zuna::V3_0::GetElwHWHiddenShift;
using quiren::zuna::V3_0::GetElwMultiplierAndShifts;

namespace {

// Returns the zero points with which `op` is annotated: those of its operands, and then that of its
// result. A maximum or minimum has none for its second operand. Returns an empty vector if `op` is
// null or has no zero points, which is normal for floats and for functions that the engine computes
// with a lookup table.
SmallVector<int64_t, 3> GetOffsets(Operation* op) {
  SmallVector<int64_t, 3> offsets;
  for (const IntegerAnnotation& annotation :
       {annotations::input1Offset, annotations::input2Offset, annotations::outputOffset}) {
    if (op && op->hasAttr(annotation)) offsets.push_back(GetIntAttr(op, annotation));
  }
  return offsets;
}
// Returns the value of the annotation, or std::nullopt if the operation hasn't got it.
std::optional<float> GetFloat(Operation* op, const RealAnnotation& annotation) {
  auto attribute = op->getAttrOfType<FloatAttr>(annotation);
  return attribute ? std::optional<float>(attribute.getValueAsDouble()) : std::nullopt;
}

// Return the value that stands for `mode` in the command's field `ewe_func` or `acti_func`.
// Usually, it is the number of the mode. Return std::nullopt if the encoder doesn't support the
// mode.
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

  // Sets the type of the result, which is that of the last computation: `operation_` or
  // `activation_`. Also sets which of the two comes first, where the engine reads its first
  // operand, and where it writes the result.
  void SetFlow() {
    const bool endsWithOperation = bool(op_.getInput().getDefiningOp<EweElwOp>());
    const auto type = endsWithOperation ? operation_.getResultDataType().getDataType()
                                        : activation_.getResultDataType().getDataType();
    Set(EWE_CFG::data_out_type, GetTypeCode(type));
    Set(EWE_CFG::out_tc_en, HasSign(type));
    Set(EWE_CFG::func_order, activatesFirst_);

    // The first operand comes from the share buffer, or from the convolution engine directly.
    auto mover = source_.getInput().getDefiningOp<ConvToSbOp>();
    Set(EWE_CFG::rqu_acti_link, mover && mover->hasAttr(annotations::IsDirectLink));
    SetWrittenBanks(cfg_, op_);
    Set(EWE_CFG::act1_rsbuf_mode, 1);
    SetFromAttrs(cfg_, source_,
                 {{EWE_CFG::act1_rsbuf_startaddr, annotations::RSBufStartAddr},
                  {EWE_CFG::act1_rsbuf_endaddr, annotations::RSBufEndAddr}});

    // Set the signals between this engine and CFLD, the loader of its tables, except for those of
    // lookup tables.
    Set(EWE_CFG::wait_cfld_ewe_const, HasSignal(annotations::cfld_ewe_const.wait));
    Set(EWE_CFG::wakeup_ewe_cfld_const, HasSignal(annotations::ewe_cfld_const.wakeup));
    Set(EWE_CFG::cfld_buf_ctrl_mode, 1);  // SetTableMode can change this
  }
  // Returns whether the operation or the activation has this signal.
  bool HasSignal(const IntegerAnnotation& signal) const {
    return (operation_ && HasAnySignal(operation_, {signal})) ||
           (activation_ && HasAnySignal(activation_, {signal}));
  }
  // Sets whether the table of `loader` is loaded as a whole, or in parts: one for each tile. The
  // operation and the activation can both have a table, but the command has a single field for
  // this. So the function fails if one table is loaded as a whole and the other one in parts.
  LogicalResult SetTableMode(CfgConsumerInterface loader) {
    const bool isPingPong = loader.getCfgOp()->hasAttr(annotations::PingPongMode);
    if (isPingPong_.value_or(isPingPong) != isPingPong) return failure();
    isPingPong_ = isPingPong;
    Set(EWE_CFG::cfld_buf_ctrl_mode, !isPingPong);
    return success();
  }

  //===-- Operation --===//

  // Sets the fields for an element-wise operation, such as a sum of two tensors. Fails if the
  // encoder doesn't support this operation, or the way in which it gets its second operand.
  LogicalResult EncodeOperation() {
    const std::optional<ElementWiseFunction> function = GetFunction(operation_.getMode());
    if (!function || failed(SetSecondTensor())) return failure();
    cfg_.Set(EWE_CFG::ewe_func, *function);

    // For quantized numbers, there are factors that bring the operands to the scale of the result.
    if (const std::optional<float> factor = GetFloat(operation_, annotations::realMultiplier1)) {
      Set(EWE_CFG::ewe_requant_en, 1);
      ComputeFactors(*factor, GetFloat(operation_, annotations::realMultiplier2));
    }
    if (isExchanged_) ExchangeOperands(*function);
    return success();
  }

  // Lets the engine exchange its two operands, which is what the field `large_scale_for_2nd_tensor`
  // does. For the difference a - b, its first operand is then b. So its function must be
  // kSubtractFrom: the second operand minus the first one.
  void ExchangeOperands(ElementWiseFunction function) {
    Set(EWE_CFG::large_scale_for_2nd_tensor, 1);
    if (function == ElementWiseFunction::kSubtract) {
      cfg_.Set(EWE_CFG::ewe_func, ElementWiseFunction::kSubtractFrom);
    } else if (function == ElementWiseFunction::kSubtractFrom) {
      cfg_.Set(EWE_CFG::ewe_func, ElementWiseFunction::kSubtract);
    }
  }

  // Tells the engine where the second operand comes from, if there is one: from a table with values
  // for the channels, or from the share buffer. Fails if it comes from elsewhere.
  LogicalResult SetSecondTensor() {
    if (!operation_.getAct2()) return success();
    Operation* const producer = operation_.getAct2().getDefiningOp();
    if (auto table = dyn_cast<CfldBnOp>(producer)) return SetSecondTable(table);
    if (!isa<SbToEweAct2Op>(producer)) return failure();

    // Tell whether the engine must repeat the operand's only channel, or its only pixel.
    if (operation_->hasAttr(annotations::enableCBroadcast)) {
      cfg_.Set(EWE_CFG::broadcast_mode, Broadcast::kChannel);
      Set(EWE_CFG::broadcast_sb_hl_switch, 1);
    } else if (operation_->hasAttr(annotations::enableXYBroadcast)) {
      cfg_.Set(EWE_CFG::broadcast_mode, Broadcast::kPixel);
    }
    Set(EWE_CFG::act2_rsbuf_mode, 1);
    SetFromAttrs(cfg_, producer,
                 {{EWE_CFG::act2_rsbuf_startaddr, annotations::RSBufStartAddr},
                  {EWE_CFG::act2_rsbuf_endaddr, annotations::RSBufEndAddr}});
    return success();
  }
  LogicalResult SetSecondTable(CfldBnOp table) {
    cfg_.Set(EWE_CFG::broadcast_mode, Broadcast::kTable);
    Set(EWE_CFG::bn_1ch_en, qir::GetValueShape(table.getInput()).GetNumElements() == 1);
    SetFromAttrs(cfg_, table,
                 {{EWE_CFG::bn_const_sram_startptr_0, annotations::SramPtr0},
                  {EWE_CFG::bn_const_sram_startptr_1, annotations::SramPtr1}});
    return SetTableMode(table);
  }

  // The engine multiplies its operands by factors, to bring them to the scale of the result.
  // Converts these factors to the form that the command holds: a multiplier and a shift. The engine
  // always shifts by `hiddenShift` bits, and the command's shift only says how many more. `second`
  // is std::nullopt unless the operation is a sum or a difference.
  void ComputeFactors(float first, std::optional<float> second) {
    const auto type = operation_.getResultDataType().getDataType();
    const bool isProduct = IsMultiplyingElwMode(operation_.getMode());
    const int32_t hiddenShift = GetElwHWHiddenShift(type, isProduct).value_or(0);
    QuantizedMultiplier a = GetElwMultiplierAndShifts(type, first, isProduct);
    if (!second) {
      first_ = a.FitShift(hiddenShift);
      return;
    }

    // The engine shifts the second operand, adds it to the first one, and then shifts the sum. So
    // the second operand is shifted in both steps, and the operand with the smaller shift must come
    // first.
    QuantizedMultiplier b = GetElwMultiplierAndShifts(type, *second, isProduct);
    isExchanged_ = a.shift > b.shift;
    if (isExchanged_) std::swap(a, b);

    // Say `a` needs a shift of 20 bits, and `b` needs 23. Then the engine shifts the second operand
    // by 3 bits, adds it to the first one, and shifts the sum by 20 bits. These 20 bits include the
    // hidden shift, so `first_.shift` only holds the rest.
    first_ = a.FitShift(hiddenShift);
    const int32_t shiftOfSum = first_.shift + hiddenShift;
    second_ = QuantizedMultiplier{b.multiplier, b.shift - shiftOfSum}.FitShift(/*hiddenShift=*/0);
  }

  //===-- Activation --===//

  // Sets the fields for an activation function, such as a ReLU, and adds the commands with its
  // parameters. Fails if the encoder doesn't support it.
  LogicalResult EncodeActivation() {
    const std::optional<ActivationFunction> function = GetFunction(activation_.getMode());
    const bool lacksTable = activation_.getMode() == ActiMode::HardSwish && !activation_.getLut();
    if (!function || lacksTable) return failure();
    cfg_.Set(EWE_CFG::acti_func, *function);
    Set(EWE_CFG::acti_requant_en, activation_->hasAttr(annotations::EnableActRqu));
    Set(EWE_CFG::type_conv_in_acti, ActivationChangesType());
    if (activation_.getLut()) SetLookupTable();
    if (activation_->hasAttr(annotations::realMax)) AddBounds();
    return AddSlopes();
  }

  bool ActivationChangesType() {
    using quiren::qir::IsSignedInteger;
    const auto from = activation_.getAct1DataType().getDataType(),
               to = activation_.getResultDataType().getDataType();
    return GetTypeCode(from) != GetTypeCode(to) || IsSignedInteger(from) != IsSignedInteger(to);
  }

  // Tells which lookup table to use, and sets the signals between this engine and the loader of the
  // table.
  void SetLookupTable() {
    SetFromAttrs(
        cfg_, activation_.getLut().getDefiningOp(),
        {{EWE_CFG::lut_sel_0, annotations::LutSel0}, {EWE_CFG::lut_sel_1, annotations::LutSel1}});
    SetFromAttrs(cfg_, activation_,
                 {{EWE_CFG::wait_cfld_ewe_lut, annotations::cfld_ewe_lut.wait},
                  {EWE_CFG::wakeup_ewe_cfld_lut, annotations::ewe_cfld_lut.wakeup}});
  }

  // Returns a bound in the type of the activation's input: in half precision, or quantized.
  int64_t EncodeBound(const RealAnnotation& annotation) {
    const float bound = *GetFloat(activation_, annotation);
    const SmallVector<int64_t, 3> offsets = GetOffsets(activation_);
    const bool isFloat = offsets.empty();
    if (isFloat) return static_cast<int16_t>(quiren::Float16::FromFloat(bound));

    const float steps = std::round(bound / *GetFloat(activation_, annotations::input1Scale));
    const int64_t code = quiren::SaturatingCast<int32_t>(steps) + offsets.front();
    const auto type = activation_.getAct1DataType().getDataType();
    if (quiren::qir::IsUnsignedInteger(type)) return std::clamp<int64_t>(code, 0, UINT8_MAX);
    if (quiren::zuna::Is8Bit(type)) return std::clamp<int64_t>(code, INT8_MIN, INT8_MAX);
    return std::clamp<int64_t>(code, INT16_MIN, INT16_MAX);
  }

  // Adds the command with the bounds to which an activation clamps its input, as a ReLU6 does to
  // the range from 0 to 6. For a ReLU on floats, the engine ignores the upper bound.
  void AddBounds() {
    group_.Add<EWE_ACT_RELU>()
        .Set(EWE_ACT_RELU::acti_relu_max, EncodeBound(annotations::realMax))
        .Set(EWE_ACT_RELU::acti_relu_min, EncodeBound(annotations::realMin));
  }

  // Returns whether an operation on integers follows the activation. Then the activation must give
  // its result the zero point of that operation's operand.
  bool IsBeforeIntegerOperation() const {
    return activatesFirst_ && operation_ && !GetOffsets(operation_).empty();
  }

  // Adds the command EWE_ACT_PRELU if the activation needs it. It tells the element-wise engine the
  // factors for positive and for negative numbers, and normally the zero point of the result.
  LogicalResult AddSlopes() {
    const bool hasFactors = GetFloat(activation_, annotations::realMultiplier1) ||
                            GetFloat(activation_, annotations::alpha) ||
                            activation_->hasAttr(annotations::negMulConst);
    if (!hasFactors && !activation_.getSlope() && !IsBeforeIntegerOperation()) return success();
    auto& command = group_.Add<EWE_ACT_PRELU>();
    SetFactors(command);
    if (IsBeforeIntegerOperation()) {
      command.Set(EWE_ACT_PRELU::acti_prelu_zp, GetFirstOffset());
    } else if (const auto offsets = GetOffsets(activation_); !offsets.empty()) {
      command.Set(EWE_ACT_PRELU::acti_prelu_zp, offsets.back());
    }

    // If each channel has a slope of its own, tell where the table of slopes is.
    if (!activation_.getSlope()) return success();
    auto table = activation_.getSlope().getDefiningOp<CfldPreluOp>();
    Set(EWE_CFG::prelu_const_channelwise_en, 1);
    SetFromAttrs(command, table,
                 {{EWE_ACT_PRELU::sram_startptr_0, annotations::SramPtr0},
                  {EWE_ACT_PRELU::sram_startptr_1, annotations::SramPtr1}});
    return SetTableMode(table);
  }

  // Sets the factors for positive and for negative numbers. For integers, each normally consists of
  // a multiplier and a shift. For floats and for an ELU, only negative numbers have a factor.
  void SetFactors(CommandBuilder<EWE_ACT_PRELU>& command) {
    if (const auto positive = GetFloat(activation_, annotations::realMultiplier1)) {
      const QuantizedMultiplier factor = QuantizeFactor(*positive);
      command.Set(EWE_ACT_PRELU::pos_mul_const, factor.multiplier);
      command.Set(EWE_ACT_PRELU::pos_shift_const, factor.shift);
    }
    if (const auto negative = GetFloat(activation_, annotations::realMultiplier2)) {
      const QuantizedMultiplier factor = QuantizeFactor(*negative);
      command.Set(EWE_ACT_PRELU::neg_mul_const, factor.multiplier);
      command.Set(EWE_ACT_PRELU::neg_shift_const, factor.shift);
    } else if (activation_->hasAttr(annotations::negMulConst)) {
      command.Set(EWE_ACT_PRELU::neg_mul_const, GetIntAttr(activation_, annotations::negMulConst));
    } else if (const auto alpha = GetFloat(activation_, annotations::alpha)) {
      command.Set(EWE_ACT_PRELU::neg_mul_const, quiren::Float16::FromFloat(*alpha));
    }
  }

  // Returns `factor` as a multiplier and a shift, as the command holds it. The engine always shifts
  // by `hiddenShift` bits, and the command's shift only says how many more.
  QuantizedMultiplier QuantizeFactor(float factor) {
    const auto type = activation_.getResultDataType().getDataType();
    const int32_t hiddenShift = GetElwHWHiddenShift(type, /*isProduct=*/false).value_or(0);
    return quiren::zuna::QuantizeMultiplier(factor).FitShift(hiddenShift);
  }

  //===-- Operation and activation together --===//

  // Returns the zero point of the operand that the engine takes as the first one.
  int64_t GetFirstOffset() const { return GetOffsets(operation_)[isExchanged_ ? 1 : 0]; }

  // Adds the command EWE_REQUANT, which holds the factors and the zero points of `operation_`.
  // There is one exception: if the engine computes the activation first, the field `act1_add_const`
  // holds the zero point of the activation's input. Adds no command if none of these zero points
  // exist, as for floats.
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
    if (offsets.empty()) return;  // there is no operation, or one on floats

    command.Set(EWE_REQUANT::act1_mul_const, first_.multiplier);
    command.Set(EWE_REQUANT::act1_shift_const, first_.shift);
    command.Set(EWE_REQUANT::act2_mul_const, second_.multiplier);
    command.Set(EWE_REQUANT::act2_shift_const, second_.shift);
    const bool hasSecondOperand = offsets.size() > 2;
    if (hasSecondOperand) {
      command.Set(EWE_REQUANT::act2_add_const, offsets[isExchanged_ ? 0 : 1]);
    }
    command.Set(EWE_REQUANT::add_out_const, offsets.back());
  }

  EweToSbOp op_;  // the end of the pass
  EngineCmdGroup& group_;
  CommandBuilder<EWE_CFG>& cfg_;
  EweActiOp activation_;  // null if the pass has none
  EweElwOp operation_;    // null if the pass has none
  SbToEweAct1Op source_;  // the beginning of the pass
  bool activatesFirst_ = false;
  bool isExchanged_ = false;  // whether the engine gets the second operand as its first one
  // Whether each tile loads its own part of the tables. std::nullopt if there are none, or only a
  // lookup table.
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
