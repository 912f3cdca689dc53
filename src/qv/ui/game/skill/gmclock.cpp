#include "qv/ui/game/skill/gmclock.h"
#include "base/rtl/rtlmath.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grmodel.h"
#include <algorithm>
#include <cmath>

constexpr f32 PI = 3.14159265f;

GmClock::GmClock() : m_fan(GrDynasetCreate(GR_FVF_POSITION | GR_FVF_TEXCOORDS(1), 0)) {}

HGrModel GmClock::CreateModel(const Rect2f & rect) {
    constexpr u32 DARK = 0xA0000000;
    const HandleOwner<HGrTexture> texture = GrTextureCreateSolid(DARK);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
    m_rect = rect;
    Build();
    return GrModelCreate(m_fan.Get(), material);
}

void GmClock::Set(f32 elapsed, f32 seconds) {
    m_seconds = std::max(seconds, 0.0f);
    m_elapsed = std::clamp(elapsed, 0.0f, m_seconds);
    Build();
}

bool GmClock::Advance(f32 seconds) {
    m_elapsed = std::min(m_seconds, m_elapsed + seconds);
    Build();
    return m_elapsed < m_seconds;
}

// Where the hand crosses the rectangle's edge. 0 points to the middle of the top, a quarter to the right.
static Coord2f EdgeAt(const Rect2f & rect, f32 angle) {
    const f32 x = std::sin(angle), y = std::cos(angle), reach = std::max(std::abs(x), std::abs(y));
    return {(rect.x0 + rect.x1) / 2 + (rect.x1 - rect.x0) / 2 * x / reach,
            (rect.y0 + rect.y1) / 2 + (rect.y1 - rect.y0) / 2 * y / reach};
}

// A fan around the middle: from the hand over the corners that it has not passed, back to the top.
void GmClock::Build() {
    struct Vertex {
        f32 x, y, z, u, v;
    };
    constexpr u32 MOST = 3 * 5;
    const f32 part = m_seconds <= 0 ? 1 : std::isinf(m_seconds) ? 0 : m_elapsed / m_seconds;
    const f32 angle = 2 * PI * part;
    Vertex vertices[MOST];
    u16 indices[MOST];
    u32 count = 0;
    const auto add = [&](const Coord2f & point) { vertices[count++] = {point.x, point.y, 0, 0.5f, 0.5f}; };
    Coord2f from = EdgeAt(m_rect, angle);
    for (u32 corner = 0; corner <= 4 && part < 1; ++corner) {
        const f32 next = corner < 4 ? PI / 4 + PI / 2 * static_cast<f32>(corner) : 2 * PI;
        if (next <= angle) continue;
        const Coord2f to = EdgeAt(m_rect, next);
        add({(m_rect.x0 + m_rect.x1) / 2, (m_rect.y0 + m_rect.y1) / 2});
        add(from);
        add(to);
        from = to;
    }
    void * const locked = GrDynasetLockVertices(m_fan, count);
    if (locked) std::copy(vertices, vertices + count, static_cast<Vertex *>(locked));
    GrDynasetUnlockVertices(m_fan, {m_rect.x0, m_rect.y0, 0}, {m_rect.x1, m_rect.y1, 0});
    for (u32 i = 0; i < count; ++i) indices[i] = static_cast<u16>(i);
    GrDynasetSetIndices(m_fan, count, indices);
}
