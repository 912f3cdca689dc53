/*
 * Works out how loudly a voice in 3D space sounds from the speakers. VoicePan3D gets the direction
 * from the listener, turns it for the source channels according to the spread, and lets
 * PanToSpeakers split a channel between two neighbours of the speaker ring. The result is blended
 * with the levels of a 2D sound and packed row by row. Two numberings meet here: 3D levels are
 * stored by Speaker::index, 2D levels by output row.
 */
#include "base/rtl/rtlmath.h"
#include "qmix/mix/voicesoftware.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <numbers>

namespace qmix {

constexpr f32 PI = std::numbers::pi_v<f32>;

struct Direction {  // horizontal unit vector from the listener; both 0: none
    f32 right;
    f32 front;
    bool IsNone() const { return right == 0 && front == 0; }
};

// A zero direction with RESULT_OK is a normal result: it stands for no or several listeners, and
// for a sound at the listener's own position.
static AudioResult FindDirection(const SystemI & system, const Voice & voice, Direction * direction) {
    *direction = {};
    if (system.listenerCount != 1) return RESULT_OK;
    const Listener & listener = system.listeners[0];
    Coord3f offset = voice.channel->position, front = {0, 0, 1}, right = {1, 0, 0};
    if (!(voice.mode & AUDIO_HEAD_RELATIVE)) {
        offset = {offset.x - listener.position.x, offset.y - listener.position.y,
                  offset.z - listener.position.z};
        front = listener.forward;
        right = listener.right;
    }
    if (system.flags & AUDIO_INIT_RIGHT_HANDED) {
        offset.z = -offset.z;
        front.z = -front.z;
    }
    const f32 distance = std::sqrt(MathDot3(offset, offset));
    if (!(distance > 0)) return RESULT_OK;
    *direction = {MathDot3(offset, right) / distance, MathDot3(offset, front) / distance};
    // Unit axes give at most 1; the rest allows for rounding. Larger values mean that forward or
    // right is not of unit length.
    return std::abs(direction->right) <= 1.01f && std::abs(direction->front) <= 1.01f ? RESULT_OK
                                                                                      : RESULT_BAD_LISTENER;
}

// Needs at least two channels, since the default case divides by channels - 1. Three channels get
// -1, 0 and 1.
f32 VoiceSpreadPosition(u32 channel, u32 channels) {
    // -1: left end of the spread; 1: right end.
    static constexpr f32 POSITIONS4[] = {-1, 1, 0, 0}, POSITIONS6[] = {-0.5f, 0.5f, 0, 0, -1, 1};
    static constexpr f32 POSITIONS8[] = {-0.333f, 0.333f, 0, 0, -1, 1, -0.667f, 0.667f};
    switch (channels) {
    case 4: return POSITIONS4[channel];
    case 6: return POSITIONS6[channel];
    case 8: return POSITIONS8[channel];
    default: return 2 * static_cast<f32>(channel) / static_cast<f32>(channels - 1) - 1;
    }
}

// Distributes the sound between the two nearest speakers, with constant power.
static void PanToSpeakers(const SystemI & system, const Direction & direction, u32 speakerCount,
                          f32 (*levels)[MAX_BLOCK_CHANNELS], u32 channel) {
    if (direction.IsNone()) {
        for (const Speaker & speaker : system.speakers)
            if (speaker.active && speaker.index != SUBWOOFER)
                levels[speaker.index][channel] = std::numbers::sqrt2_v<f32> / static_cast<f32>(speakerCount);
        return;
    }
    // The loop below would skip a lone speaker, as the gap to itself is 0.
    if (system.speakerRingCount == 1) {
        levels[system.speakerRing[0]->index][channel] = 1;
        return;
    }
    f32 angle = std::atan2(direction.right, direction.front) * (180 / PI);
    if (angle < 0) angle += 360;
    for (u32 i = 0; i < system.speakerRingCount; ++i) {
        const Speaker & left = *system.speakerRing[i];
        const Speaker & right = *system.speakerRing[(i + 1) % system.speakerRingCount];
        // With speakers at 330 and 30, the gap is 60. A sound at 345 has offset 15, so the left
        // speaker gets sqrt(0.75) = 0.866 and the right one sqrt(0.25) = 0.5; the squares add up
        // to 1. The ring must be sorted by rising angle.
        const f32 gap = static_cast<f32>((right.angle + 360 - left.angle) % 360);
        const f32 offset = std::fmod(angle + 360 - static_cast<f32>(left.angle), 360.0f);
        // A sound exactly at the right speaker is left to the next pair, where its offset is 0.
        if (gap == 0 || offset >= gap) continue;
        levels[left.index][channel] = std::sqrt(1 - offset / gap);
        levels[right.index][channel] = std::sqrt(offset / gap);
        return;
    }
}

// The levels of a 2D sound, by the channel's pan or speaker levels.
static void Build2DLevels(const Voice & voice, u32 channels, f32 (*levels)[MAX_BLOCK_CHANNELS]) {
    const ChannelSlot & channel = *voice.channel;
    const SystemI & system = *voice.system;
    // The channel's array has maxInputChannels values per speaker, not MAX_BLOCK_CHANNELS, so it
    // is copied row by row. Without an array, the pan decides.
    if (channel.speakerControl == CHANNEL_SPEAKER_LEVELS && channel.speakerLevels) {
        for (u32 speaker = 0; speaker < std::min(system.settings.outputChannels, MAX_SPEAKERS); ++speaker)
            std::copy_n(channel.speakerLevels + speaker * system.settings.maxInputChannels, channels,
                        levels[speaker]);
        return;
    }
    const u32 channelOrder = voice.sound ? voice.sound->channelOrder : 0;
    SpeakerBuildMatrix(system.settings.speakers,
                       channel.speakerControl == CHANNEL_SPEAKER_MIX
                           ? channel.speakerMix
                           : SpeakerLevelsFromPan(channel.pan, channels, channelOrder),
                       channels, levels, channelOrder);
}

// Replaces the first two rows by a matrix-encoded stereo signal.
static void EncodeSurround(u32 channels, f32 (*levels)[MAX_BLOCK_CHANNELS]) {
    // A source channel is encoded as a mono signal whose mix is its eight speaker levels. Rows
    // from 2 on keep their values.
    for (u32 i = 0; i < channels; ++i) {
        constexpr u32 SOURCE_CHANNELS = 1;
        f32 encoded[MAX_SPEAKERS][MAX_BLOCK_CHANNELS];
        SpeakerBuildMatrix(AUDIO_SPEAKERS_ENCODED,
                           {levels[0][i], levels[1][i], levels[2][i], levels[3][i], levels[4][i],
                            levels[5][i], levels[6][i], levels[7][i]},
                           SOURCE_CHANNELS, encoded);
        levels[0][i] = encoded[0][0];
        levels[1][i] = encoded[1][0];
    }
}

// packedLevels gets rows * channels values without gaps. Zero rows mean that there is no matrix:
// after an error, when angle is not set either, or for mono and raw output, when it is.
AudioResult VoicePan3D(const Voice & voice, u32 channels, f32 * packedLevels, u32 * rows, f32 * angle) {
    *rows = 0;
    const SystemI & system = *voice.system;
    Direction centre;
    const AudioResult result = FindDirection(system, voice, &centre);
    // The clamp below is needed because FindDirection lets values up to 1.01 pass, for which acos
    // has no result.
    if (result) return result;
    *angle = centre.IsNone() ? 0 : std::acos(std::clamp(centre.front, -1.0f, 1.0f)) * (180 / PI);
    const AudioSpeakerMode mode = system.settings.speakers;
    if (mode == AUDIO_SPEAKERS_MONO || mode == AUDIO_SPEAKERS_RAW) return RESULT_OK;
    // Rows by Speaker::index.
    f32 levels[MAX_SPEAKERS][MAX_BLOCK_CHANNELS] = {}, levels2d[MAX_SPEAKERS][MAX_BLOCK_CHANNELS] = {};
    u32 speakers = 0;
    for (const Speaker & speaker : system.speakers) speakers += speaker.active && speaker.index != SUBWOOFER;
    const f32 spread = channels > 1 ? voice.channel->spread * (PI / 180) : 0;
    for (u32 i = 0; i < channels; ++i) {
        Direction direction = centre;
        if (spread != 0) {
            // Stereo with a spread of 90 degrees, straight ahead: channel 0 has position -1, so
            // the angle is 45 degrees and the direction becomes right -0.707, front 0.707. Channel
            // 1 goes as far to the right.
            const f32 angle = VoiceSpreadPosition(i, channels) * spread * -0.5f;
            direction = {std::cos(angle) * centre.right - std::sin(angle) * centre.front,
                         std::sin(angle) * centre.right + std::cos(angle) * centre.front};
        }
        PanToSpeakers(system, direction, std::max(speakers, 1u), levels, i);
    }
    if (mode == AUDIO_SPEAKERS_ENCODED) EncodeSurround(channels, levels);
    const f32 level3D = voice.channel->level3D;
    if (level3D < 1) Build2DLevels(voice, channels, levels2d);
    // Maps output rows to Speaker::index: in quad mode, row 2 takes the levels of speaker 4. The
    // first two tables have four and five entries, so outputChannels must not exceed that in their
    // modes.
    static constexpr u32 QUAD[] = {0, 1, 4, 5}, SURROUND[] = {0, 1, 2, 4, 5},
                         ALL_SPEAKERS[] = {0, 1, 2, 3, 4, 5, 6, 7};
    const u32 * const speakerOfRow = mode == AUDIO_SPEAKERS_QUAD       ? QUAD
                                     : mode == AUDIO_SPEAKERS_SURROUND ? SURROUND
                                                                       : ALL_SPEAKERS;
    // Low frequencies have no direction: the subwoofer has the channel's own level.
    const f32 bass = channels == 1 ? voice.channel->speakerMix.lowFrequency : 0;
    *rows = std::min(system.settings.outputChannels, MAX_SPEAKERS);
    for (u32 row = 0; row < *rows; ++row)
        for (u32 i = 0; i < channels; ++i)
            *packedLevels++ = speakerOfRow[row] == SUBWOOFER
                                  ? bass
                                  : levels[speakerOfRow[row]][i] * level3D + levels2d[row][i] * (1 - level3D);
    return RESULT_OK;
}

}  // namespace qmix
