// Writes the vertices of a cloud when the device draws it.
#include "engine/gr/fx/grcloudint.h"
#include "engine/gr/math/grsort.h"
#include <bit>

static constexpr u32 CORNERS = 4;
static constexpr u32 QUARTER_TURN = GR_CLOUD_ROTATIONS / CORNERS;
static constexpr u32 MAX_FLIPBOOK_FRAMES = 1u << 24;  // floats cannot represent all larger integers

// --- Colour and size over age ------------------------------------------------------------------------

u32 GrCloud::UpdateRampSampleRate() {
    // Long lifetimes get coarser samples instead of more: 2 seconds give 121 samples at 60 per
    // second, 10 seconds are capped at 256 samples at 25.5 per second.
    static constexpr f32 MAX_SAMPLES = 256;
    const f32 sampleCount = GrEffectSampleCount(GetMaxLifetime(), MAX_SAMPLES);
    // Counting intervals, not samples, puts the last sample at the maximum lifetime. If there is
    // only one sample, the rate is 0 and must not reach GrEffectSampleKeys, which divides by it.
    m_rampSamplesPerSecond = (sampleCount - 1) / GetMaxLifetime();
    return static_cast<u32>(sampleCount);
}

void GrCloud::SetColorRamp(u32 keyCount, const f32 * times, const u32 * colors) {
    // A single colour needs just one sample while there is no scale ramp. With one, the colour is
    // repeated for the shared sample count, because both ramps use the same rate.
    const bool isSingleColor = keyCount == 1 && m_scales.IsEmpty();
    const u32 sampleCount = isSingleColor ? 1 : UpdateRampSampleRate();
    m_colors.SetCount(sampleCount);
    if (isSingleColor) m_rampSamplesPerSecond = 0;
    if (sampleCount == 1)
        m_colors[0] = colors[0];
    else
        GrEffectSampleKeys(keyCount, times, colors, m_rampSamplesPerSecond, &m_colors);
}

void GrCloud::SetScaleRamp(u32 keyCount, const f32 * times, const f32 * scales) {
    m_scales.Clear();
    // One key means a constant size, kept in m_size with m_scales empty. For a ramp, m_size
    // becomes the largest scale, at least 0, while GetScale reads the samples.
    m_size = keyCount == 1 ? scales[0] : std::max(0.0f, *std::max_element(scales, scales + keyCount));
    if (keyCount == 1) return;
    const u32 sampleCount = UpdateRampSampleRate();
    if (m_colors.Count() != sampleCount) {  // colours and scales are read by the same index
        // A constant colour has one sample. It is repeated, for example 121 times for a lifetime
        // of 2 seconds, so that the new rate finds it at any age.
        const u32 color = m_colors[0];
        m_colors.SetCount(sampleCount);
        std::fill(m_colors.begin(), m_colors.end(), color);
    }
    m_scales.SetCount(sampleCount);
    if (sampleCount == 1)
        m_scales[0] = scales[0];
    else
        GrEffectSampleKeys(keyCount, times, scales, m_rampSamplesPerSecond, &m_scales);
}

void GrCloud::SetFlipbook(u32 columns, u32 rows, u32 firstFrame, u32 frameCount, f32 fps) {
    // Only WriteQuads reads the flipbook. The flag also changes the vertex and index counts.
    m_flags |= GR_CLOUD_QUAD_GEOMETRY;
    m_flipbook.first = firstFrame;
    m_flipbook.count = frameCount;
    m_flipbook.fps = fps;
    m_flipbook.corners.Clear();
    const f32 width = 1 / static_cast<f32>(columns);
    const f32 height = 1 / static_cast<f32>(rows);
    for (u32 i = 0; i < frameCount; ++i) {
        // Images are numbered row by row. With 4 columns and 2 rows, image 5 is in column 1 of row
        // 1, so u is 0.25 and v is 0.5. `columns` must not be 0 here.
        const u32 column = (firstFrame + i) % columns, row = (firstFrame + i) / columns;
        const f32 u = width * static_cast<f32>(column);
        const f32 v = height * static_cast<f32>(row);
        for (const Coord2f & corner :
             {Coord2f{u, v}, {u + width, v}, {u + width, v + height}, {u, v + height}})
            m_flipbook.corners.Add(corner);
    }
}

u32 GrCloud::GetColor(const GrCloudParticle & particle, u32 drawFlags) const {
    // At 60 samples per second, an age of 0.51 seconds gives position 30.6 and so sample 31. Ages
    // beyond the ramp get the last sample.
    return GrEffectColor(
        m_colors.Data()[GrEffectSampleIndex(particle.age * m_rampSamplesPerSecond, m_colors.Count())],
        drawFlags);
}

f32 GrCloud::GetScale(const GrCloudParticle & particle) const {
    return m_scales.IsEmpty()
               ? m_size
               : m_scales
                     .Data()[GrEffectSampleIndex(particle.age * m_rampSamplesPerSecond, m_scales.Count())];
}

// --- Vertices ----------------------------------------------------------------------------------------

struct GrParticleKey {
    u32 key;
    u32 index;
};

// Returns the particles' indices from the farthest to the nearest, or unsorted if the material needs no order.
static const u32 * SortByDepth(const TArray<GrCloudParticle> & particles, const GrDynasetOutput & out) {
    // These arrays are shared by all clouds, so the returned pointer is valid only until the next
    // call.
    static TArray<GrParticleKey> s_keys;
    static TArray<GrParticleKey> s_scratch;
    static TArray<u32> s_sortedIndices;
    const u32 count = particles.Count();
    s_sortedIndices.SetCount(count);
    if (!(out.drawFlags & GR_MATERIAL_SORT_MASK)) {
        for (u32 i = 0; i < count; ++i) s_sortedIndices.Data()[i] = i;
        return s_sortedIndices.Data();
    }
    // The view direction in the space of the particles.
    const auto & world = out.groupMatrices->m;
    const Coord3f viewAxis = {out.view->m[2][0], out.view->m[2][1], out.view->m[2][2]};
    // Multiplying by the transposed world matrix moves the axis into the particles' space, so one
    // dot product per particle is enough. Translations are left out: they add the same depth to
    // each particle and do not change the order.
    const Coord3f depthAxis = {world[0][0] * viewAxis.x + world[1][0] * viewAxis.y + world[2][0] * viewAxis.z,
                               world[0][1] * viewAxis.x + world[1][1] * viewAxis.y + world[2][1] * viewAxis.z,
                               world[0][2] * viewAxis.x + world[1][2] * viewAxis.y +
                                   world[2][2] * viewAxis.z};
    s_keys.SetCount(count);
    for (u32 i = 0; i < count; ++i) {
        // Converts the float to an integer that sorts in descending order: inverts positive ones, keeps negative
        // ones.
        const u32 bits = std::bit_cast<u32>(MathDot3(particles.Data()[i].position, depthAxis));
        // 2.0 becomes 0x3FFFFFFF, 1.0 becomes 0x407FFFFF and -1.0 stays 0xBF800000, so ascending
        // keys run from far to near.
        s_keys.Data()[i] = {bits >> 31 ? bits : ~(bits | 0x80000000), i};
    }
    GrSortByKey(s_keys.Data(), count, &s_scratch);
    for (u32 i = 0; i < count; ++i) s_sortedIndices.Data()[i] = s_keys.Data()[i].index;
    return s_sortedIndices.Data();
}

// Measures the first row alone, so the result holds for the other axes only if the matrix scales
// them equally.
static f32 GetWorldScale(const GrMatrix & world) {
    const Coord3f row = {world.m[0][0], world.m[0][1], world.m[0][2]};
    return MathFastSqrt(MathLengthSq3(row));
}

// A circle with radius 0.5, in 16 steps from x towards -y.
static constexpr Coord2f s_circlePoints[GR_CLOUD_ROTATIONS] = {
    {0.5f, 0},      {0.46194f, -0.191342f},  {0.353553f, -0.353553f},  {0.191342f, -0.46194f},
    {-0.0f, -0.5f}, {-0.191342f, -0.46194f}, {-0.353553f, -0.353553f}, {-0.46194f, -0.191342f},
    {-0.5f, 0},     {-0.46194f, 0.191342f},  {-0.353553f, 0.353553f},  {-0.191342f, 0.46194f},
    {0, 0.5f},      {0.191342f, 0.46194f},   {0.353554f, 0.353553f},   {0.46194f, 0.191342f}};

void GrCloud::WriteQuads(const GrDynasetOutput & out, const u32 * sortedIndices) const {
    static constexpr Coord2f FULL_TEXTURE[CORNERS] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    static constexpr u16 TRIANGLE_CORNERS[] = {0, 1, 3, 3, 1, 2};
    const GrMatrix & world = *out.groupMatrices;
    const f32 size = GetWorldScale(world);
    const f32 half = size / 2;
    // Computed once for all particles: undoing the view rotation makes the quads parallel to the
    // screen in world space.
    const Coord3f facingCorners[CORNERS] = {GrMatrixUntransformVector(*out.view, {-half, half, 0}),
                                            GrMatrixUntransformVector(*out.view, {half, half, 0}),
                                            GrMatrixUntransformVector(*out.view, {half, -half, 0}),
                                            GrMatrixUntransformVector(*out.view, {-half, -half, 0})};
    const bool isFlat = m_flags & GR_CLOUD_FLAT_QUADS;

    auto * vertex = static_cast<GrEffectVertex *>(out.vertices);
    u16 * index = out.indices;
    for (u32 i = 0; i < m_particles.Count(); ++i) {
        const GrCloudParticle & particle = m_particles.Data()[sortedIndices[i]];
        const Coord3f center = GrMatrixTransformPoint(world, particle.position);
        const u32 color = GetColor(particle, out.drawFlags);
        const f32 scale = GetScale(particle);
        const Coord2f * texCoords = FULL_TEXTURE;
        if (m_flipbook.count) {
            const u32 frame = GrEffectSampleIndex(m_flipbook.fps * particle.age, MAX_FLIPBOOK_FRAMES);
            texCoords =
                m_flipbook.corners.Data() + (u64{frame} + m_flipbook.first) % m_flipbook.count * CORNERS;
        }
        for (u32 corner = 0; corner < CORNERS; ++corner) {
            // Corners 0 to 3 of rotation 14 use points 14, 2, 6 and 10.
            const Coord2f & circlePoint =
                s_circlePoints[(particle.rotation + corner * QUARTER_TURN) % GR_CLOUD_ROTATIONS];
            // The circle's radius of 0.5 makes a flat quad's diagonal, not its side, equal to the
            // size. Its sides are about 0.71 times those of a camera-facing quad.
            const Coord3f offset =
                isFlat ? Coord3f{circlePoint.x * size, circlePoint.y * size, 0} : facingCorners[corner];
            *vertex++ = {center + offset * scale, color, texCoords[corner]};
        }
        // Indices have 16 bits, so the cloud must not have more than 16384 quads.
        for (const u16 corner : TRIANGLE_CORNERS) *index++ = static_cast<u16>(i * CORNERS + corner);
    }
}

void GrCloud::WriteTriangles(const GrDynasetOutput & out, const u32 * sortedIndices) const {
    // The triangle contains the complete texture in its middle.
    static constexpr Coord2f texCoords[] = {{0.5f, -1}, {1.5f, 1}, {-0.5f, 1}};
    const GrMatrix & world = *out.groupMatrices;
    const f32 size = GetWorldScale(world);
    // The square from -0.5 to 0.5 just fits into this triangle: at y = 0.5 its width is 1. The
    // texture thus appears at the same size as on a camera-facing quad.
    const Coord3f corners[] = {GrMatrixUntransformVector(*out.view, {0, 1.5f * size, 0}),
                               GrMatrixUntransformVector(*out.view, {size, -0.5f * size, 0}),
                               GrMatrixUntransformVector(*out.view, {-size, -0.5f * size, 0})};
    auto * vertex = static_cast<GrEffectVertex *>(out.vertices);
    for (u32 i = 0; i < m_particles.Count(); ++i) {
        const GrCloudParticle & particle = m_particles.Data()[sortedIndices[i]];
        const Coord3f center = GrMatrixTransformPoint(world, particle.position);
        const u32 color = GetColor(particle, out.drawFlags);
        const f32 scale = GetScale(particle);
        for (u32 corner = 0; corner < 3; ++corner)
            *vertex++ = {center + corners[corner] * scale, color, texCoords[corner]};
    }
}

bool GrCloud::OutputVertices(GrDynasetOutput * out) {
    // The writers loop over m_particles and ignore the counts in `out`, so these must match before
    // anything is written.
    if (!VERIFY(out->fvf == GrEffectVertex::FVF) || !VERIFY(out->vertexCount == GetVertexCount()) ||
        !VERIFY(out->indexCount == GetIndexCount()))
        return false;
    const u32 * sortedIndices = SortByDepth(m_particles, *out);
    if (IsQuads())
        WriteQuads(*out, sortedIndices);
    else
        WriteTriangles(*out, sortedIndices);
    // Both writers have already applied groupMatrices, so the positions must not be transformed
    // again.
    out->isWorldSpace = true;
    return true;
}
