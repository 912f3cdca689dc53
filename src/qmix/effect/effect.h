// effect.h - base class of all effects, and their list.
//
// An effect stores the values of its parameters, and is notified of each change. It accepts any number of channels.
// Processing and changes of parameters both hold DspGraph::lock.
#pragma once
#include "qmix/dsp.h"
#include <complex>

namespace qmix {

class Effect : public DSPFilter {
public:
    Effect(SystemI * system, const DSPDescription * description);
    bool HasProcess() const override { return true; }
    AudioResult Reset() override { return RESULT_OK; }
    AudioResult OnSetParameter(u32 index, f32 value) override;
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override;

protected:
    virtual void OnChange(u32 index) {}
    f32 GetRate() const;

    f32 m_values[16] = {};
};

f32 CosineOfTurns(f32 angle);                             // the angle is in turns; uses a table
constexpr f32 FOURIER_FORWARD = -1, FOURIER_INVERSE = 1;  // signs of the rotation
// In place, and not normalised. count: a power of two.
void FourierTransform(std::complex<f32> * values, u32 count, f32 sign);

extern const DSPDescription EFFECT_LOWPASS, EFFECT_IT_LOWPASS, EFFECT_LOWPASS_SIMPLE, EFFECT_HIGHPASS,
    EFFECT_PARAM_EQ;
extern const DSPDescription EFFECT_ECHO, EFFECT_IT_ECHO, EFFECT_CHORUS, EFFECT_FLANGE;
extern const DSPDescription EFFECT_OSCILLATOR, EFFECT_DISTORTION, EFFECT_NORMALIZE, EFFECT_COMPRESSOR;
extern const DSPDescription EFFECT_PITCH_SHIFTER, EFFECT_REVERB, EFFECT_SFX_REVERB;

}  // namespace qmix
