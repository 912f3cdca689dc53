#include "qv/agentview/char/avchardata.h"
#include <algorithm>
#include <cmath>

// --- Energy and health --------------------------------------------------------------------------------

// Clamps to 0 to 1. A value that is already negative falls no further, but is not raised to 0 either.
static f32 AddClamped(f32 value, f32 change) {
    if (!std::isfinite(change)) return value;
    return std::clamp(value + change, std::min(value, 0.0f), 1.0f);
}

void AvStatBlock::Advance(f32 seconds) {
    if (shownRate) shownValue = AddClamped(shownValue, shownRate * seconds);
    if (serverRate) serverValue = AddClamped(serverValue, serverRate * seconds);
}

f32 AvStatBlock::ChangeShownValue(f32 change) {
    const f32 oldValue = DisplayedValue();
    shownValue = AddClamped(oldValue, change);
    return shownValue - oldValue;
}

void AvStatBlock::SetMax(u32 points) {
    const f32 oldMax = static_cast<f32>(max), newMax = static_cast<f32>(points);
    if (!points) {
        *this = {};
        return;
    }
    // Keeps the number of points. A higher maximum adds its difference as full points.
    const auto rescale = [=](f32 * fraction, f32 * rate) {
        const f32 oldPoints = oldMax * *fraction, gain = newMax - oldMax;
        *fraction = (oldPoints + (gain > 0 ? std::min(gain, newMax - oldPoints) : gain)) / newMax;
        *rate *= oldMax / newMax;
    };
    if (max) {
        rescale(&serverValue, &serverRate);
        rescale(&shownValue, &shownRate);
    }
    max = points;
}

// --- Record -------------------------------------------------------------------------------------------

AvStatValues AvCharData::GetStatValues(AvStat stat) const {
    const AvStatBlock & block = stats[stat];
    if (IsDead())
        return {.fraction = 0,
                .maxPoints = block.max,
                .rate = 0,
                .serverValue = std::max(block.serverValue, 0.0f),
                .status = status};
    return {.fraction = std::clamp(block.DisplayedValue(), 0.0f, 1.0f),
            .maxPoints = block.max,
            .rate = block.shownRate,
            .serverValue = std::max(block.serverValue, 0.0f),
            .status = status};
}

void AvCharData::Reset() {
    const u32 savedStance = stance;
    *this = {};
    stance = savedStance;
}

void AvCharData::SetStatus(u32 newStatus) {
    status = newStatus;
    if (!IsDead()) return;
    for (AvStatBlock & block : stats) block.shownValue = block.shownRate = 0;
}

// --- All records --------------------------------------------------------------------------------------

static TArray<AvCharData *> s_data;  // by agent

const AvCharData * AvCharDataFind(u32 agent) { return agent < s_data.Count() ? s_data[agent] : nullptr; }

AvCharData * AvCharDataGet(u32 agent) {
    constexpr u32 MAX_AGENTS = 1 << 16;
    static AvCharData s_invalidAgent;  // returned for invalid agents, and reset by each call
    if (!agent || agent >= MAX_AGENTS) {
        s_invalidAgent = {};
        return &s_invalidAgent;
    }
    if (agent >= s_data.Count()) s_data.SetCountZero(agent + 1);
    if (!s_data[agent]) s_data[agent] = new AvCharData;
    return s_data[agent];
}

void AvCharDataUpdate(f32 seconds) {
    for (AvCharData * data : s_data) {
        if (!data) continue;
        for (AvStatBlock & block : data->stats) block.Advance(seconds);
    }
}

void AvCharDataShutdown() {
    for (AvCharData * data : s_data) delete data;
    s_data.SetCapacity(0);
}
