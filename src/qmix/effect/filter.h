// filter.h - effects that let some pitches through.
//
// Each is one or two sections of the second order; only how the coefficients follow from the parameters differs.
#pragma once
#include "qmix/dsp.h"

namespace qmix {

extern const DSPDescription EFFECT_LOWPASS, EFFECT_IT_LOWPASS, EFFECT_LOWPASS_SIMPLE, EFFECT_HIGHPASS,
    EFFECT_PARAM_EQ;

}  // namespace qmix
