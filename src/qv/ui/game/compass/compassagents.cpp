/*
 * Turns agents, the active quest and the camera's direction into sprites on the disc. Update
 * collects the sprites for the current view and then rebuilds the four models once. AddContent
 * only hands over these models, so later updates show without a redraw. A quest stays until
 * ClearQuest makes its position infinite; its frame point, held at the rim if need be, is kept for
 * the effect that the compass places there.
 */
#include "qv/ui/game/compass/compassagents.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/compass/compassart.h"

constexpr f32 PI = 3.14159265f;

// The arrow's art is chosen once; a later change of the observer state does not alter it.
CompassAgents::CompassAgents()
    : m_dots(COMPASS_ART_DOTS), m_target(COMPASS_ART_TARGET, GR_TEXOP_ADD_BY_ALPHA),
      m_arrow(MissionCliIsObserver() ? COMPASS_ART_ARROW_OTHER : COMPASS_ART_ARROW),
      m_questMarker(COMPASS_ART_QUEST) {}

void CompassAgents::AddContent(FrameId frame) const {
    const HGrModel dots[] = {m_dots.Model(), m_target.Model()},
                   overlays[] = {m_questMarker.Model(), m_arrow.Model()};
    FrameContentAddModels(frame, ArrayLength(dots), dots, FRAME_LAYER_FACE);
    FrameContentAddModels(frame, ArrayLength(overlays), overlays, FRAME_LAYER_OVERLAY);
}

// --- dots

enum DotStyle : u8 {
    DOT_PLAIN,
    DOT_DIM,
    DOT_RING,  // uses the second image
};
struct DotKind {
    AvMask agentMask;
    DotStyle style;
};
// In drawing order: dead agents first, the player last.
static constexpr DotKind DOT_KINDS[] = {{0xFC0008, DOT_DIM}, {0x140900, DOT_DIM},  {0x40001, DOT_DIM},
                                        {0x1F8D0, DOT_RING}, {0x1F808, DOT_PLAIN}, {0x5F900, DOT_PLAIN},
                                        {0x801, DOT_PLAIN}};

void CompassAgents::AddDots(const CompassView & view, bool isRotationLocked) {
    // DOT_UV_HEIGHT is 15.5 of the texture's 32 rows. Stopping half a row before the middle keeps
    // texture filtering from mixing in the lower half.
    constexpr f32 HALF_SIZE = 6, TARGET_HALF_SIZE = 9, DOT_UV_HEIGHT = 0.484375f;
    constexpr u32 YELLOW = 0xFFFFFF00, OPAQUE = 0xFF000000, HALF_RGB_MASK = 0x7F7F7F;
    const u32 focusAgent = AvGetFocusAgent();
    const u32 target = MissionCliIsObserver() ? focusAgent : AvSelectGetTarget();
    for (const DotKind & dotKind : DOT_KINDS) {
        m_agents.Clear();
        AvEnumAgents(dotKind.agentMask, &m_agents);
        for (const u32 agent : m_agents) {
            const Coord3f position = AvGetPosition(agent);
            const Coord2f offset = view.WorldToOffset({position.x, position.y});
            // While the rotation is locked, Update draws the focus agent's arrow in place of a
            // dot. The negated comparison also drops offsets that are NaN.
            if ((isRotationLocked && agent == focusAgent) ||
                !(std::hypot(offset.x, offset.y) <= COMPASS_RADIUS))
                continue;
            const Coord2f framePoint = view.OffsetToFrame(offset);
            // The texture has the dot on the left, and the ring on the right.
            const f32 u = dotKind.style == DOT_RING ? 0.5f : 0;
            u32 color = AvGetNameColor(agent) | OPAQUE;
            // Halves each colour channel at once; the mask removes the bit that the shift moves in
            // from the channel above. 0xFFFF8040 becomes 0xFF7F4020.
            if (dotKind.style == DOT_DIM) color = OPAQUE | (color >> 1 & HALF_RGB_MASK);
            m_dots.Add(framePoint, view.ToFrameSize(HALF_SIZE), color, {u, 0, u + 0.5f, DOT_UV_HEIGHT});
            if (agent == target) m_target.Add(framePoint, view.ToFrameSize(TARGET_HALF_SIZE), YELLOW);
        }
    }
}

// --- quest marker

// On the map the marker rotates and pulsates, and fades near the player. A distant quest is shown as an arrow at the
// rim.
void CompassAgents::AddQuestMarker(const CompassView & view, f32 seconds) {
    // One rotation takes 16 seconds, so the arrow pulsates every 1.33 seconds and the marker every
    // 2. The pulse counts must be whole numbers, or the size would jump when the angle wraps.
    constexpr f32 ROTATIONS_PER_SECOND = 0.0625f, FADE_DISTANCE = 0.1015625f, HALF_SIZE = 8,
                  ARROW_PULSES_PER_ROTATION = 12, MARKER_PULSES_PER_ROTATION = 8, ARROW_SCALE = 1.5f,
                  ARROW_AMPLITUDE = 0.1f, MARKER_AMPLITUDE = 0.2f;
    constexpr Rect2f MARKER_UV_RECT = {0, 0, 0.5f, 1}, ARROW_UV_RECT = {0.5f, 0, 1, 1};
    constexpr u32 WHITE_RGB = 0xFFFFFF;
    if (!std::isfinite(m_questPosition.x) || !std::isfinite(m_questPosition.y)) return;
    // Turns backwards; the added full turn keeps the angle positive.
    m_rotation = std::fmod(m_rotation + (1 - seconds * ROTATIONS_PER_SECOND) * 2 * PI, 2 * PI);
    const Coord2f offset = view.WorldToOffset(m_questPosition);
    const f32 distance = std::hypot(offset.x, offset.y), angle = std::atan2(offset.y, offset.x);
    m_questFramePoint = view.OffsetToFrame(CompassClampOffset(offset, COMPASS_RADIUS));
    if (distance > COMPASS_RADIUS) {
        const f32 scale = ARROW_SCALE + ARROW_AMPLITUDE * std::sin(m_rotation * ARROW_PULSES_PER_ROTATION);
        m_questMarker.Add(m_questFramePoint, view.ToFrameSize(HALF_SIZE) * scale, UI_WHITE, ARROW_UV_RECT,
                          angle);
    } else {
        const f32 scale = 1 + MARKER_AMPLITUDE * std::sin(m_rotation * MARKER_PULSES_PER_ROTATION);
        // Halfway into the fade distance this gives 127, and 0 at the centre, so the marker does
        // not cover the player.
        const u32 alpha = distance < FADE_DISTANCE ? static_cast<u32>(distance * 255 / FADE_DISTANCE) : 255;
        m_questMarker.Add(m_questFramePoint, view.ToFrameSize(HALF_SIZE) * scale, WHITE_RGB | alpha << 24,
                          MARKER_UV_RECT, angle + m_rotation);
    }
}

void CompassAgents::Update(const CompassView & view, const Coord2f & lookDir, bool isRotationLocked,
                           f32 seconds) {
    constexpr f32 ARROW_HALF_SIZE = 9.6f;
    constexpr f32 ARROW_DISTANCE = 2.7f;  // from the player to the arrow's centre
    constexpr Rect2f FULL_UV_RECT = {0, 0, 1, 1};
    const u32 focusAgent = AvGetFocusAgent();
    AddDots(view, isRotationLocked);
    AddQuestMarker(view, seconds);
    // Only needed while locked: otherwise the top of the disc already is the camera's direction.
    if (isRotationLocked && focusAgent && AvValidate(focusAgent)) {
        const Coord3f position = AvGetPosition(focusAgent);
        const Coord2f framePoint = view.OffsetToFrame(view.WorldToOffset({position.x, position.y}));
        const f32 arrowDistance = view.ToFrameSize(ARROW_DISTANCE);
        // North is up here, so lookDir can be used as a frame direction. {0, 1} gives angle 0, and
        // {1, 0} gives minus a quarter turn, which points the arrow to the right.
        m_arrow.Add({framePoint.x + lookDir.x * arrowDistance, framePoint.y + lookDir.y * arrowDistance},
                    view.ToFrameSize(ARROW_HALF_SIZE), UI_WHITE, FULL_UV_RECT,
                    -std::atan2(lookDir.x, lookDir.y));
    }
    m_dots.UpdateModel(), m_target.UpdateModel(), m_questMarker.UpdateModel(), m_arrow.UpdateModel();
}
