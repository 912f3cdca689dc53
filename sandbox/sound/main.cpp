// Plays a file or an address through the audio library, for a person to hear, or into a WAV file.
//
//     qmixplay music.wav -output winmm -effect "SFX Reverb" -set 1=0 -set 4=3
//     qmixplay http://127.0.0.1:8000/live -wav heard.wav -seconds 10
#include "host/system/text.h"
#include "host/system/thread.h"
#include "qmix/system.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>

using namespace qmix;

struct Wishes {
    const char * file = nullptr;
    const char * effect = nullptr;
    const char * wav = nullptr;
    AudioOutputType output = AUDIO_OUTPUT_AUTO;
    u32 seconds = ~0u;
    f32 values[16] = {};
    bool hasValue[16] = {};
};

static int ShowUse() {
    std::fprintf(stderr,
                 "qmixplay FILE|URL [-output wasapi|winmm|asio|dsound|openal] [-wav FILE] [-seconds N]\n"
                 "         [-effect NAME [-set INDEX=VALUE]...]\nEffects:\n");
    for (const DSPDescription * const * each = EFFECTS; *each; ++each) {
        std::fprintf(stderr, "  \"%s\"\n", (*each)->name);
        for (u32 i = 0; i < (*each)->parameterCount; ++i)
            std::fprintf(stderr, "    %u  %s, %g to %g %s\n", i, (*each)->parameters[i].name,
                         f64{(*each)->parameters[i].min}, f64{(*each)->parameters[i].max},
                         (*each)->parameters[i].label);
    }
    return 2;
}

static bool ReadArguments(int count, char ** arguments, Wishes * wishes) {
    static constexpr struct {
        const char * name;
        AudioOutputType type;
    } OUTPUT_NAMES[] = {{"wasapi", AUDIO_OUTPUT_WASAPI},
                        {"winmm", AUDIO_OUTPUT_WINMM},
                        {"asio", AUDIO_OUTPUT_ASIO},
                        {"dsound", AUDIO_OUTPUT_DSOUND},
                        {"openal", AUDIO_OUTPUT_OPENAL}};
    for (int i = 1; i < count; ++i) {
        const char * const word = arguments[i];
        if (*word != '-') {
            wishes->file = word;
            continue;
        }
        if (++i == count) return false;
        const char * const value = arguments[i];
        u32 index = 0;
        f32 number = 0;
        if (!std::strcmp(word, "-effect"))
            wishes->effect = value;
        else if (!std::strcmp(word, "-wav"))
            wishes->wav = value;
        else if (!std::strcmp(word, "-seconds"))
            wishes->seconds = static_cast<u32>(std::atoi(value));
        else if (!std::strcmp(word, "-set") && std::sscanf(value, "%u=%f", &index, &number) == 2 &&
                 index < 16) {
            wishes->values[index] = number;
            wishes->hasValue[index] = true;
        } else if (!std::strcmp(word, "-output")) {
            for (const auto & each : OUTPUT_NAMES)
                if (!std::strcmp(each.name, value)) wishes->output = each.type;
            if (!wishes->output) return false;
        } else
            return false;
    }
    return wishes->file;
}

static DSPI * AddEffect(AudioSystem * system, AudioChannel channel, const Wishes & wishes) {
    DSPI * unit = nullptr;
    ChannelSlot * slot = nullptr;
    for (const DSPDescription * const * each = EFFECTS; *each; ++each)
        if (!std::strcmp((*each)->name, wishes.effect)) unit = (*each)->create(system);
    if (!unit || ChannelFromHandle(channel, &slot)) return unit;
    for (u32 i = 0; i < 16; ++i)
        if (wishes.hasValue[i]) unit->SetParameter(i, wishes.values[i]);
    constexpr u32 TAIL_MS = 3000;
    slot->SetDelay(CHANNEL_DELAY_END_MS, TAIL_MS);  // an effect may go on behind the sound
    slot->AddDsp(unit);
    return unit;
}

static int Play(AudioSystem * system, const Wishes & wishes) {
    char16_t wav[1024];
    if (wishes.wav) TextFromUtf8(wav, 1024, wishes.wav);
    AudioSystemSelectOutput(system, wishes.wav ? AUDIO_OUTPUT_WAV_WRITER_STEPPED : wishes.output);
    AudioResult result = AudioSystemInit(system, 8, 0, wishes.wav ? wav : nullptr);
    if (result) return std::fprintf(stderr, "no output: %d\n", result), 1;
    AudioSound * sound = nullptr;
    result = AudioSystemCreateSound(system, wishes.file, AUDIO_STREAM | AUDIO_SOFTWARE, nullptr, &sound);
    if (result) return std::fprintf(stderr, "cannot open %s: %d\n", wishes.file, result), 1;
    char name[256];
    sound->GetName(name, sizeof(name));
    std::printf("%s: %u Hz, %u channels\n", name, static_cast<u32>(sound->defaults.frequency),
                sound->channels);
    AudioChannel channel = AUDIO_NO_CHANNEL;
    AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, true, &channel);
    DSPI * const effect = wishes.effect ? AddEffect(system, channel, wishes) : nullptr;
    AudioChannelSetPaused(channel, false);
    constexpr u32 STEP_MS = 10;
    u32 at = 0;
    for (bool playing = true; playing && at / 1000 < wishes.seconds;) {
        if (!wishes.wav) HostSleep(STEP_MS);
        AudioSystemUpdate(system);
        AudioChannelGetPosition(channel, &at, AUDIO_UNIT_MS);
        if (AudioChannelIsPlaying(channel, &playing)) break;
        Tag tag;
        while (!sound->GetTag(nullptr, -1, &tag))
            if (tag.type == TAG_TEXT) std::printf("%s: %s\n", tag.name, static_cast<const char *>(tag.data));
    }
    AudioSoundRelease(sound);
    if (effect) effect->Detach();
    delete effect;
    return 0;
}

int main(int count, char ** arguments) {
    Wishes wishes;
    if (!ReadArguments(count, arguments, &wishes)) return ShowUse();
    AudioSystem * system = nullptr;
    AudioSystemCreate(&system);
    const int result = Play(system, wishes);
    AudioSystemRelease(system);
    return result;
}
