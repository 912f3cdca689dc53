#include "engine/gr/fx/grlightning.h"
#include "base/rtl/prop.h"
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include "engine/services/range.h"
#include <cmath>

static constexpr f32 SHORTEST_PERIOD = 0.01f;
static constexpr u32 MAX_SEGMENTS = 1024;

struct GrLightningPlace {
    GrLightningShape shape;
    GrRange range;
    Coord3f position;

    explicit GrLightningPlace(const GrLightningEndpoint & def)
        : shape(def.shape), range(def.range), position(def.position) {}
};

struct GrLightningSource {
    GrLightningPlace place;
    f32 accumulator;  // seconds since the last bolt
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
        if (m_def.strikeRate > 0) m_toStrike = 1 / m_def.strikeRate;
        m_colors.Add(0xFFFFFFFF);
    }

    GrFvf GetFvf() const override { return GrEffectVertex::FVF; }
    u32 GetIndexCount() const override { return m_bolts.Count() * m_def.numSegments * 6; }
    u32 GetVertexCount() const override { return m_bolts.Count() * VerticesOfBolt(); }
    bool OutputVertices(GrDynasetOutput * out) override;

    bool Update(f32 seconds, u32 sourceMask, u32 targetMask);
    void MoveSource(u32 index, const Coord3f & position);
    void MoveTarget(u32 index, const Coord3f & position);
    void SetColorRamp(u32 keyCount, const f32 * times, const u32 * colors);

    TArray<GrLightningSource> sources;
    TArray<GrLightningPlace> targets;

private:
    u32 VerticesOfBolt() const { return m_def.numSegments * 2 + 2; }
    u32 OffsetsOfBolt() const { return m_def.numSegments + 2; }  // both ends, which stay where they are
    Coord2f * Offsets(u32 bolt) { return m_offsets.Data() + usize{bolt} * OffsetsOfBolt(); }

    void Age(f32 seconds);
    void Spawn(u32 source, u32 targetMask);
    void Reshape(u32 bolt);
    void Subdivide(Coord2f * offsets, u32 first, u32 last);
    void WriteBolt(u32 bolt, const Coord3f & eye, u32 drawFlags, GrEffectVertex * vertex);

    GrLightningDef m_def;
    TArray<GrLightningBolt> m_bolts;
    TArray<Coord2f> m_offsets;  // of all bolts, one behind the other: sideways, in lengths of the bolt
    TArray<u32> m_colors;
    f32 m_rampRate = 0;
    f32 m_toStrike = 0;  // seconds
    f32 m_jitter = 0;    // moves all textures at a strike
};

static f32 RandomSigned() { return static_cast<f32>(EffectRandom()) * (2.0f / EFFECT_RANDOM_MAX) - 1; }

// --- Bolts --------------------------------------------------------------------------------------------

static Coord3f FindEnd(const GrLightningPlace & place, const Coord3f & towards) {
    switch (place.shape) {
    case GR_LIGHTNING_EP_RING: {
        const Coord2f offset = GrRangeRandomOnRing(place.range);
        return place.position + Coord3f{offset.x, offset.y, 0};
    }
    case GR_LIGHTNING_EP_HEMISPHERE:
        return place.position + GrRangeRandomVectorHemisphere(place.range, towards);
    default: return place.position + GrRangeRandomVector(place.range);
    }
}

void GrLightning::Spawn(u32 sourceIndex, u32 targetMask) {
    const GrLightningSource & source = sources[sourceIndex];
    u32 reachable = source.targetMask & targetMask;
    if (!reachable || GetVertexCount() + VerticesOfBolt() > GR_MAX_VERTICES) return;
    for (u32 skip = EffectRandom() % MathBitCount(reachable); skip; --skip) reachable &= reachable - 1;

    const u32 index = MathLowBitPos(reachable);
    const GrLightningPlace & target = targets[index];
    const Coord3f way = target.position - source.place.position;
    GrLightningBolt bolt = {};
    bolt.source = sourceIndex;
    bolt.target = index;
    bolt.end = FindEnd(target, -way);
    bolt.lifetime = GrRangeRandom(GrRange(m_def.life));
    bolt.start = FindEnd(source.place, way);
    m_offsets.AddUninit(OffsetsOfBolt());
    Reshape(m_bolts.Add(bolt));
}

void GrLightning::Reshape(u32 bolt) {
    Coord2f * offsets = Offsets(bolt);
    offsets[0] = offsets[OffsetsOfBolt() - 1] = {};
    Subdivide(offsets, 0, OffsetsOfBolt() - 1);
    m_bolts[bolt].phase = EffectRandomUnit();
}

// Pushes the middle aside, then the middles of both halves half as far.
void GrLightning::Subdivide(Coord2f * offsets, u32 first, u32 last) {
    if (last - first <= 1) return;
    const u32 middle = first + (last - first) / 2;
    const f32 reach = static_cast<f32>(last - first) / static_cast<f32>(m_def.numSegments) * m_def.amplitude;
    const f32 y = RandomSigned();
    const f32 x = RandomSigned();
    offsets[middle] = {(offsets[first].x + offsets[last].x) * 0.5f + x * reach,
                       (offsets[first].y + offsets[last].y) * 0.5f + y * reach};
    Subdivide(offsets, first, middle);
    Subdivide(offsets, middle, last);
}

void GrLightning::Age(f32 seconds) {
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
        // The last one takes the place.
        const u32 last = m_bolts.Count() - 1;
        MemMove(Offsets(i), Offsets(last), OffsetsOfBolt() * sizeof(Coord2f));
        m_offsets.SetCount(last * OffsetsOfBolt());
        m_bolts.DeleteUnordered(i);
    }
    if (!box.IsEmpty()) SetBound(box.min, box.max);
}

static u32 MaskOf(u32 count) { return MathBitMaskCreate(std::min(count, 32u)); }

bool GrLightning::Update(f32 seconds, u32 sourceMask, u32 targetMask) {
    static constexpr f32 LONGEST_FRAME = 1;
    seconds = std::min(seconds, LONGEST_FRAME);
    sourceMask &= MaskOf(sources.Count());
    targetMask &= MaskOf(targets.Count());
    Age(seconds);
    m_toStrike -= seconds;
    if (m_toStrike <= 0 && m_def.strikeRate > 0) {
        m_jitter = RandomSigned();
        m_toStrike = 1 / m_def.strikeRate;
        for (u32 i = 0; i < m_bolts.Count(); ++i) Reshape(i);
    }
    while (sourceMask) {
        const u32 index = MathHighBitPos(sourceMask);
        sourceMask &= ~(1u << index);
        f32 & accumulator = sources[index].accumulator;
        const f32 period = sources[index].period;
        accumulator += seconds;
        while (accumulator > period) {
            accumulator -= period;
            // After a long frame most would be over by now. The last one is seen, however short it lives.
            if (accumulator <= std::max(m_def.life[1], period)) Spawn(index, targetMask);
        }
    }
    return m_bolts.Count();
}

void GrLightning::MoveSource(u32 index, const Coord3f & position) {
    const Coord3f way = position - sources[index].place.position;
    for (GrLightningBolt & bolt : m_bolts) {
        if (bolt.source == index) bolt.start = bolt.start + way;
    }
}

void GrLightning::MoveTarget(u32 index, const Coord3f & position) {
    const Coord3f way = position - targets[index].position;
    for (GrLightningBolt & bolt : m_bolts) {
        if (bolt.target == index) bolt.end = bolt.end + way;
    }
}

// --- Vertices -------------------------------------------------------------------------------------------

void GrLightning::SetColorRamp(u32 keyCount, const f32 * times, const u32 * colors) {
    static constexpr f32 MOST_SAMPLES = 16;
    const f32 count = keyCount == 1 ? 1 : GrEffectSampleCount(m_def.life[1], MOST_SAMPLES);
    m_colors.SetCount(static_cast<u32>(count));
    m_rampRate = 0;
    if (count == 1) {
        m_colors[0] = colors[0];
        return;
    }
    m_rampRate = (count - 1) / m_def.life[1];
    GrEffectSampleKeys(keyCount, times, colors, m_rampRate, &m_colors);
}

void GrLightning::WriteBolt(u32 index, const Coord3f & eye, u32 drawFlags, GrEffectVertex * vertex) {
    const GrLightningBolt & bolt = m_bolts[index];
    const Coord2f * offsets = Offsets(index);
    const u32 inner = m_def.numSegments;
    const Coord3f way = bolt.end - bolt.start;
    const f32 length = std::sqrt(MathLengthSq3(way));
    const Coord3f along = length ? way * (1 / length) : Coord3f{};
    const Coord3f across = MathVecCross(eye - bolt.start, along);
    const f32 acrossSq = MathLengthSq3(across);
    const Coord3f side = acrossSq > 0 ? across * (MathFastRecipSqrt(acrossSq) * m_def.halfWidth) : Coord3f{};
    // The plane of the zigzag. A bolt that runs straight up has none and stays straight.
    const Coord3f u = {along.y, -along.x, 0};
    const Coord3f v = MathVecCross(along, u);

    const u32 color =
        GrEffectColor(m_colors[GrEffectSample(bolt.age * m_rampRate, m_colors.Count())], drawFlags);
    f32 texture = m_jitter;
    if (m_def.scrollRate) texture += std::fmod(-bolt.age, 1 / m_def.scrollRate) * m_def.scrollRate;
    if (m_def.flags & GR_LIGHTNING_RANDOM_PHASE) texture += bolt.phase;
    const f32 share = 1 / static_cast<f32>(inner + 1);
    const f32 textureStep = share * length / m_def.textureLength;

    *vertex++ = {bolt.start, color, {texture, 0.5f}};
    for (u32 i = 1; i <= inner; ++i) {
        const f32 at = static_cast<f32>(i);
        const Coord3f bend = (v * offsets[i].x + u * offsets[i].y) * length;
        const Coord3f point = bolt.start + way * (at * share) + bend;
        *vertex++ = {point + side, color, {texture + textureStep * at, 0}};
        *vertex++ = {point - side, color, {texture + textureStep * at, 1}};
    }
    *vertex++ = {bolt.end, color, {texture + textureStep * static_cast<f32>(inner + 1), 0.5f}};
}

// A triangle at each end, two between every pair of inner points.
static u16 * WriteBoltIndices(u32 first, u32 inner, u16 * index) {
    const auto add = [&](u32 a, u32 b, u32 c) {
        for (const u32 vertex : {a, b, c}) *index++ = static_cast<u16>(first + vertex);
    };
    add(0, 2, 1);
    for (u32 i = 0; i + 1 < inner; ++i) {
        add(2 * i + 1, 2 * i + 2, 2 * i + 3);
        add(2 * i + 2, 2 * i + 4, 2 * i + 3);
    }
    add(2 * inner - 1, 2 * inner, 2 * inner + 1);
    return index;
}

bool GrLightning::OutputVertices(GrDynasetOutput * out) {
    if (!VERIFY(out->fvf == GrEffectVertex::FVF) || !VERIFY(out->vertexCount == GetVertexCount()) ||
        !VERIFY(out->indexCount == GetIndexCount()))
        return false;
    const Coord3f eye =
        GrMatrixUntransformPoint(*out->groupMatrices, GrMatrixUntransformPoint(*out->view, {}));
    auto * vertex = static_cast<GrEffectVertex *>(out->vertices);
    u16 * index = out->indices;
    for (u32 i = 0; i < m_bolts.Count(); ++i) {
        WriteBolt(i, eye, out->drawFlags, vertex + usize{i} * VerticesOfBolt());
        index = WriteBoltIndices(i * VerticesOfBolt(), m_def.numSegments, index);
    }
    out->transformed = false;
    return true;
}

// --- For everybody --------------------------------------------------------------------------------------

static GrLightning * LightningFromHandle(HGrLightning handle) {
    return static_cast<GrLightning *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrLightning GrLightningCreate(const GrLightningDef & def) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(def.numSegments && def.numSegments <= MAX_SEGMENTS)) return nullptr;
    return HandleCreate<HGrLightning>(new GrLightning(def), GrLightning::ACCESS_KEY);
}

u32 GrLightningAddSource(HGrLightning handle, const GrLightningEndpoint & place, f32 period, u32 targetMask) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(place.shape < GR_LIGHTNING_EP_SHAPES)) return GR_LIGHTNING_NO_ENDPOINT;
    period = std::max(period, SHORTEST_PERIOD);
    return lightning->sources.Add(
        {GrLightningPlace(place), EffectRandomUnit() * period, period, targetMask});  // out of step
}

u32 GrLightningAddTarget(HGrLightning handle, const GrLightningEndpoint & place) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(place.shape < GR_LIGHTNING_EP_SHAPES) ||
        !VERIFY(lightning->targets.Count() < GR_LIGHTNING_MAX_TARGETS))
        return GR_LIGHTNING_NO_ENDPOINT;
    return lightning->targets.Add(GrLightningPlace(place));
}

void GrLightningSetSource(HGrLightning handle, u32 index, const GrLightningEndpoint & place, f32 period,
                          u32 targetMask) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(index < lightning->sources.Count()) ||
        !VERIFY(place.shape < GR_LIGHTNING_EP_SHAPES))
        return;
    lightning->MoveSource(index, place.position);
    GrLightningSource & source = lightning->sources[index];
    source.place = GrLightningPlace(place);
    source.period = std::max(period, SHORTEST_PERIOD);
    source.targetMask = targetMask;
}

void GrLightningSetTarget(HGrLightning handle, u32 index, const GrLightningEndpoint & place) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (!lightning || !VERIFY(index < lightning->targets.Count()) ||
        !VERIFY(place.shape < GR_LIGHTNING_EP_SHAPES))
        return;
    lightning->MoveTarget(index, place.position);
    lightning->targets[index] = GrLightningPlace(place);
}

void GrLightningSetColorRamp(HGrLightning handle, u32 keyCount, const f32 * times, const u32 * colors) {
    GrLightning * lightning = LightningFromHandle(handle);
    if (lightning && VERIFY(keyCount && times && colors)) lightning->SetColorRamp(keyCount, times, colors);
}

bool GrLightningUpdate(HGrLightning handle, f32 seconds, u32 sourceMask, u32 targetMask) {
    GrLightning * lightning = LightningFromHandle(handle);
    return lightning && lightning->Update(seconds, sourceMask, targetMask);
}
