// Plays a file or URL through the audio library, for listening tests, or renders it to a WAV file.
//
//     qmixplay music.wav -output winmm -effect "SFX Reverb" -set 1=0 -set 4=3
//     qmixplay http://127.0.0.1:8000/live -wav output.wav -seconds 10
#include "host/system/text.h"
#include "host/system/thread.h"
#include "qmix/system.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>

using namespace qmix;

constexpr u32 MAX_PARAMETERS = 16;

struct Options {
    const char * source = nullptr;
    const char * effectName = nullptr;
    const char * wavPath = nullptr;
    AudioOutputType output = AUDIO_OUTPUT_AUTO;
    // The largest value stands for no limit: a position in milliseconds, divided by 1000, cannot
    // reach it.
    u32 seconds = ~0u;
    f32 parameters[MAX_PARAMETERS] = {};
    // Tells a parameter set to 0 from one that was not given and keeps the effect's own value.
    bool hasParameter[MAX_PARAMETERS] = {};
};

static int PrintUsage() {
    std::fprintf(stderr,
                 "qmixplay FILE|URL [-output wasapi|winmm|asio|dsound|openal] [-wav FILE] [-seconds N]\n"
                 "         [-effect NAME [-set INDEX=VALUE]...]\nEffects:\n");
    // The list ends with a null pointer, here and in AddEffect.
    for (const DSPDescription * const * effect = EFFECTS; *effect; ++effect) {
        std::fprintf(stderr, "  \"%s\"\n", (*effect)->name);
        for (u32 i = 0; i < (*effect)->parameterCount; ++i)
            std::fprintf(stderr, "    %u  %s, %g to %g %s\n", i, (*effect)->parameters[i].name,
                         f64{(*effect)->parameters[i].min}, f64{(*effect)->parameters[i].max},
                         (*effect)->parameters[i].label);
    }
    return 2;
}

// Takes the source from any argument without a leading dash, the last one if there are several.
// Every option needs a value after it; false leads to the usage text.
static bool ReadArguments(int count, char ** arguments, Options * options) {
    static constexpr struct {
        const char * name;
        AudioOutputType type;
    } OUTPUT_NAMES[] = {{"wasapi", AUDIO_OUTPUT_WASAPI},
                        {"winmm", AUDIO_OUTPUT_WINMM},
                        {"asio", AUDIO_OUTPUT_ASIO},
                        {"dsound", AUDIO_OUTPUT_DSOUND},
                        {"openal", AUDIO_OUTPUT_OPENAL}};
    for (int i = 1; i < count; ++i) {
        const char * const option = arguments[i];
        if (*option != '-') {
            options->source = option;
            continue;
        }
        if (++i == count) return false;
        const char * const value = arguments[i];
        u32 parameterIndex = 0;
        f32 parameterValue = 0;
        if (!std::strcmp(option, "-effect"))
            options->effectName = value;
        else if (!std::strcmp(option, "-wav"))
            options->wavPath = value;
        else if (!std::strcmp(option, "-seconds"))
            options->seconds = static_cast<u32>(std::atoi(value));
        else if (!std::strcmp(option, "-set") &&
                 std::sscanf(value, "%u=%f", &parameterIndex, &parameterValue) == 2 &&
                 parameterIndex < MAX_PARAMETERS) {
            options->parameters[parameterIndex] = parameterValue;
            options->hasParameter[parameterIndex] = true;
        } else if (!std::strcmp(option, "-output")) {
            for (const auto & output : OUTPUT_NAMES)
                if (!std::strcmp(output.name, value)) options->output = output.type;
            // An unknown name has changed nothing, so the output is still zero unless an earlier
            // option set it.
            if (!options->output) return false;
        } else
            return false;
    }
    return options->source;
}

// Gives back an effect that the caller has to detach and delete, even if the channel has ended and
// it was never added. For an unknown name it gives null, and the sound plays without an effect.
static DSPI * AddEffect(AudioSystem * system, AudioChannel channel, const Options & options) {
    DSPI * effect = nullptr;
    ChannelSlot * slot = nullptr;
    for (const DSPDescription * const * description = EFFECTS; *description; ++description)
        if (!std::strcmp((*description)->name, options.effectName)) effect = (*description)->create(system);
    if (!effect || ChannelFromHandle(channel, &slot))
        return effect;  // unknown effect, or the channel has ended
    // Parameters are set before AddDsp, so that the effect starts with them from the first sample.
    for (u32 i = 0; i < MAX_PARAMETERS; ++i)
        if (options.hasParameter[i]) effect->SetParameter(i, options.parameters[i]);
    constexpr u32 TAIL_MS = 3000;  // the effect fades out after the sound has ended
    // The channel counts as playing during this time, which keeps the loop in Play going until the
    // tail is out.
    slot->SetDelay(CHANNEL_DELAY_END_MS, TAIL_MS);
    slot->AddDsp(effect);
    return effect;
}

static int Play(AudioSystem * system, const Options & options) {
    char16_t wavPath[1024];
    if (options.wavPath) TextFromUtf8(wavPath, 1024, options.wavPath);
    // A WAV path wins over -output. The output has to be chosen before AudioSystemInit starts it.
    AudioSystemSelectOutput(system, options.wavPath ? AUDIO_OUTPUT_WAV_WRITER_STEPPED : options.output);
    AudioResult result = AudioSystemInit(system, 8, 0, options.wavPath ? wavPath : nullptr);
    // Results are zero on success; the comma drops what fprintf returns, so the function gives 1.
    if (result) return std::fprintf(stderr, "no output: %d\n", result), 1;
    AudioSound * sound = nullptr;
    result = AudioSystemCreateSound(system, options.source, AUDIO_STREAM | AUDIO_SOFTWARE, nullptr, &sound);
    if (result) return std::fprintf(stderr, "cannot open %s: %d\n", options.source, result), 1;
    char name[256];
    sound->GetName(name, sizeof(name));
    std::printf("%s: %u Hz, %u channels\n", name, static_cast<u32>(sound->defaults.frequency),
                sound->channels);
    AudioChannel channel = AUDIO_NO_CHANNEL;
    // Starts paused, so that AddEffect can put the effect in before anything is heard.
    AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, true, &channel);
    DSPI * const effect = options.effectName ? AddEffect(system, channel, options) : nullptr;
    AudioChannelSetPaused(channel, false);
    constexpr u32 STEP_MS = 10;
    u32 positionMs = 0;
    // The limit is measured in the sound, not in real time, and so holds for a WAV file as well.
    // With 10 seconds, a position of 9999 gives 9 and goes on; 10000 gives 10 and stops.
    for (bool isPlaying = true; isPlaying && positionMs / 1000 < options.seconds;) {
        // The stepped writer moves on with each update, so a file is rendered as fast as the
        // machine allows; a real output plays by itself and only needs regular updates.
        if (!options.wavPath) HostSleep(STEP_MS);
        AudioSystemUpdate(system);
        AudioChannelGetPosition(channel, &positionMs, AUDIO_UNIT_MS);
        // An error here means that the channel is gone, which is an end like any other.
        if (AudioChannelIsPlaying(channel, &isPlaying)) break;
        Tag tag;
        // Goes on until no tag is left, since a live stream can send new ones while it plays.
        // Those that are not text are taken out, too, but not printed.
        while (!sound->GetTag(nullptr, -1, &tag))
            if (tag.type == TAG_TEXT) std::printf("%s: %s\n", tag.name, static_cast<const char *>(tag.data));
    }
    AudioSoundRelease(sound);
    // The effect was made by AddEffect and belongs to this function. It leaves the channel before
    // it is deleted, and both happen while the system still exists, as main releases that
    // afterwards.
    if (effect) effect->Detach();
    delete effect;
    return 0;
}

int main(int count, char ** arguments) {
    Options options;
    // The exit code is 2 for wrong arguments, 1 if the output or the source cannot be opened, and
    // 0 after playing.
    if (!ReadArguments(count, arguments, &options)) return PrintUsage();
    AudioSystem * system = nullptr;
    AudioSystemCreate(&system);
    const int result = Play(system, options);
    AudioSystemRelease(system);
    return result;
}
