/*
 * Simulates lightning bolts between source and target points and draws them as zigzag ribbons that
 * turn towards the camera. An update ages the bolts, gives them new shapes at the strike rate, and
 * then lets the enabled sources fire at random targets among those allowed by both masks. When the
 * device draws, the current bolts are written as triangles in the space of the model. A bolt's
 * data is split: its block in the offset array has the same index as the bolt itself, so both
 * arrays must grow and shrink together.
 */
#include "engine/gr/fx/grlightning.h"
#include "base/rtl/prop.h"
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include "engine/services/range.h"
#include <cmath>

// Update subtracts the period in a loop. This lower limit makes the loop end, after about 100
// rounds for the longest frame of 1 second.
static constexpr f32 MIN_PERIOD = 0.01f;
static constexpr u32 MAX_SEGMENTS = 1024;

struct GrLightningAnchor {
    GrLightningShape shape;
    GrRange range;
    Coord3f position;

    explicit GrLightningAnchor(const GrLightningEndpoint & def)
        : shape(def.shape), range(def.range), position(def.position) {}
};

struct GrLightningSource {
    GrLightningAnchor anchor;
    f32 secondsSinceBolt;
    f32 period;
    u32 targetMask;
};

struct GrLightningBolt {
    Coord3f start;
    Coord3f end;
    f32 age;
    f32 lifetime;
    f32 phase;
    u32 source;
    u32 target;
};

class GrLightning final : public GrDynamicGeometry {
public:
    explicit GrLightning(const GrLightningDef & def) : GrDynamicGeometry(def.transform), m_def(def) {
        if (m_def.strikeRate > 0) m_secondsToStrike = 1 / m_def.strikeRate;
        m_colors.Add(0xFFFFFFFF);
    }

    GrFvf GetFvf() const override { return GrEffectVertex::FVF; }
    // numSegments is the number of inner points, which makes numSegments + 1 pieces. With 4 inner
    // points a bolt has 2 end triangles and 6 between them, so 24 indices, 10 vertices and 6
    // offsets.
    u32 GetIndexCount() const override { return m_bolts.Count() * m_def.numSegments * 6; }
    u32 GetVertexCount() const override { return m_bolts.Count() * VerticesPerBolt(); }
    bool OutputVertices(GrDynasetOutput * out) override;

    bool Update(f32 seconds, u32 sourceMask, u32 targetMask);
    void MoveBoltStarts(u32 index, const Coord3f & position);
    void MoveBoltEnds(u32 index, const Coord3f & position);
    void SetColorRamp(u32 keyCount, const f32 * times, const u32 * colors);

    TArray<GrLightningSource> sources;
    TArray<GrLightningAnchor> targets;

private:
    u32 VerticesPerBolt() const { return m_def.numSegments * 2 + 2; }
    u32 OffsetsPerBolt() const { return m_def.numSegments + 2; }  // including both ends, whose offset is 0
    Coord2f * GetOffsets(u32 bolt) { return m_offsets.Data() + usize{bolt} * OffsetsPerBolt(); }

    void AgeBolts(f32 seconds);
    void SpawnBolt(u32 source, u32 targetMask);
    void ReshapeBolt(u32 boltIndex);
    void Subdivide(Coord2f * offsets, u32 first, u32 last);
    void WriteBolt(u32 bolt, const Coord3f & eye, u32 drawFlags, GrEffectVertex * vertex);

    GrLightningDef m_def;
    TArray<GrLightningBolt> m_bolts;
    TArray<Coord2f> m_offsets;  // zigzag of all bolts, as fractions of the bolt's length
    TArray<u32> m_colors;
    f32 m_rampSamplesPerSecond = 0;
    f32 m_secondsToStrike = 0;
    f32 m_textureJitter = 0;  // random texture offset of all bolts, changed with their shape
};

static f32 RandomSigned() { return static_cast<f32>(EffectRandom()) * (2.0f / EFFECT_RANDOM_MAX) - 1; }

// --- Bolts -------------------------------------------------------------------------------------------

static Coord3f PickEndpoint(const GrLightningAnchor & anchor, const Coord3f & towards) {
    switch (anchor.shape) {
    case GR_LIGHTNING_EP_RING: {
        const Coord2f offset = GrRangeRandomOnRing(anchor.range);
        return anchor.position + Coord3f{offset.x, offset.y, 0};
    }
    case GR_LIGHTNING_EP_HEMISPHERE:
        return anchor.position + GrRangeRandomVectorHemisphere(anchor.range, towards);
    default: return anchor.position + GrRangeRandomVector(anchor.range);
    }
}

void GrLightning::SpawnBolt(u32 sourceIndex, u32 targetMask) {
    const GrLightningSource & source = sources[sourceIndex];
    u32 reachableTargetMask = source.targetMask & targetMask;
    // Without a target the modulo below would divide by zero. At the vertex limit no bolt is
    // created, and the source just misses its turn.
    if (!reachableTargetMask || GetVertexCount() + VerticesPerBolt() > GR_MAX_VERTICES) return;
    // Clears a random number of the lowest set bits; the lowest one left is the target. If the
    // mask is 10110 in binary and 2 bits are skipped, target 4 remains.
    for (u32 skipCount = EffectRandom() % MathBitCount(reachableTargetMask); skipCount; --skipCount)
        reachableTargetMask &= reachableTargetMask - 1;

    const u32 targetIndex = MathLowBitPos(reachableTargetMask);
    const GrLightningAnchor & target = targets[targetIndex];
    const Coord3f delta = target.position - source.anchor.position;
    GrLightningBolt bolt = {};
    bolt.source = sourceIndex;
    bolt.target = targetIndex;
    bolt.end = PickEndpoint(target, -delta);
    bolt.lifetime = GrRangeRandom(GrRange(m_def.life));
    bolt.start = PickEndpoint(source.anchor, delta);
    // The block must exist before ReshapeBolt writes to it, and it lands at the new bolt's index
    // because both arrays hold the same number of bolts. ReshapeBolt fills every entry.
    m_offsets.AddUninit(OffsetsPerBolt());
    ReshapeBolt(m_bolts.Add(bolt));
}

void GrLightning::ReshapeBolt(u32 boltIndex) {
    Coord2f * offsets = GetOffsets(boltIndex);
    offsets[0] = offsets[OffsetsPerBolt() - 1] = {};
    Subdivide(offsets, 0, OffsetsPerBolt() - 1);
    m_bolts[boltIndex].phase = EffectRandomFraction();
}

// Midpoint displacement: moves the middle sideways, then the middles of both halves by half as much.
void GrLightning::Subdivide(Coord2f * offsets, u32 first, u32 last) {
    if (last - first <= 1) return;
    const u32 middle = first + (last - first) / 2;
    // With 7 inner points and an amplitude of 0.7, the limit is 0.8 of the bolt's length, then
    // 0.4, then 0.2.
    const f32 maxOffset =
        static_cast<f32>(last - first) / static_cast<f32>(m_def.numSegments) * m_def.amplitude;
    const f32 y = RandomSigned();
    const f32 x = RandomSigned();
    offsets[middle] = {(offsets[first].x + offsets[last].x) * 0.5f + x * maxOffset,
                       (offsets[first].y + offsets[last].y) * 0.5f + y * maxOffset};
    Subdivide(offsets, first, middle);
    Subdivide(offsets, middle, last);
}

void GrLightning::AgeBolts(f32 seconds) {
    GrEffectBox box;
    for (u32 i = 0; i < m_bolts.Count();) {
        GrLightningBolt & bolt = m_bolts[i];
        bolt.age += seconds;
        if (bolt.age <= bolt.lifetime) {
            box.Add(bolt.start);
            box.Add(bolt.end);
            ++i;
            continue;
        }
        // Replaces the bolt by the last one.
        const u32 last = m_bolts.Count() - 1;
        // DeleteUnordered below does the same for the bolt. The copy must come before the offsets
        // are cut off. If bolt 1 of 5 expires, block 4 moves to block 1. `i` is not advanced, so
        // that the moved bolt is aged too.
        MemMove(GetOffsets(i), GetOffsets(last), OffsetsPerBolt() * sizeof(Coord2f));
        m_offsets.SetCount(last * OffsetsPerBolt());
        m_bolts.DeleteUnordered(i);
    }
    // Without live bolts the box still has its infinite start values, so the previous bound stays.
    if (!box.IsEmpty()) SetBound(box.min, box.max);
}

static u32 MakeLowBitMask(u32 count) { return MathBitMaskCreate(std::min(count, 32u)); }

bool GrLightning::Update(f32 seconds, u32 sourceMask, u32 targetMask) {
    static constexpr f32 MAX_FRAME_SECONDS = 1;
    seconds = std::min(seconds, MAX_FRAME_SECONDS);
    // Drops bits without a source or target, which would index past the arrays.
    sourceMask &= MakeLowBitMask(sources.Count());
    targetMask &= MakeLowBitMask(targets.Count());
    // Comes before new bolts are added, so that these start at age 0.
    AgeBolts(seconds);
    m_secondsToStrike -= seconds;
    // Strikes at most once per frame, and the countdown restarts in full. A rate of 20 changes the
    // shapes about every 0.05 seconds.
    if (m_secondsToStrike <= 0 && m_def.strikeRate > 0) {
        m_textureJitter = RandomSigned();
        m_secondsToStrike = 1 / m_def.strikeRate;
        for (u32 i = 0; i < m_bolts.Count(); ++i) ReshapeBolt(i);
    }
    while (sourceMask) {
        const u32 index = MathHighBitPos(sourceMask);
        sourceMask &= ~(1u << index);
        f32 & secondsSinceBolt = sources[index].secondsSinceBolt;
        const f32 period = sources[index].period;
        secondsSinceBolt += seconds;
        while (secondsSinceBolt > period) {
            // The rest is the time since this bolt was due. With a period of 0.1, a life of up to
            // 0.2 and 0.35 seconds accumulated, it is 0.25, 0.15 and 0.05: the first bolt is
            // skipped, two are created.
            secondsSinceBolt -= period;
            // After a long frame, skips bolts that would have expired already, but never the last one.
            if (secondsSinceBolt <= std::max(m_def.life[1], period)) SpawnBolt(index, targetMask);
        }
    }
    return m_bolts.Count();
}

// Call this before the anchor gets its new position, as the shift is measured from the old one.
// Shifting keeps each bolt's random offset from the anchor.
void GrLightning::MoveBoltStarts(u32 index, const Coord3f & position) {
    const Coord3f delta = position - sources[index].anchor.position;
    for (GrLightningBolt & bolt : m_bolts) {
        if (bolt.source == index) bolt.start = bolt.start + delta;
    }
}

void GrLightning::MoveBoltEnds(u32 index, const Coord3f & position) {
    const Coord3f delta = position - targets[index].position;
    for (GrLightningBolt & bolt : m_bolts) {
        if (bolt.target == index) bolt.end = bolt.end + delta;
    }
}

// --- Vertices ----------------------------------------------------------------------------------------

void GrLightning::SetColorRamp(u32 keyCount, const f32 * times, const u32 * colors) {
    static constexpr f32 MAX_SAMPLES = 16;
    const f32 count = keyCount == 1 ? 1 : GrEffectSampleCount(m_def.life[1], MAX_SAMPLES);
    m_colors.SetCount(static_cast<u32>(count));
    m_rampSamplesPerSecond = 0;
    if (count == 1) {
        m_colors[0] = colors[0];
        return;
    }
    // A life of 0.5 seconds would take 31 samples at 60 per second. The cap of 16 leaves 30 per
    // second, with the last sample at the end of the longest life.
    m_rampSamplesPerSecond = (count - 1) / m_def.life[1];
    GrEffectSampleKeys(keyCount, times, colors, m_rampSamplesPerSecond, &m_colors);
}

void GrLightning::WriteBolt(u32 index, const Coord3f & eye, u32 drawFlags, GrEffectVertex * vertex) {
    const GrLightningBolt & bolt = m_bolts[index];
    const Coord2f * offsets = GetOffsets(index);
    const u32 innerPoints = m_def.numSegments;
    const Coord3f delta = bolt.end - bolt.start;
    const f32 length = std::sqrt(MathLengthSq3(delta));
    // If both ends coincide, the direction is zero and the vertices collapse to one point, without
    // a division by zero.
    const Coord3f direction = length ? delta * (1 / length) : Coord3f{};
    // At right angles to the bolt and to the line from its start to the camera, so that the ribbon
    // faces the camera. If that line runs along the bolt, this is zero and the bolt gets no width.
    const Coord3f perpendicular = MathVecCross(eye - bolt.start, direction);
    const f32 perpendicularSq = MathLengthSq3(perpendicular);
    const Coord3f halfWidthOffset =
        perpendicularSq > 0 ? perpendicular * (MathFastRecipSqrt(perpendicularSq) * m_def.halfWidth)
                            : Coord3f{};
    // u and v span the plane of the zigzag. Vertical bolts have none and remain straight.
    const Coord3f u = {direction.y, -direction.x, 0};
    // Both vectors are as long as the horizontal part of the direction, so steep bolts zigzag
    // less: a direction of {0.6, 0, 0.8} reduces the zigzag to 60 percent.
    const Coord3f v = MathVecCross(direction, u);

    const u32 color = GrEffectColor(
        m_colors[GrEffectSampleIndex(bolt.age * m_rampSamplesPerSecond, m_colors.Count())], drawFlags);
    f32 textureOffset = m_textureJitter;
    // fmod removes whole repeats of the texture and keeps the offset small. At rate 2 and age 0.7,
    // -1.4 becomes -0.4.
    if (m_def.scrollRate) textureOffset += std::fmod(-bolt.age, 1 / m_def.scrollRate) * m_def.scrollRate;
    if (m_def.flags & GR_LIGHTNING_RANDOM_PHASE) textureOffset += bolt.phase;
    const f32 segmentFraction = 1 / static_cast<f32>(innerPoints + 1);
    // Ties the texture to the bolt's length, not to its number of points. With 4 inner points,
    // length 10 and textureLength 5, the step is 0.4 and the end is at 2 repeats.
    const f32 textureStep = segmentFraction * length / m_def.textureLength;

    *vertex++ = {bolt.start, color, {textureOffset, 0.5f}};
    for (u32 i = 1; i <= innerPoints; ++i) {
        const f32 pointNumber = static_cast<f32>(i);
        const Coord3f zigzag = (v * offsets[i].x + u * offsets[i].y) * length;
        const Coord3f point = bolt.start + delta * (pointNumber * segmentFraction) + zigzag;
        *vertex++ = {point + halfWidthOffset, color, {textureOffset + textureStep * pointNumber, 0}};
        *vertex++ = {point - halfWidthOffset, color, {textureOffset + textureStep * pointNumber, 1}};
    }
    *vertex++ = {bolt.end, color, {textureOffset + textureStep * static_cast<f32>(innerPoints + 1), 0.5f}};
}

// One triangle at each end, two between neighbouring inner points.
static u16 * WriteBoltIndices(u32 firstVertex, u32 innerPointCount, u16 * index) {
    // Vertex 0 is the start, 2i - 1 and 2i are the two sides of inner point i, and 2n + 1 is the
    // end. Two inner points give the triangles 0 2 1, 1 2 3, 2 4 3 and 3 4 5.
    const auto addTriangle = [&](u32 a, u32 b, u32 c) {
        for (const u32 vertex : {a, b, c}) *index++ = static_cast<u16>(firstVertex + vertex);
    };
    addTriangle(0, 2, 1);
    for (u32 i = 0; i + 1 < innerPointCount; ++i) {
        addTriangle(2 * i + 1, 2 * i + 2, 2 * i + 3);
        addTriangle(2 * i + 2, 2 * i + 4, 2 * i + 3);
    }
    addTriangle(2 * innerPointCount - 1, 2 * innerPointCount, 2 * innerPointCount + 1);
    return index;
}

bool GrLightning::OutputVertices(GrDynasetOutput * out) {
    if (!VERIFY(out->fvf == GrEffectVertex::FVF) || !VERIFY(out->vertexCount == GetVertexCount()) ||
        !VERIFY(out->indexCount == GetIndexCount()))
        return false;
    // The camera's position, taken from view space to world space and then to the space of the
    // bolts, which are not transformed here.
    const Coord3f eye =
        GrMatrixUntransformPoint(*out->groupMatrices, GrMatrixUntransformPoint(*out->view, {}));
    auto * vertex = static_cast<GrEffectVertex *>(out->vertices);
    u16 * index = out->indices;
    for (u32 i = 0; i < m_bolts.Count(); ++i) {
        WriteBolt(i, eye, out->drawFlags, vertex + usize{i} * VerticesPerBolt());
        index = WriteBoltIndices(i * VerticesPerBolt(), m_def.numSegments, index);
    }
    out->isWorldSpace = false;
    return true;
}

// --- Interface ---------------------------------------------------------------------------------------

static GrLightning * LightningFromHandle(HGrLightning handle) {
    return static_cast<GrLightning *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrLightning GrLightningCreate(const GrLightningDef & def) {
    VERIFY(PropIsInteractive());
    // Subdivide divides by numSegments, and the indices need at least one inner point.
    if (!VERIFY(def.numSegments && def.numSegments <= MAX_SEGMENTS)) return nullptr;
    return HandleCreate<HGrLightning>(new GrLightning(def), GrLightning::ACCESS_KEY);
}

u32 GrLightningAddSource(HGrLightning handle, const GrLightningEndpoint & endpoint, f32 period,
                         u32 targetMask) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(endpoint.shape < GR_LIGHTNING_EP_SHAPES)) return GR_LIGHTNING_NO_ENDPOINT;
    period = std::max(period, MIN_PERIOD);
    // Random start, so that sources do not fire simultaneously.
    return lightning->sources.Add(
        {GrLightningAnchor(endpoint), EffectRandomFraction() * period, period, targetMask});
}

u32 GrLightningAddTarget(HGrLightning handle, const GrLightningEndpoint & endpoint) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(endpoint.shape < GR_LIGHTNING_EP_SHAPES) ||
        !VERIFY(lightning->targets.Count() < GR_LIGHTNING_MAX_TARGETS))
        return GR_LIGHTNING_NO_ENDPOINT;
    return lightning->targets.Add(GrLightningAnchor(endpoint));
}

void GrLightningSetSource(HGrLightning handle, u32 index, const GrLightningEndpoint & endpoint, f32 period,
                          u32 targetMask) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(index < lightning->sources.Count()) ||
        !VERIFY(endpoint.shape < GR_LIGHTNING_EP_SHAPES))
        return;
    // Must precede the assignment of the new anchor. Live bolts move with the source and keep
    // their target, even if the new mask excludes it. secondsSinceBolt is kept, so the source's
    // timing continues.
    lightning->MoveBoltStarts(index, endpoint.position);
    GrLightningSource & source = lightning->sources[index];
    source.anchor = GrLightningAnchor(endpoint);
    source.period = std::max(period, MIN_PERIOD);
    source.targetMask = targetMask;
}

void GrLightningSetTarget(HGrLightning handle, u32 index, const GrLightningEndpoint & endpoint) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(index < lightning->targets.Count()) ||
        !VERIFY(endpoint.shape < GR_LIGHTNING_EP_SHAPES))
        return;
    lightning->MoveBoltEnds(index, endpoint.position);
    lightning->targets[index] = GrLightningAnchor(endpoint);
}

void GrLightningSetColorRamp(HGrLightning handle, u32 keyCount, const f32 * times, const u32 * colors) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (lightning && VERIFY(keyCount && times && colors)) lightning->SetColorRamp(keyCount, times, colors);
}

// Returns false if the handle yields no object, and also when no bolts are left.
bool GrLightningUpdate(HGrLightning handle, f32 seconds, u32 sourceMask, u32 targetMask) {
    GrLightning * lightning = LightningFromHandle(handle);
    return lightning && lightning->Update(seconds, sourceMask, targetMask);
}
