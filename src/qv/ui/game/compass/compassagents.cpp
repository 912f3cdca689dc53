#include "qv/ui/game/compass/compassagents.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/compass/compassart.h"

constexpr f32 PI = 3.14159265f;

CompassAgents::CompassAgents()
    : m_dots(COMPASS_ART_DOTS), m_target(COMPASS_ART_TARGET, GR_TEXOP_ADD_BY_ALPHA),
      m_arrow(MissionCliIsObserver() ? COMPASS_ART_ARROW_OTHER : COMPASS_ART_ARROW),
      m_mark(COMPASS_ART_QUEST) {}

void CompassAgents::AddContent(FrameId frame) const {
    const HGrModel dots[] = {m_dots.Model(), m_target.Model()}, marks[] = {m_mark.Model(), m_arrow.Model()};
    FrameContentAddModels(frame, ArrayLength(dots), dots, FRAME_LAYER_FACE);
    FrameContentAddModels(frame, ArrayLength(marks), marks, FRAME_LAYER_OVERLAY);
}

// --- Dots -------------------------------------------------------------------------------------------

enum DotStyle : u8 {
    DOT_PLAIN,
    DOT_DIM,
    DOT_RING,  // the second picture
};
struct DotKind {
    AvMask mask;
    DotStyle style;
};
// In the order of drawing: the dead lie below, the player is above all.
static constexpr DotKind KINDS[] = {{0xFC0008, DOT_DIM}, {0x140900, DOT_DIM},  {0x40001, DOT_DIM},
                                    {0x1F8D0, DOT_RING}, {0x1F808, DOT_PLAIN}, {0x5F900, DOT_PLAIN},
                                    {0x801, DOT_PLAIN}};

void CompassAgents::ShowDots(const CompassView & view, bool isLocked) {
    constexpr f32 HALF = 6, TARGET = 9, DOT_HEIGHT = 0.484375f;
    constexpr u32 YELLOW = 0xFFFFFF00;
    const u32 focus = AvGetFocusAgent();
    const u32 target = MissionCliIsObserver() ? focus : AvSelectGetTarget();
    for (const DotKind & kind : KINDS) {
        m_agents.Clear();
        AvEnumAgents(kind.mask, &m_agents);
        for (const u32 agent : m_agents) {
            const Coord3f place = AvGetPosition(agent);
            const Coord2f offset = view.Offset({place.x, place.y});
            if ((isLocked && agent == focus) || !(std::hypot(offset.x, offset.y) <= COMPASS_RADIUS)) continue;
            const Coord2f at = view.Point(offset);
            const f32 u = kind.style == DOT_RING ? 0.5f : 0;
            u32 color = AvGetNameColor(agent, false) | 0xFF000000;
            if (kind.style == DOT_DIM) color = 0xFF000000 | (color >> 1 & 0x7F7F7F);
            m_dots.Add(at, view.Pixels(HALF), color, {u, 0, u + 0.5f, DOT_HEIGHT});
            if (agent == target) m_target.Add(at, view.Pixels(TARGET), YELLOW);
        }
    }
}

// --- The quest --------------------------------------------------------------------------------------

// On the map it spins and breathes, and fades where one has arrived. Farther away it points there from the rim.
void CompassAgents::ShowQuest(const CompassView & view, f32 seconds) {
    constexpr f32 TURNS = 0.0625f, NEAR = 0.1015625f, HALF = 8;
    if (!std::isfinite(m_questPlace.x) || !std::isfinite(m_questPlace.y)) return;
    m_spin = std::fmod(m_spin + (1 - seconds * TURNS) * 2 * PI, 2 * PI);
    const Coord2f offset = view.Offset(m_questPlace);
    const f32 far = std::hypot(offset.x, offset.y), angle = std::atan2(offset.y, offset.x);
    m_questPoint = view.Point(CompassPullIn(offset, COMPASS_RADIUS));
    if (far > COMPASS_RADIUS) {
        const f32 size = 1.5f + 0.1f * std::sin(m_spin * 12);
        m_mark.Add(m_questPoint, view.Pixels(HALF) * size, 0xFFFFFFFF, {0.5f, 0, 1, 1}, angle);
    } else {
        const f32 size = 1 + 0.2f * std::sin(m_spin * 8);
        const u32 alpha = far < NEAR ? static_cast<u32>(far * 255 / NEAR) : 255;
        m_mark.Add(m_questPoint, view.Pixels(HALF) * size, 0xFFFFFF | alpha << 24, {0, 0, 0.5f, 1},
                   angle + m_spin);
    }
}

void CompassAgents::Update(const CompassView & view, const Coord2f & look, bool isLocked, f32 seconds) {
    constexpr f32 ARROW = 9.6f, AHEAD = 2.7f;  // its middle lies before him
    const u32 focus = AvGetFocusAgent();
    ShowDots(view, isLocked);
    ShowQuest(view, seconds);
    if (isLocked && focus && AvValidate(focus)) {
        const Coord3f place = AvGetPosition(focus);
        const Coord2f at = view.Point(view.Offset({place.x, place.y}));
        const f32 ahead = view.Pixels(AHEAD);
        m_arrow.Add({at.x + look.x * ahead, at.y + look.y * ahead}, view.Pixels(ARROW), 0xFFFFFFFF,
                    {0, 0, 1, 1}, -std::atan2(look.x, look.y));
    }
    m_dots.Show(), m_target.Show(), m_mark.Show(), m_arrow.Show();
}
