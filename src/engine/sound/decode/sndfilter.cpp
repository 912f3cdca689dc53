#include "engine/sound/decode/sndfilter.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

constexpr u32 AHEAD = 200;  // lips open before one hears it
constexpr u32 MIN_SLOTS = 256;

void SndFilter::Configure(const SndWaveFormat & format, u32 slots) {
    const CritSectGuard guard(&m_lock);
    m_levels.assign(std::max(slots, MIN_SLOTS), 0);
    m_window = std::max(format.samplesPerSecond / 1000, 1u);
    m_read = AHEAD;
    m_write = m_seen = 0;
    m_loudest = 0;
    m_level = m_velocity = 0;
}

void SndFilter::Process(const void * data, u32 bytes) {
    constexpr f32 SHARE = 0.9f / 32768, FALL = -0.00004f, RISE = 0.00009f, MOST = 0.4f;
    const CritSectGuard guard(&m_lock);
    if (m_levels.empty()) return;
    for (u32 at = 0; at + 2 <= bytes; at += 2) {
        if (m_seen == m_window) {
            const f32 target = static_cast<f32>(m_loudest) * SHARE;
            m_velocity += std::clamp(target - m_level - m_velocity, FALL, RISE);
            m_level += m_velocity;
            if (m_level < 0 || m_level > MOST) {
                m_level = std::clamp(m_level, 0.0f, MOST);
                m_velocity = 0;
            }
            m_levels[m_write] = m_level;
            m_write = (m_write + 1) % static_cast<u32>(m_levels.size());
            m_seen = 0;
            m_loudest = 0;
        }
        i16 sample;
        std::memcpy(&sample, static_cast<const u8 *>(data) + at, sizeof(sample));
        m_loudest = std::max(m_loudest, std::abs(i32{sample}));
        ++m_seen;
    }
}

void SndFilter::Reset() {
    const CritSectGuard guard(&m_lock);
    m_read = AHEAD;
}

f32 SndFilter::GetLevel(u32 ms) {
    const CritSectGuard guard(&m_lock);
    if (m_levels.empty() || m_read == m_write) return 0;
    const f32 level = m_levels[m_read];
    for (; ms && m_read != m_write; --ms) m_read = (m_read + 1) % static_cast<u32>(m_levels.size());
    return level;
}
