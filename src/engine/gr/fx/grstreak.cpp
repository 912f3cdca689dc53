/*
 * Keeps a ring buffer of cross-sections for each trail and turns it into triangles on demand.
 * Update fades and moves the stored sections, adds those whose interval ran out during the step,
 * and puts the current cross-section last as the head. OutputVertices refuses buffers that don't
 * match the current section counts, so no trail may be updated between asking for the counts and
 * writing. Lifetimes, intervals and section times share one unit: seconds, or world units with
 * GR_STREAK_BY_DISTANCE. GrStreakUpdateBounds merges the boxes that the updates leave behind.
 */
#include "engine/gr/fx/grstreak.h"
#include "base/rtl/prop.h"
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include <cmath>
#include <vector>

// A copy of the cross-section that the trail has left behind.
struct GrStreakSection {
    GrStreakEnds ends;
    f32 opacity;  // opacity of the section, 1 when it is created
    f32 time;

    void MoveEnds(f32 step) {
        ends.a = ends.a + ends.velocityA * step;
        ends.b = ends.b + ends.velocityB * step;
    }
};

// Sections run from the oldest at index 0 to the head at m_count - 1. From the first update on,
// there is at least the head.
class GrStreakEmitter {
public:
    GrStreakEmitter(f32 lifeTime, f32 period, f32 textureScale, u32 flags, u32 capacity)
        : m_lifeTime(lifeTime), m_period(period), m_textureScale(textureScale), m_flags(flags) {
        m_sections.SetCountZero(capacity);
    }

    void Update(f32 seconds, const GrStreakEnds & ends);
    u32 Count() const { return m_count; }
    u32 Capacity() const { return m_sections.Count(); }
    void WriteVertices(u32 drawFlags, GrEffectVertex * vertices) const;

    u32 color = 0xFFFFFFFF;
    GrEffectBox box;

private:
    // Index m_count is the next free slot. With 7 slots and m_firstSection at 5, index 3 wraps to
    // slot 1.
    GrStreakSection & GetSection(u32 index) {
        return m_sections.Data()[(m_firstSection + index) % m_sections.Count()];
    }
    const GrStreakSection & GetSection(u32 index) const {
        return m_sections.Data()[(m_firstSection + index) % m_sections.Count()];
    }
    void AgeSections(f32 step);

    f32 m_lifeTime;
    f32 m_period;
    f32 m_textureScale;
    u32 m_flags;
    f32 m_sinceLastSection = 0;  // time or distance since the last regular section
    // Grows by one period per regular section. The head's time is this plus m_sinceLastSection.
    f32 m_lastSectionTime = 0;
    bool m_isFirstUpdate = true;
    GrStreakEnds m_previousEnds[2] = {};  // the ends one and two updates ago
    TArray<GrStreakSection> m_sections;   // ring buffer; the oldest one is at m_firstSection
    u32 m_firstSection = 0;
    u32 m_count = 0;
};

// A smooth curve from p1 to p2. Its direction at p1 is as if it came from p0.
static Coord3f EvaluateCurve(f32 t, const Coord3f & p0, const Coord3f & p1, const Coord3f & p2) {
    // The three weights add up to 1. At t = 0 they are 0, 1, 0 and at t = 1 they are 0, 0, 1, so
    // the curve meets p1 and p2 exactly. The slope at p1 is half of p2 - p0.
    const f32 curveWeight = 0.75f * t * t - 0.25f * t * t * t;
    const f32 linearWeight = 0.5f * t;
    return p0 * (curveWeight - linearWeight) + p1 * (1 - 2 * curveWeight) + p2 * (curveWeight + linearWeight);
}

// A section is removed when the next younger one has faded: the last piece of the strip vanishes with its younger
// end.
void GrStreakEmitter::AgeSections(f32 step) {
    const f32 opacityLoss = step / m_lifeTime;
    // Tests against the loss that is about to be applied. With a loss of 0.25 and opacities 0.1,
    // 0.25 and 0.6, the first section goes and the others become 0 and 0.35, so the strip still
    // fades out towards its end.
    while (m_count > 1 && !(GetSection(1).opacity > opacityLoss)) {
        m_firstSection = (m_firstSection + 1) % m_sections.Count();
        --m_count;
    }
    for (u32 i = 0; i < m_count; ++i) {
        GrStreakSection & section = GetSection(i);
        section.opacity = std::max(0.0f, section.opacity - opacityLoss);
        section.MoveEnds(step);
        box.Add(section.ends.a);
        box.Add(section.ends.b);
    }
}

void GrStreakEmitter::Update(f32 seconds, const GrStreakEnds & ends) {
    box = {};
    // Without a history, the curve would start at the origin.
    if (std::exchange(m_isFirstUpdate, false)) m_previousEnds[0] = m_previousEnds[1] = ends;
    // A lone section stays: it becomes the tail to which the new head is joined.
    if (m_count > 1) --m_count;  // remove the head, which is added again below
    // Sections are added at intervals of distance or of time.
    const f32 step = m_flags & GR_STREAK_BY_DISTANCE ? std::sqrt(MathLengthSq3(ends.a - m_previousEnds[0].a))
                                                     : std::max(0.0f, seconds);
    // Must come before new sections are added, as those get their age and drift below. By
    // distance, a trail whose first end rests neither fades nor drifts.
    AgeSections(step);

    m_sinceLastSection = GrEffectSkipExpired(m_sinceLastSection + step, m_lifeTime, m_period);
    // One slot is kept free for the head.
    while (m_sinceLastSection >= m_period && m_count + 1 < m_sections.Count()) {
        m_lastSectionTime += m_period;
        m_sinceLastSection -= m_period;
        // Fraction of the step at which the section was due. With a period of 0.1, 0.04 carried
        // over and a step of 0.25, two sections are due, at t = 0.24 and t = 0.64.
        const f32 t = (step - m_sinceLastSection) / step;
        GrStreakSection & section = GetSection(m_count++);
        section = {.ends = ends,
                   .opacity = std::max(0.0f, 1 - m_sinceLastSection / m_lifeTime),
                   .time = m_lastSectionTime};
        section.ends.a = EvaluateCurve(t, m_previousEnds[1].a, m_previousEnds[0].a, ends.a);
        section.ends.b = EvaluateCurve(t, m_previousEnds[1].b, m_previousEnds[0].b, ends.b);
        // The section is already m_sinceLastSection old, so it catches up on its drift, as it did
        // on its fading above.
        section.MoveEnds(m_sinceLastSection);
    }
    m_previousEnds[1] = std::exchange(m_previousEnds[0], ends);
    GetSection(m_count++) = {.ends = ends, .opacity = 1, .time = m_lastSectionTime + m_sinceLastSection};
    box.Add(ends.a);
    box.Add(ends.b);
}

void GrStreakEmitter::WriteVertices(u32 drawFlags, GrEffectVertex * vertex) const {
    const f32 scale = m_textureScale / m_lifeTime;
    const bool isFixed = m_flags & GR_STREAK_TEXTURE_FIXED;
    const f32 alpha = static_cast<f32>(color >> 24);
    for (u32 i = 0; i < m_count; ++i) {
        const GrStreakSection & section = GetSection(i);
        // An opaque trail also ignores the alpha of its colour.
        const u32 visibleAlpha = m_flags & GR_STREAK_OPAQUE ? 255 : static_cast<u32>(section.opacity * alpha);
        const u32 vertexColor = GrEffectColor((color & 0xFFFFFF) | visibleAlpha << 24, drawFlags);
        // Unless fixed, u is 1 at the head and falls by m_textureScale over one lifetime.
        const f32 u = isFixed ? section.time * scale
                              : (section.time - (m_lastSectionTime + m_sinceLastSection)) * scale + 1;
        *vertex++ = {section.ends.a, vertexColor, {u, 0}};
        *vertex++ = {section.ends.b, vertexColor, {u, 1}};
    }
}

class GrStreak final : public GrDynamicGeometry {
public:
    explicit GrStreak(u32 transform) : GrDynamicGeometry(transform) {}

    GrFvf GetFvf() const override { return GrEffectVertex::FVF; }
    u32 GetVertexCount() const override {
        u32 sectionCount = 0;
        for (const GrStreakEmitter & emitter : emitters) sectionCount += emitter.Count();
        return sectionCount * 2;
    }
    u32 GetIndexCount() const override {
        u32 segmentCount = 0;
        for (const GrStreakEmitter & emitter : emitters)
            segmentCount += emitter.Count() ? emitter.Count() - 1 : 0;
        return segmentCount * 6;
    }
    bool OutputVertices(GrDynasetOutput * out) override;
    u32 AddEmitter(f32 lifeTime, f32 period, f32 textureScale, u32 flags);

    std::vector<GrStreakEmitter> emitters;
};

u32 GrStreak::AddEmitter(f32 lifeTime, f32 period, f32 textureScale, u32 flags) {
    static constexpr f32 SPARE_SECTIONS = 3;  // the head, a fading section, and one for rounding
    // A lifetime of 1 and a period of 0.3 give 4 + 3 = 7 sections.
    const f32 capacity = std::ceil(lifeTime / period) + SPARE_SECTIONS;
    f32 totalSections = capacity;
    for (const GrStreakEmitter & emitter : emitters) totalSections += static_cast<f32>(emitter.Capacity());
    // Checked as floats, so that a huge quotient is turned down before the cast to u32. The ring
    // buffers never grow, so this limit holds for good; it must not exceed 65536, as indices are
    // u16.
    if (!VERIFY(totalSections * 2 <= GR_MAX_VERTICES)) return GR_STREAK_NO_EMITTER;
    emitters.emplace_back(lifeTime, period, textureScale, flags, static_cast<u32>(capacity));
    return static_cast<u32>(emitters.size() - 1);
}

bool GrStreak::OutputVertices(GrDynasetOutput * out) {
    if (!VERIFY(out->fvf == GrEffectVertex::FVF) || !VERIFY(out->vertexCount == GetVertexCount()) ||
        !VERIFY(out->indexCount == GetIndexCount()))
        return false;
    auto * vertices = static_cast<GrEffectVertex *>(out->vertices);
    u16 * index = out->indices;
    u32 firstVertex = 0;
    for (const GrStreakEmitter & emitter : emitters) {
        emitter.WriteVertices(out->drawFlags, vertices + firstVertex);
        // Two triangles join each section to the next one.
        for (u32 i = 1; i < emitter.Count(); ++i, firstVertex += 2) {
            for (const u32 corner : {0u, 2u, 3u, 0u, 3u, 1u})
                *index++ = static_cast<u16>(firstVertex + corner);
        }
        // Steps over the last section, so that trails are not joined. After a trail of 3 sections,
        // the next one starts at vertex 6.
        if (emitter.Count()) firstVertex += 2;
    }
    out->isWorldSpace = false;
    return true;
}

// --- Interface ---------------------------------------------------------------------------------------

static GrStreak * StreakFromHandle(HGrStreak handle) {
    return static_cast<GrStreak *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrStreak GrStreakCreate(u32 transform) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrStreak>(new GrStreak(transform), GrStreak::ACCESS_KEY);
}

u32 GrStreakAddEmitter(HGrStreak handle, f32 lifeTime, f32 period, f32 textureScale, u32 flags) {
    GrStreak * streak = StreakFromHandle(handle);
    // Both are divisors later. The comparisons also reject NaN.
    if (!streak || !VERIFY(period > 0) || !VERIFY(lifeTime > 0)) return GR_STREAK_NO_EMITTER;
    return streak->AddEmitter(lifeTime, period, textureScale, flags);
}

// The pointer is only good until the next AddEmitter, which may move the emitters; indices stay
// valid. GR_STREAK_NO_EMITTER gives null, and the callers then do nothing.
static GrStreakEmitter * GetEmitter(HGrStreak handle, u32 index) {
    GrStreak * streak = StreakFromHandle(handle);
    return streak && VERIFY(index < streak->emitters.size()) ? &streak->emitters[index] : nullptr;
}

void GrStreakUpdateEmitter(HGrStreak handle, u32 index, f32 seconds, const GrStreakEnds & ends) {
    if (GrStreakEmitter * emitter = GetEmitter(handle, index)) emitter->Update(seconds, ends);
}

void GrStreakSetEmitterColor(HGrStreak handle, u32 index, u32 color) {
    if (GrStreakEmitter * emitter = GetEmitter(handle, index)) emitter->color = color;
}

void GrStreakUpdateBounds(HGrStreak handle) {
    GrStreak * streak = StreakFromHandle(handle);
    if (!streak) return;
    GrEffectBox totalBox;
    for (const GrStreakEmitter & emitter : streak->emitters) {
        // Skipped so that an empty box's corners don't distort the total.
        if (emitter.box.IsEmpty()) continue;
        totalBox.Add(emitter.box.min);
        totalBox.Add(emitter.box.max);
    }
    if (totalBox.IsEmpty())
        streak->ClearBound();
    else
        streak->SetBound(totalBox.min, totalBox.max);
}
