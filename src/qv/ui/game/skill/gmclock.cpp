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

GmClock::GmClock() : m_fan(GrDynasetCreate(GR_FVF_POSITION | GR_FVF_TEXCOORDS(1))) {}

HGrModel GmClock::CreateModel(const Rect2f & rect) {
    constexpr u32 SHADE_COLOR = 0xA0000000;
    const HandleOwner<HGrTexture> texture = GrTextureCreateSolid(SHADE_COLOR);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
    m_rect = rect;
    BuildFan();
    return GrModelCreate(m_fan.Get(), material);
}

void GmClock::SetTimes(f32 elapsedSeconds, f32 totalSeconds) {
    m_totalSeconds = std::max(totalSeconds, 0.0f);
    m_elapsedSeconds = std::clamp(elapsedSeconds, 0.0f, m_totalSeconds);
    BuildFan();
}

bool GmClock::Advance(f32 seconds) {
    m_elapsedSeconds = std::min(m_totalSeconds, m_elapsedSeconds + seconds);
    BuildFan();
    return m_elapsedSeconds < m_totalSeconds;
}

// Returns where the clock's hand crosses the rectangle's edge. Angle 0 points up; angles grow clockwise.
static Coord2f FindEdgePoint(const Rect2f & rect, f32 angle) {
    const f32 x = std::sin(angle), y = std::cos(angle), scale = std::max(std::abs(x), std::abs(y));
    return {(rect.x0 + rect.x1) / 2 + (rect.x1 - rect.x0) / 2 * x / scale,
            (rect.y0 + rect.y1) / 2 + (rect.y1 - rect.y0) / 2 * y / scale};
}

// Builds a triangle fan around the centre, from the hand clockwise over the remaining corners to the top.
void GmClock::BuildFan() {
    struct Vertex {
        f32 x, y, z, u, v;
    };
    constexpr u32 MAX_VERTICES = 3 * 5;
    const f32 fraction = m_totalSeconds <= 0          ? 1
                         : std::isinf(m_totalSeconds) ? 0
                                                      : m_elapsedSeconds / m_totalSeconds;
    const f32 angle = 2 * PI * fraction;
    Vertex vertices[MAX_VERTICES];
    u16 indices[MAX_VERTICES];
    u32 count = 0;
    const auto addVertex = [&](const Coord2f & point) {
        vertices[count++] = {point.x, point.y, 0, 0.5f, 0.5f};
    };
    Coord2f previousPoint = FindEdgePoint(m_rect, angle);
    for (u32 corner = 0; corner <= 4 && fraction < 1; ++corner) {
        const f32 nextAngle = corner < 4 ? PI / 4 + PI / 2 * static_cast<f32>(corner) : 2 * PI;
        if (nextAngle <= angle) continue;
        const Coord2f nextPoint = FindEdgePoint(m_rect, nextAngle);
        addVertex({(m_rect.x0 + m_rect.x1) / 2, (m_rect.y0 + m_rect.y1) / 2});
        addVertex(previousPoint);
        addVertex(nextPoint);
        previousPoint = nextPoint;
    }
    void * const lockedVertices = GrDynasetLockVertices(m_fan, count);
    if (lockedVertices) std::copy(vertices, vertices + count, static_cast<Vertex *>(lockedVertices));
    GrDynasetUnlockVertices(m_fan, {m_rect.x0, m_rect.y0, 0}, {m_rect.x1, m_rect.y1, 0});
    for (u32 i = 0; i < count; ++i) indices[i] = static_cast<u16>(i);
    GrDynasetSetIndices(m_fan, count, indices);
}
