#include "qmix/dsp.h"
#include "qmix/voice.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <immintrin.h>
#include <utility>

namespace qmix {

constexpr f32 MIN_LEVEL = 0.0001f;

void DSPConnection::Reset() {
    const CritSectGuard guard(&m_lock);
    std::memset(m_targetLevels, 0, sizeof(m_targetLevels));
    std::memset(m_currentLevels, 0, sizeof(m_currentLevels));
    std::memset(m_levelSteps, 0, sizeof(m_levelSteps));
    m_mixGain = 1;
    m_rampFramesLeft = m_rows = m_columns = 0;
    m_hasLevels = m_hasPlayed = false;
}

void DSPConnection::CopyLevels(DSPConnection * other) {
    const CritSectGuard guard(&other->m_lock);
    std::memcpy(m_targetLevels, other->m_targetLevels, sizeof(m_targetLevels));
    std::memcpy(m_currentLevels, other->m_currentLevels, sizeof(m_currentLevels));
    std::memcpy(m_levelSteps, other->m_levelSteps, sizeof(m_levelSteps));
    m_mixGain = other->m_mixGain;
    m_rampFramesLeft = other->m_rampFramesLeft;
    m_rows = other->m_rows;
    m_columns = other->m_columns;
    m_hasLevels = other->m_hasLevels;
    m_hasPlayed = other->m_hasPlayed;
}

void DSPConnection::StartRamp() {
    f32 totalStep = 0;
    for (u32 row = 0; row < m_rows; ++row)
        for (u32 column = 0; column < m_columns; ++column) {
            m_levelSteps[row][column] =
                (m_mixGain * m_targetLevels[row][column] - m_currentLevels[row][column]) / RAMP_FRAMES;
            totalStep += std::abs(m_levelSteps[row][column]);
        }
    if (totalStep >= 1e-6f) m_rampFramesLeft = RAMP_FRAMES;
}

AudioResult DSPConnection::SetLevels(const f32 * levels, u32 rows, u32 columns) {
    if (!levels || rows > MAX_BLOCK_CHANNELS || columns > MAX_BLOCK_CHANNELS) return RESULT_BAD_ARGUMENT;
    if (!columns) return RESULT_OK;
    const CritSectGuard guard(&m_lock);
    std::memset(m_targetLevels, 0, sizeof(m_targetLevels));
    for (u32 row = 0; row < rows; ++row) std::copy_n(levels + row * columns, columns, m_targetLevels[row]);
    m_rows = std::max(m_rows, rows);
    m_columns = std::max(m_columns, columns);
    m_hasLevels = true;
    StartRamp();
    return RESULT_OK;
}

AudioResult DSPConnection::GetLevels(f32 * levels, u32 rows, u32 columns) {
    if (!levels || rows > MAX_BLOCK_CHANNELS || columns > MAX_BLOCK_CHANNELS) return RESULT_BAD_ARGUMENT;
    const CritSectGuard guard(&m_lock);
    for (u32 row = 0; row < rows; ++row) std::copy_n(m_targetLevels[row], columns, levels + row * columns);
    return RESULT_OK;
}

void DSPConnection::SetMix(f32 mix) {
    const CritSectGuard guard(&m_lock);
    mix = mix == mix ? std::clamp(mix, -1.0f, 1.0f) : 0;  // 0 for NaN
    if (mix == m_mixGain) return;
    m_mixGain = mix;
    StartRamp();
}

f32 DSPConnection::GetMix() {
    const CritSectGuard guard(&m_lock);
    return m_mixGain;
}

// Downmix of several channels to stereo: weights of each channel on the left and on the right.
struct StereoDownmix {
    u32 channels;
    f32 left[8];
    f32 right[8];
};
static constexpr StereoDownmix STEREO_DOWNMIXES[] = {
    {2, {1, 0}, {0, 1}},
    {4, {1, 0, 0.707f, -0.707f}, {0, 1, 0.707f, -0.707f}},
    {6, {1, 0, 0.707f, 0, -0.872f, -0.49f}, {0, 1, 0.707f, 0, 0.49f, 0.872f}},
    {8, {1, 0, 0.707f, 0, -0.872f, -0.49f, 1, 0}, {0, 1, 0.707f, 0, 0.49f, 0.872f, 0, 1}},
};

void DSPConnection::SetPan(f32 pan, u32 rows, u32 columns, AudioSpeakerMode speakers) {
    const CritSectGuard guard(&m_lock);
    const SpeakerLevels sides = SpeakerLevelsFromPan(pan, columns);
    std::memset(m_targetLevels, 0, sizeof(m_targetLevels));
    m_rows = std::max({m_rows, rows, 2u});
    m_columns = std::max(m_columns, columns);
    m_hasLevels = true;
    if (speakers == AUDIO_SPEAKERS_MONO)
        std::fill_n(m_targetLevels[0], columns, 1.0f);
    else if (columns == 1 && speakers != AUDIO_SPEAKERS_RAW) {
        m_targetLevels[0][0] = sides.frontLeft;
        m_targetLevels[1][0] = sides.frontRight;
    } else {
        const StereoDownmix * const downmix = std::find_if(
            std::begin(STEREO_DOWNMIXES), std::end(STEREO_DOWNMIXES), [&](const StereoDownmix & candidate) {
                return candidate.channels == columns && (columns == 2 || speakers == AUDIO_SPEAKERS_STEREO);
            });
        if (speakers == AUDIO_SPEAKERS_RAW || downmix == std::end(STEREO_DOWNMIXES))
            for (u32 i = 0; i < std::min(rows, columns); ++i) m_targetLevels[i][i] = 1;
        else
            for (u32 column = 0; column < columns; ++column) {
                m_targetLevels[0][column] = sides.frontLeft * downmix->left[column];
                m_targetLevels[1][column] = sides.frontRight * downmix->right[column];
            }
    }
    StartRamp();
}

// A single source at full volume need not be mixed. acceptsAnyChannels: without levels, the number of channels may
// differ.
bool DSPConnection::PassesThrough(u32 sourceChannels, u32 readerChannels, bool acceptsAnyChannels) {
    const CritSectGuard guard(&m_lock);
    if (m_mixGain != 1) return false;
    if (!m_hasLevels) return acceptsAnyChannels || sourceChannels == readerChannels;
    if (sourceChannels != readerChannels || (m_hasPlayed && m_rampFramesLeft)) return false;
    for (u32 row = 0; row < readerChannels; ++row)
        for (u32 column = 0; column < sourceChannels; ++column)
            if (m_targetLevels[row][column] != (row == column ? 1 : 0)) return false;
    if (!std::exchange(m_hasPlayed, true)) {
        std::memcpy(m_currentLevels, m_targetLevels, sizeof(m_currentLevels));
        m_rampFramesLeft = 0;
    }
    return true;
}

void DSPConnection::MixRamp(const DSPBlock & destBlock, const DSPBlock & sourceBlock, u32 frames) {
    for (u32 frame = 0; frame < frames; ++frame)
        for (u32 row = 0; row < destBlock.channels; ++row) {
            f32 sum = 0;
            for (u32 column = 0; column < sourceBlock.channels; ++column) {
                sum +=
                    sourceBlock.samples[frame * sourceBlock.channels + column] * m_currentLevels[row][column];
                m_currentLevels[row][column] += m_levelSteps[row][column];
            }
            destBlock.samples[frame * destBlock.channels + row] += sum;
        }
    m_rampFramesLeft -= frames;
    if (m_rampFramesLeft) return;
    for (u32 row = 0; row < m_rows; ++row)
        for (u32 column = 0; column < m_columns; ++column)
            m_currentLevels[row][column] = m_mixGain * m_targetLevels[row][column];
}

// Mixes one channel into two, four frames at a time.
static void MixMonoToStereo(f32 * output, const f32 * input, u32 frames, f32 left, f32 right) {
    const __m128 levels = _mm_setr_ps(left, right, left, right);
    u32 frame = 0;
    for (; frame + 4 <= frames; frame += 4, output += 8) {
        const __m128 source = _mm_loadu_ps(input + frame);
        _mm_storeu_ps(output,
                      _mm_add_ps(_mm_loadu_ps(output), _mm_mul_ps(_mm_unpacklo_ps(source, source), levels)));
        _mm_storeu_ps(output + 4, _mm_add_ps(_mm_loadu_ps(output + 4),
                                             _mm_mul_ps(_mm_unpackhi_ps(source, source), levels)));
    }
    for (; frame < frames; ++frame, output += 2) {
        output[0] += input[frame] * left;
        output[1] += input[frame] * right;
    }
}

// For 1, 2, 3, 4, 6 and 8 channels, the pattern of levels repeats after this number of samples.
constexpr u32 LEVEL_PERIOD = 24;

// Mixes each channel into the same channel.
static void MixDiagonal(f32 * output, const f32 * input, u32 frames, u32 channels,
                        const f32 (*levels)[MAX_BLOCK_CHANNELS]) {
    f32 pattern[LEVEL_PERIOD];
    for (u32 i = 0; i < LEVEL_PERIOD; ++i) pattern[i] = levels[i % channels][i % channels];
    const u32 samples = frames * channels;
    u32 i = 0;
    for (; i + LEVEL_PERIOD <= samples; i += LEVEL_PERIOD)
        for (u32 j = 0; j < LEVEL_PERIOD; j += 4)
            _mm_storeu_ps(output + i + j,
                          _mm_add_ps(_mm_loadu_ps(output + i + j),
                                     _mm_mul_ps(_mm_loadu_ps(input + i + j), _mm_loadu_ps(pattern + j))));
    for (u32 j = 0; i < samples; ++i, ++j) output[i] += input[i] * pattern[j];
}

static bool CanMixDiagonally(const f32 (*levels)[MAX_BLOCK_CHANNELS], u32 channels) {
    if (LEVEL_PERIOD % channels) return false;
    for (u32 row = 0; row < channels; ++row)
        for (u32 column = 0; column < channels; ++column)
            if (row != column && std::abs(levels[row][column]) >= MIN_LEVEL) return false;
    return true;
}

void DSPConnection::Mix(const DSPBlock & destBlock, const DSPBlock & sourceBlock, AudioSpeakerMode speakers) {
    if (!sourceBlock.samples) return;
    const CritSectGuard guard(&m_lock);
    if (!m_hasLevels) {
        if (sourceBlock.channels == destBlock.channels && m_mixGain == 1) {
            for (u32 i = 0; i < destBlock.channels; ++i) m_targetLevels[i][i] = m_currentLevels[i][i] = 1;
            m_rows = m_columns = destBlock.channels;
            m_hasLevels = true;
        } else
            SetPan(0, destBlock.channels, sourceBlock.channels, speakers);
    }
    m_hasPlayed = true;
    const u32 rampFrames = std::min(m_rampFramesLeft, destBlock.frames);
    if (rampFrames) MixRamp(destBlock, sourceBlock, rampFrames);
    const u32 frames = destBlock.frames - rampFrames;
    if (!frames || m_mixGain == 0) return;
    f32 * output = destBlock.samples + rampFrames * destBlock.channels;
    const f32 * input = sourceBlock.samples + rampFrames * sourceBlock.channels;
    if (destBlock.channels == 2 && sourceBlock.channels == 1)
        return MixMonoToStereo(output, input, frames, m_currentLevels[0][0], m_currentLevels[1][0]);
    if (destBlock.channels == sourceBlock.channels && CanMixDiagonally(m_currentLevels, destBlock.channels))
        return MixDiagonal(output, input, frames, destBlock.channels, m_currentLevels);
    for (u32 frame = 0; frame < frames; ++frame, input += sourceBlock.channels)
        for (u32 row = 0; row < destBlock.channels; ++row) {
            f32 sum = 0;
            for (u32 column = 0; column < sourceBlock.channels; ++column)
                sum += input[column] * m_currentLevels[row][column];
            *output++ += sum;
        }
}

}  // namespace qmix
