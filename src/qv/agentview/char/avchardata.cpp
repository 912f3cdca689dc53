#include "qv/agentview/char/avchardata.h"
#include <algorithm>
#include <cmath>

// --- Energy and health --------------------------------------------------------------------------------

// What is below 0 already falls no further, and does not jump up to it.
static f32 Add(f32 value, f32 change) {
    if (!std::isfinite(change)) return value;
    return std::clamp(value + change, std::min(value, 0.0f), 1.0f);
}

void AvStatBlock::Advance(f32 seconds) {
    if (shownRate) shown = Add(shown, shownRate * seconds);
    if (valueRate) value = Add(value, valueRate * seconds);
}

f32 AvStatBlock::Change(f32 change) {
    const f32 before = Shown();
    shown = Add(before, change);
    return shown - before;
}

void AvStatBlock::SetMax(u32 points) {
    const f32 before = static_cast<f32>(max), now = static_cast<f32>(points);
    if (!points) {
        *this = {};
        return;
    }
    // Points stay points; what is added is full, as far as there is room.
    const auto scale = [=](f32 * part, f32 * rate) {
        const f32 had = before * *part, gain = now - before;
        *part = (had + (gain > 0 ? std::min(gain, now - had) : gain)) / now;
        *rate *= before / now;
    };
    if (max) {
        scale(&value, &valueRate);
        scale(&shown, &shownRate);
    }
    max = points;
}

// --- The record ---------------------------------------------------------------------------------------

AvBar AvCharData::Bar(AvStat stat) const {
    const AvStatBlock & block = stats[stat];
    if (IsDead()) return {0, block.max, 0, std::max(block.value, 0.0f), status};
    return {std::clamp(block.Shown(), 0.0f, 1.0f), block.max, block.shownRate, std::max(block.value, 0.0f),
            status};
}

void AvCharData::Reset() {
    const u32 kept = stance;
    *this = {};
    stance = kept;
}

void AvCharData::SetStatus(u32 now) {
    status = now;
    if (!IsDead()) return;
    for (AvStatBlock & block : stats) block.shown = block.shownRate = 0;
}

// --- All of them --------------------------------------------------------------------------------------

static TArray<AvCharData *> s_data;  // by agent

const AvCharData * AvCharDataFind(u32 agent) { return agent < s_data.Count() ? s_data[agent] : nullptr; }

AvCharData * AvCharDataGet(u32 agent) {
    constexpr u32 AGENTS = 1 << 16;
    static AvCharData s_nobody;  // whom no server can mean
    if (!agent || agent >= AGENTS) {
        s_nobody = {};
        return &s_nobody;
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
    s_data.SetAlloc(0);
}
