// Matrices from the channels of a source to the speakers.
#include "qmix/system.h"
#include <algorithm>
#include <cmath>

namespace qmix {

namespace {
enum SpeakerId : u8 {  // front, back and side, each with left and right; FC: centre, LF: subwoofer
    FL,
    FR,
    FC,
    LF,
    BL,
    BR,
    SL,
    SR,
    // One past the last speaker and so no valid index into the arrays of eight levels. It has to
    // be tested before a lookup.
    NONE
};

struct Weight {  // weight of a speaker's requested level
    SpeakerId speaker = NONE;
    // A bare {FL} in the table below keeps this default and takes the speaker's full level.
    f32 weight = 1;
};
struct Downmix {
    AudioSpeakerMode speakers;
    u32 channels;
    // Rows are output speakers and columns are source channels. Cells left out of an initializer
    // get the defaults of Weight, with speaker NONE, so the table can shorten its rows and still
    // be silent there.
    Weight rows[8][8];
};
}  // namespace

static constexpr Weight o = {};
// The weight scales the requested level: a centre level of 0.8 reaches the output as 0.4 here.
static constexpr Weight Half(SpeakerId speaker) { return {speaker, 0.5f}; }
static constexpr Weight ThreeQuarters(SpeakerId speaker) { return {speaker, 0.75f}; }
static constexpr Weight Quarter(SpeakerId speaker) { return {speaker, 0.25f}; }

// One row per speaker of the mode, one column per channel. o: silent.
// clang-format off
static constexpr Downmix DOWNMIXES[] = {
    {AUDIO_SPEAKERS_MONO, 4, {{{FL}, o, Half(BL), o}}},
    {AUDIO_SPEAKERS_MONO, 6, {{{FL}, {FR}, {FC}, {LF}, {BL}, {BR}}}},
    {AUDIO_SPEAKERS_MONO, 8, {{{FL}, {FR}, {FC}, {LF}, {BL}, {BR}, {SL}, {SR}}}},
    {AUDIO_SPEAKERS_STEREO, 4, {{{FL}, o, Half(BL), o}, {o, {FR}, o, Half(BR)}}},
    {AUDIO_SPEAKERS_STEREO, 6, {{{FL}, o, Half(FC), Half(LF), Half(BL), o}, {o, {FR}, Half(FC), Half(LF), o, Half(BR)}}},
    {AUDIO_SPEAKERS_STEREO, 8, {{{FL}, o, Half(FC), Half(LF), Half(BL), o, ThreeQuarters(SL), o},
                                {o, {FR}, Half(FC), Half(LF), o, Half(BR), o, ThreeQuarters(SR)}}},
    {AUDIO_SPEAKERS_QUAD, 2, {{{FL}, o}, {o, {FR}}, {{BL}, o}, {o, {BR}}}},
    {AUDIO_SPEAKERS_QUAD, 4, {{{FL}}, {o, {FR}}, {o, o, Half(BL)}, {o, o, o, Half(BR)}}},
    {AUDIO_SPEAKERS_QUAD, 6, {{{FL}, o, Half(FC), Quarter(LF)}, {o, {FR}, Half(FC), Quarter(LF)},
                              {o, o, o, Quarter(LF), {BL}}, {o, o, o, Quarter(LF), o, {BR}}}},
    {AUDIO_SPEAKERS_QUAD, 8, {{{FL}, o, Half(FC), Quarter(LF), o, o, Half(SL)}, {o, {FR}, Half(FC), Quarter(LF), o, o, o, Half(SR)},
                              {o, o, o, Quarter(LF), {BL}, o, Half(SL)}, {o, o, o, Quarter(LF), o, {BR}, o, Half(SR)}}},
    {AUDIO_SPEAKERS_SURROUND, 2, {{{FL}}, {o, {FR}}, {Half(FC), Half(FC)}, {{BL}}, {o, {BR}}}},
    {AUDIO_SPEAKERS_SURROUND, 4, {{{FL}}, {o, {FR}}, {Half(FC), Half(FC)}, {o, o, {BL}}, {o, o, o, {BR}}}},
    {AUDIO_SPEAKERS_SURROUND, 6, {{{FL}}, {o, {FR}}, {o, o, {FC}}, {o, o, o, o, {BL}}, {o, o, o, o, o, {BR}}}},
    {AUDIO_SPEAKERS_SURROUND, 8, {{{FL}, o, o, o, o, o, Half(SL)}, {o, {FR}, o, o, o, o, o, Half(SR)}, {o, o, {FC}},
                                  {o, o, o, o, {BL}, o, Half(SL)}, {o, o, o, o, o, {BR}, o, Half(SR)}}},
    {AUDIO_SPEAKERS_5POINT1, 2, {{{FL}}, {o, {FR}}, {Half(FC), Half(FC)}, {Half(LF), Half(LF)}, {{BL}}, {o, {BR}}}},
    {AUDIO_SPEAKERS_5POINT1, 4, {{{FL}}, {o, {FR}}, {Half(FC), Half(FC)}, {Half(LF), Half(LF)}, {o, o, {BL}}, {o, o, o, {BR}}}},
    {AUDIO_SPEAKERS_5POINT1, 6, {{{FL}}, {o, {FR}}, {o, o, {FC}}, {o, o, o, {LF}}, {o, o, o, o, {BL}}, {o, o, o, o, o, {BR}}}},
    {AUDIO_SPEAKERS_5POINT1, 8, {{{FL}, o, o, o, o, o, Half(SL)}, {o, {FR}, o, o, o, o, o, Half(SR)}, {o, o, {FC}}, {o, o, o, {LF}},
                                 {o, o, o, o, {BL}, o, Half(SL)}, {o, o, o, o, o, {BR}, o, Half(SR)}}},
    {AUDIO_SPEAKERS_7POINT1, 2, {{{FL}}, {o, {FR}}, {Half(FC), Half(FC)}, {Half(LF), Half(LF)}, {{BL}}, {o, {BR}}, {{SL}}, {o, {SR}}}},
    {AUDIO_SPEAKERS_7POINT1, 4, {{{FL}}, {o, {FR}}, {Half(FC), Half(FC)}, {Half(LF), Half(LF)}, {o, o, Half(BL)}, {o, o, o, Half(BR)},
                                 {o, o, Half(SL)}, {o, o, o, Half(SR)}}},
    {AUDIO_SPEAKERS_7POINT1, 6, {{{FL}}, {o, {FR}}, {o, o, {FC}}, {o, o, o, {LF}}, {o, o, o, o, {BL}}, {o, o, o, o, o, {BR}},
                                 {Half(SL), o, o, o, Half(SL)}, {o, Half(SR), o, o, o, Half(SR)}}},
    {AUDIO_SPEAKERS_7POINT1, 8, {{{FL}}, {o, {FR}}, {o, o, {FC}}, {o, o, o, {LF}}, {o, o, o, o, {BL}}, {o, o, o, o, o, {BR}},
                                 {o, o, o, o, o, o, {SL}}, {o, o, o, o, o, o, o, {SR}}}},
};
// clang-format on

// The speakers of each mode, in the order of their channels.
struct Layout {
    // Loops over the speakers must stop here: the unused entries are zero, which would read as FL.
    u32 count;
    SpeakerId speakers[8];
};
// Indexed directly with the AudioSpeakerMode value, so the entries have to stay in the order of
// that enum. The row numbers of a built matrix are positions in these lists.
static constexpr Layout LAYOUTS[] = {
    {0, {}},
    {1, {FC}},
    {2, {FL, FR}},
    {4, {FL, FR, BL, BR}},
    {5, {FL, FR, FC, BL, BR}},
    {6, {FL, FR, FC, LF, BL, BR}},
    {8, {FL, FR, FC, LF, BL, BR, SL, SR}},
    {2, {FL, FR}},
};

// Fills column 0, one row per output speaker. Mono and stereo outputs fold the centre and back
// levels into the front ones, while larger layouts hand each speaker its own level. The matrix
// must already be zeroed, since the other cells are left alone.
static void BuildMonoSourceMatrix(AudioSpeakerMode speakers, const f32 * speakerLevels, f32 (*matrix)[16]) {
    // Adds the levels as powers, with the weights applied to the squares. Front 1, centre 1 and
    // back 0 give sqrt(1 + 0.5) = 1.22, so the result can exceed 1.
    const auto combineLevels = [&](SpeakerId front, SpeakerId back, f32 centreWeight, f32 backWeight) {
        return std::sqrt(speakerLevels[front] * speakerLevels[front] +
                         centreWeight * speakerLevels[FC] * speakerLevels[FC] +
                         backWeight * speakerLevels[back] * speakerLevels[back]);
    };
    if (speakers == AUDIO_SPEAKERS_MONO || speakers == AUDIO_SPEAKERS_STEREO) {
        matrix[0][0] = combineLevels(FL, BL, 0.5f, 0.25f);
        if (speakers == AUDIO_SPEAKERS_STEREO) matrix[1][0] = combineLevels(FR, BR, 0.5f, 0.25f);
        return;
    }
    const Layout & layout = LAYOUTS[speakers];
    for (u32 row = 0; row < layout.count; ++row) matrix[row][0] = speakerLevels[layout.speakers[row]];
    // Quad has no centre speaker, so that level goes to both fronts or it would be lost. Front
    // left 0.3 and centre 0.5 make 0.8. The sum is not limited to 1.
    if (speakers == AUDIO_SPEAKERS_QUAD) {
        matrix[0][0] += speakerLevels[FC];
        matrix[1][0] += speakerLevels[FC];
    }
}

// Matrix-encodes surround into two channels: the rear ones are phase-shifted.
static u32 BuildEncoded(const f32 * speakerLevels, u32 channels, f32 (*matrix)[16]) {
    // The encoder works with squared levels: a requested 0.5 enters the sums as 0.25.
    const f32 left = speakerLevels[FL] * speakerLevels[FL], right = speakerLevels[FR] * speakerLevels[FR],
              centre = speakerLevels[FC] * speakerLevels[FC];
    const f32 backLeft = speakerLevels[BL] * speakerLevels[BL],
              backRight = speakerLevels[BR] * speakerLevels[BR];
    f32 *first = matrix[0], *second = matrix[1];
    switch (channels) {
    case 1:
        // A back level enters the two outputs with opposite signs, which is what lets a decoder
        // tell it from the centre, which enters both alike. Back left alone at 1 gives -0.872 and
        // 0.49; centre alone gives 0.707 twice.
        first[0] = left + 0.707f * centre - 0.872f * backLeft - 0.49f * backRight;
        second[0] = right + 0.707f * centre + 0.49f * backLeft + 0.872f * backRight;
        return 1;
    case 2:
        // The mono sums are split over two source channels: the first carries the left side, the
        // second the right, and both carry the centre.
        first[0] = left + 0.707f * centre - 0.872f * backLeft;
        first[1] = 0.707f * centre - 0.49f * backRight;
        second[0] = 0.707f * centre + 0.49f * backLeft;
        second[1] = right + 0.707f * centre + 0.872f * backRight;
        return 2;
    case 4:
        first[0] = left;
        first[2] = 0.5f * backLeft;
        second[1] = right;
        second[3] = 0.5f * backRight;
        return 4;
    case 6:
        first[0] = left;
        second[1] = right;
        first[2] = second[2] = 0.5f * centre;
        first[3] = second[3] = 0.5f * speakerLevels[LF];
        first[4] = backLeft;
        second[5] = backRight;
        return 6;
    // Other channel counts have no encoding. The matrix stays zero and the caller sees 0 columns.
    default: return 0;
    }
}

// Values of AudioExtraInfo::channelOrder.
constexpr u32 ALL_TO_CENTRE = 1, ALTERNATE_SIDES = 2;

// Turns a pan from -1 (left) to 1 (right) into speaker levels. Values outside the range are
// clamped first. The result is meant for SpeakerBuildMatrix with the same channel count and order.
SpeakerLevels SpeakerLevelsFromPan(f32 pan, u32 channels, u32 channelOrder) {
    // Levels: front left and right, centre, subwoofer, back left and right, side left and right.
    const f32 rightFraction = (std::clamp(pan, -1.0f, 1.0f) + 1) / 2;
    // Keeps the total power constant for a mono source: pan 0 gives 0.707 on both sides, and the
    // squares add up to 1 at every position.
    if (channels == 1) return {std::sqrt(1 - rightFraction), std::sqrt(rightFraction), 0, 0, 0, 0, 0, 0};
    // Works as a balance: the side panned towards stays at 1 and the other fades. Pan 0.5 gives a
    // fraction of 0.75, so left is 0.5 and right is 1.
    const f32 left = std::min(2 * (1 - rightFraction), 1.0f), right = std::min(2 * rightFraction, 1.0f);
    // A stereo source needs just the front pair, unless its channels go to the centre: that path
    // reads the centre level, which would be 0 here.
    if (channels == 2 && channelOrder != ALL_TO_CENTRE) return {left, right, 0, 0, 0, 0, 0, 0};
    return {left, right, 1, 1, left, right, left, right};
}

// Returns the number of columns it filled, or 0 when the combination is not supported. The tests
// run from special channel orders to the general table, and the first that matches decides.
u32 SpeakerBuildMatrix(AudioSpeakerMode speakers, const SpeakerLevels & levels, u32 sourceChannels,
                       f32 matrix[8][16], u32 channelOrder) {
    const f32 speakerLevels[] = {levels.frontLeft, levels.frontRight, levels.centre,   levels.lowFrequency,
                                 levels.backLeft,  levels.backRight,  levels.sideLeft, levels.sideRight};
    // Comes before the early returns, so the caller gets a silent matrix even when the result is
    // 0. The builders also rely on it, as they write just the cells they use.
    std::fill_n(matrix[0], 8 * 16, 0.0f);
    if (speakers == AUDIO_SPEAKERS_RAW || !sourceChannels || sourceChannels > 16) return 0;
    // Even columns go to the left row and odd ones to the right: channel 2 lands in row 0, channel
    // 3 in row 1. Sources with more than eight channels come here too, because the table has eight
    // columns.
    if (speakers != AUDIO_SPEAKERS_MONO && (channelOrder == ALTERNATE_SIDES || sourceChannels > 8)) {
        for (u32 column = 0; column < sourceChannels; ++column)
            matrix[column & 1][column] = speakerLevels[column & 1 ? FR : FL];
        return sourceChannels;
    }
    if (speakers != AUDIO_SPEAKERS_MONO && channelOrder == ALL_TO_CENTRE) {
        // The layouts with more than four speakers have FC as their third entry, hence row 2. The
        // smaller ones send the centre to both fronts at 0.707, which keeps its power.
        const bool hasCentre = LAYOUTS[speakers].count > 4;
        for (u32 column = 0; column < sourceChannels; ++column)
            if (hasCentre)
                matrix[2][column] = speakerLevels[FC];
            else
                matrix[0][column] = matrix[1][column] = 0.707f * speakerLevels[FC];
        return sourceChannels;
    }
    if (speakers == AUDIO_SPEAKERS_ENCODED) return BuildEncoded(speakerLevels, sourceChannels, matrix);
    // The comparison relies on mono and stereo preceding the larger modes in the enum. Raw output
    // has already returned above.
    if (sourceChannels == 1 || (sourceChannels == 2 && speakers <= AUDIO_SPEAKERS_STEREO)) {
        BuildMonoSourceMatrix(speakers, speakerLevels, matrix);
        // The mono builder puts both levels in column 0. For a stereo source on stereo speakers
        // the right level must come from the second channel, so it moves from [1][0] to [1][1].
        if (sourceChannels == 2) std::swap(matrix[1][0], matrix[1][1]);
        return sourceChannels;
    }
    for (const Downmix & downmix : DOWNMIXES) {
        if (downmix.speakers != speakers || downmix.channels != sourceChannels) continue;
        // With quad speakers and a stereo source, row 2 is back left and its cell {BL} is in
        // column 0, so the left channel is repeated there at the back left level.
        for (u32 row = 0; row < LAYOUTS[speakers].count; ++row)
            for (u32 column = 0; column < sourceChannels; ++column)
                if (const Weight & entry = downmix.rows[row][column]; entry.speaker != NONE)
                    matrix[row][column] = speakerLevels[entry.speaker] * entry.weight;
        return sourceChannels;
    }
    // Reached for counts without a table entry, such as 3, 5 or 7 channels.
    return 0;
}

}  // namespace qmix
