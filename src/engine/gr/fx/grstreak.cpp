#include "engine/gr/fx/grstreak.h"
#include "base/rtl/prop.h"
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include <cmath>
#include <vector>

struct GrStreakDrop {  // a cross-section that was left behind
    GrStreakEnds ends;
    f32 fade;  // 1 at its birth
    f32 time;

    void Move(f32 step) {
        ends.a = ends.a + ends.velocityA * step;
        ends.b = ends.b + ends.velocityB * step;
    }
};

class GrStreakEmitter {
public:
    GrStreakEmitter(f32 lifeTime, f32 period, f32 textureScale, u32 flags, u32 capacity)
        : m_lifeTime(lifeTime), m_period(period), m_textureScale(textureScale), m_flags(flags) {
        m_drops.SetCountZero(capacity);
    }

    void Update(f32 seconds, const GrStreakEnds & ends);
    u32 Count() const { return m_count; }
    u32 Capacity() const { return m_drops.Count(); }
    void Write(u32 drawFlags, GrEffectVertex * vertices) const;

    u32 color = 0xFFFFFFFF;
    GrEffectBox box;

private:
    GrStreakDrop & Drop(u32 index) { return m_drops.Data()[(m_start + index) % m_drops.Count()]; }
    const GrStreakDrop & Drop(u32 index) const { return m_drops.Data()[(m_start + index) % m_drops.Count()]; }
    void AgeDrops(f32 step);

    f32 m_lifeTime;
    f32 m_period;
    f32 m_textureScale;
    u32 m_flags;
    f32 m_accumulator = 0;  // since the last regular drop
    f32 m_time = 0;         // of that drop
    bool m_isFresh = true;
    GrStreakEnds m_previous[2] = {};  // as given one and two updates ago
    TArray<GrStreakDrop> m_drops;     // a ring, oldest first from m_start
    u32 m_start = 0;
    u32 m_count = 0;
};

// A smooth way from the middle point to the last one, leaving it as if it came from the first.
static Coord3f Curve(f32 t, const Coord3f & p0, const Coord3f & p1, const Coord3f & p2) {
    const f32 h = 0.75f * t * t - 0.25f * t * t * t;
    const f32 g = 0.5f * t;
    return p0 * (h - g) + p1 * (1 - 2 * h) + p2 * (h + g);
}

// A drop goes when the one behind it has faded: the last piece of the strip vanishes with its younger end.
void GrStreakEmitter::AgeDrops(f32 step) {
    const f32 faded = step / m_lifeTime;
    while (m_count > 1 && !(Drop(1).fade > faded)) {
        m_start = (m_start + 1) % m_drops.Count();
        --m_count;
    }
    for (u32 i = 0; i < m_count; ++i) {
        GrStreakDrop & drop = Drop(i);
        drop.fade = std::max(0.0f, drop.fade - faded);
        drop.Move(step);
        box.Add(drop.ends.a);
        box.Add(drop.ends.b);
    }
}

void GrStreakEmitter::Update(f32 seconds, const GrStreakEnds & ends) {
    box = {};
    if (std::exchange(m_isFresh, false)) m_previous[0] = m_previous[1] = ends;
    if (m_count > 1) --m_count;  // the head, which this update places anew
    const f32 step = m_flags & GR_STREAK_BY_DISTANCE ? std::sqrt(MathLengthSq3(ends.a - m_previous[0].a))
                                                     : std::max(0.0f, seconds);
    AgeDrops(step);

    m_accumulator = GrEffectSkipUnborn(m_accumulator + step, m_lifeTime, m_period);
    while (m_accumulator >= m_period && m_count + 1 < m_drops.Count()) {
        m_time += m_period;
        m_accumulator -= m_period;
        const f32 share = (step - m_accumulator) / step;
        GrStreakDrop & drop = Drop(m_count++);
        drop = {ends, std::max(0.0f, 1 - m_accumulator / m_lifeTime), m_time};
        drop.ends.a = Curve(share, m_previous[1].a, m_previous[0].a, ends.a);
        drop.ends.b = Curve(share, m_previous[1].b, m_previous[0].b, ends.b);
        drop.Move(m_accumulator);
    }
    m_previous[1] = std::exchange(m_previous[0], ends);
    Drop(m_count++) = {ends, 1, m_time + m_accumulator};
    box.Add(ends.a);
    box.Add(ends.b);
}

void GrStreakEmitter::Write(u32 drawFlags, GrEffectVertex * vertex) const {
    const f32 scale = m_textureScale / m_lifeTime;
    const bool isFixed = m_flags & GR_STREAK_TEXTURE_FIXED;
    const f32 alpha = static_cast<f32>(color >> 24);
    for (u32 i = 0; i < m_count; ++i) {
        const GrStreakDrop & drop = Drop(i);
        const u32 shown = m_flags & GR_STREAK_OPAQUE ? 255 : static_cast<u32>(drop.fade * alpha);
        const u32 mixed = GrEffectColor((color & 0xFFFFFF) | shown << 24, drawFlags);
        const f32 u = isFixed ? drop.time * scale : (drop.time - (m_time + m_accumulator)) * scale + 1;
        *vertex++ = {drop.ends.a, mixed, {u, 0}};
        *vertex++ = {drop.ends.b, mixed, {u, 1}};
    }
}

class GrStreak final : public GrDynamicGeometry {
public:
    explicit GrStreak(u32 transform) : GrDynamicGeometry(transform) {}

    GrFvf GetFvf() const override { return GrEffectVertex::FVF; }
    u32 GetVertexCount() const override {
        u32 drops = 0;
        for (const GrStreakEmitter & emitter : emitters) drops += emitter.Count();
        return drops * 2;
    }
    u32 GetIndexCount() const override {
        u32 pieces = 0;
        for (const GrStreakEmitter & emitter : emitters) pieces += emitter.Count() ? emitter.Count() - 1 : 0;
        return pieces * 6;
    }
    bool OutputVertices(GrDynasetOutput * out) override;
    u32 AddEmitter(f32 lifeTime, f32 period, f32 textureScale, u32 flags);

    std::vector<GrStreakEmitter> emitters;
};

u32 GrStreak::AddEmitter(f32 lifeTime, f32 period, f32 textureScale, u32 flags) {
    static constexpr f32 SPARE = 3;  // the head, one that fades, and a rounded one
    const f32 capacity = std::ceil(lifeTime / period) + SPARE;
    f32 drops = capacity;
    for (const GrStreakEmitter & emitter : emitters) drops += static_cast<f32>(emitter.Capacity());
    if (!VERIFY(drops * 2 <= GR_MAX_VERTICES)) return GR_STREAK_NO_EMITTER;
    emitters.emplace_back(lifeTime, period, textureScale, flags, static_cast<u32>(capacity));
    return static_cast<u32>(emitters.size() - 1);
}

bool GrStreak::OutputVertices(GrDynasetOutput * out) {
    if (!VERIFY(out->fvf == GrEffectVertex::FVF) || !VERIFY(out->vertexCount == GetVertexCount()) ||
        !VERIFY(out->indexCount == GetIndexCount()))
        return false;
    auto * vertices = static_cast<GrEffectVertex *>(out->vertices);
    u16 * index = out->indices;
    u32 first = 0;
    for (const GrStreakEmitter & emitter : emitters) {
        emitter.Write(out->drawFlags, vertices + first);
        for (u32 i = 1; i < emitter.Count(); ++i, first += 2) {
            for (const u32 corner : {0u, 2u, 3u, 0u, 3u, 1u}) *index++ = static_cast<u16>(first + corner);
        }
        if (emitter.Count()) first += 2;
    }
    out->transformed = false;
    return true;
}

// --- For everybody --------------------------------------------------------------------------------------

static GrStreak * StreakFromHandle(HGrStreak handle) {
    return static_cast<GrStreak *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrStreak GrStreakCreate(u32 transform) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrStreak>(new GrStreak(transform), GrStreak::ACCESS_KEY);
}

u32 GrStreakAddEmitter(HGrStreak handle, f32 lifeTime, f32 period, f32 textureScale, u32 flags) {
    GrStreak * streak = StreakFromHandle(handle);
    if (!streak || !VERIFY(period > 0) || !VERIFY(lifeTime > 0)) return GR_STREAK_NO_EMITTER;
    return streak->AddEmitter(lifeTime, period, textureScale, flags);
}

static GrStreakEmitter * EmitterOf(HGrStreak handle, u32 index) {
    GrStreak * streak = StreakFromHandle(handle);
    return streak && VERIFY(index < streak->emitters.size()) ? &streak->emitters[index] : nullptr;
}

void GrStreakUpdateEmitter(HGrStreak handle, u32 index, f32 seconds, const GrStreakEnds & ends) {
    if (GrStreakEmitter * emitter = EmitterOf(handle, index)) emitter->Update(seconds, ends);
}

void GrStreakSetEmitterColor(HGrStreak handle, u32 index, u32 color) {
    if (GrStreakEmitter * emitter = EmitterOf(handle, index)) emitter->color = color;
}

void GrStreakUpdateBounds(HGrStreak handle) {
    GrStreak * streak = StreakFromHandle(handle);
    if (!streak) return;
    GrEffectBox all;
    for (const GrStreakEmitter & emitter : streak->emitters) {
        if (emitter.box.IsEmpty()) continue;
        all.Add(emitter.box.min);
        all.Add(emitter.box.max);
    }
    if (all.IsEmpty())
        streak->ClearBound();
    else
        streak->SetBound(all.min, all.max);
}
