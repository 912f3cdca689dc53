#include "qmix/system.h"
#include "testlib/mixer.h"

using namespace qmix;

template <class DESCRIPTION>
static std::string
TakeAll(PluginList<DESCRIPTION> * list) {  // unregisters all, and returns their names in order
    std::string names;
    const DESCRIPTION * first = nullptr;
    for (; !list->Get(0, &first); list->Unregister(0)) names += std::string(first->name) + ", ";
    EXPECT_EQ(list->Unregister(0), RESULT_NO_PLUGIN);
    return names;
}

TEST(Plugins, ListedInRegistrationOrder) {
    Mixer mixer;
    SystemI & system = *mixer.system;
    for (const DSPDescription * const effect : system.effects) {
        DSPI * unit = nullptr;
        EXPECT_EQ(system.CreateDspByDescription(effect, &unit), RESULT_OK);
        EXPECT_EQ(unit->GetDescription(), effect);
        delete unit;
    }
    DSPI * unit = nullptr;
    const DSPDescription own = {
        "Own",   DSP_LOWPASS, 0,
        nullptr, 0,           [](SystemI * system) -> DSPI * { return new DSPFilter(system, nullptr); }};
    u32 index = 0;
    EXPECT_EQ(system.CreateDspByDescription(nullptr, &unit), RESULT_BAD_ARGUMENT);
    EXPECT_EQ(system.effects.Register(nullptr), RESULT_BAD_ARGUMENT);
    EXPECT_EQ(system.effects.Register(&own, &index), RESULT_OK);
    EXPECT_EQ(index, 16u);
    EXPECT_EQ(TakeAll(&system.codecs),
              "QMIX Tag Reader Codec, QMIX Wav Codec, QMIX Raw Codec, QMIX User Reader Codec, ");
    EXPECT_EQ(
        TakeAll(&system.effects),
        "QMIX Oscillator, QMIX Lowpass, QMIX IT Lowpass, QMIX Lowpass Simple, QMIX Highpass, QMIX Echo, "
        "QMIX Flange, QMIX Distortion, QMIX Normalize, QMIX ParamEQ, QMIX Pitch Shifter, QMIX Chorus, "
        "QMIX Reverb, QMIX IT Echo, QMIX Compressor, SFX Reverb, Own, ");
    EXPECT_EQ(system.CreateDsp(DSP_LOWPASS, &unit), RESULT_NO_PLUGIN);
    EXPECT_EQ(system.CreateDsp(DSP_MIXER, &unit), RESULT_OK) << "it is no plug-in";
    delete unit;
    AudioSystem * otherSystem = nullptr;
    AudioSystemCreate(&otherSystem);
    TakeAll(&otherSystem->outputs);
    EXPECT_EQ(AudioSystemSelectOutput(otherSystem, AUDIO_OUTPUT_NO_SOUND), RESULT_NO_PLUGIN);
    AudioSystemRelease(otherSystem);
}
