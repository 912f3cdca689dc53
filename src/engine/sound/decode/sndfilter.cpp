#include "engine/sound/decode/sndfilter.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

constexpr u32 READ_AHEAD_LEVELS = 200;  // lips open before the sound is heard
constexpr u32 MIN_LEVEL_COUNT = 256;

void SndFilter::Configure(const SndWaveFormat & format, u32 levelCount) {
    const CritSectGuard guard(&m_lock);
    m_levels.assign(std::max(levelCount, MIN_LEVEL_COUNT), 0);
    m_samplesPerWindow = std::max(format.samplesPerSecond / 1000, 1u);
    m_readIndex = READ_AHEAD_LEVELS;
    m_writeIndex = m_samplesInWindow = 0;
    m_windowPeak = 0;
    m_level = m_levelChange = 0;
}

void SndFilter::Process(const void * data, u32 bytes) {
    constexpr f32 PEAK_TO_LEVEL = 0.9f / 32768, MIN_ACCELERATION = -0.00004f, MAX_ACCELERATION = 0.00009f,
                  MAX_LEVEL = 0.4f;
    const CritSectGuard guard(&m_lock);
    if (m_levels.empty()) return;
    for (u32 offset = 0; offset + 2 <= bytes; offset += 2) {
        if (m_samplesInWindow == m_samplesPerWindow) {
            const f32 targetLevel = static_cast<f32>(m_windowPeak) * PEAK_TO_LEVEL;
            // Follows the target level with a limited acceleration.
            m_levelChange +=
                std::clamp(targetLevel - m_level - m_levelChange, MIN_ACCELERATION, MAX_ACCELERATION);
            m_level += m_levelChange;
            if (m_level < 0 || m_level > MAX_LEVEL) {
                m_level = std::clamp(m_level, 0.0f, MAX_LEVEL);
                m_levelChange = 0;
            }
            m_levels[m_writeIndex] = m_level;
            m_writeIndex = (m_writeIndex + 1) % static_cast<u32>(m_levels.size());
            m_samplesInWindow = 0;
            m_windowPeak = 0;
        }
        i16 sample;
        std::memcpy(&sample, static_cast<const u8 *>(data) + offset, sizeof(sample));
        m_windowPeak = std::max(m_windowPeak, std::abs(i32{sample}));
        ++m_samplesInWindow;
    }
}

void SndFilter::Reset() {
    const CritSectGuard guard(&m_lock);
    m_readIndex = READ_AHEAD_LEVELS;
}

f32 SndFilter::ReadLevel(u32 elapsedMs) {
    const CritSectGuard guard(&m_lock);
    if (m_levels.empty() || m_readIndex == m_writeIndex) return 0;
    const f32 level = m_levels[m_readIndex];
    for (; elapsedMs && m_readIndex != m_writeIndex; --elapsedMs)  // one level per ms
        m_readIndex = (m_readIndex + 1) % static_cast<u32>(m_levels.size());
    return level;
}
