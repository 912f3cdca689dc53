// Map layer for observers: a dot for each agent. The camera follows an agent that is clicked.
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/controls/gmsprites.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"
#include "qv/ui/uievents.h"

namespace {

// Update rebuilds the dots and their sprites; Draw shows the sprites, and the mouse functions
// search the dots. A click does not move the camera directly: it broadcasts a selection, and
// OnEvent reacts to changes of focus.
class CGmMapAgentLayer final : public CGmMapLayer {
public:
    explicit CGmMapAgentLayer(CGmMapCamera * camera) : CGmMapLayer(camera) {
        // Registers the camera's frame for the event, which the layer then handles in OnEvent.
        FrameSubscribe<FocusChanged>(camera->Frame());
    }
    void Update(f32 seconds) override;
    bool OnMouseDown(const FrameMouse & mouse) override;
    void OnMouseMove(const FrameMouse & mouse) override;
    void OnEvent(const FrameMsg & msg) override;
    void Draw(const Rect2f & visibleRect) override;

private:
    struct Dot {
        u32 agent;
        Coord2f point;
    };
    u32 FindAgentAt(const Coord2f & pointer) const;  // 0: none

    // As of the last Update, so an agent in it may no longer exist.
    std::vector<Dot> m_dots;
    GmSprites m_sprites{COMPASS_ART_DOTS}, m_followedSprite{COMPASS_ART_DOTS};
    u32 m_tipAgent = 0;
    bool m_ignoresNextFocusChange = false;  // set by clicks on this map, which then does not move
};

enum DotStyle : u32 {
    PLAIN,
    STYLE_DARK = 0x1,
    STYLE_RING = 0x2
};
// An agent that is found by several masks gets a dot for each.
constexpr struct {  // later dots are drawn on top
    AvMask mask;
    u32 style;
} DOTS_BY_AGENT_KIND[] = {{0xFC0008, STYLE_DARK}, {0x140900, STYLE_DARK}, {0x40001, STYLE_DARK},
                          {0x1F8D0, STYLE_RING},  {0x1F808, PLAIN},       {0x5F900, PLAIN},
                          {0x801, PLAIN}};

// In screen pixels, both for drawing and for finding the agent under the pointer.
constexpr f32 DOT_RADIUS = 7;

}  // namespace

void CGmMapAgentLayer::Update(f32) {
    constexpr u32 YELLOW = 0xFFFFFF00, ALPHA_MASK = 0xFF000000, HALVED_RGB_MASK = 0x7F7F7F;
    constexpr f32 CELL_WIDTH = 0.5f, CELL_HEIGHT = 0.484375f;  // the dots are the upper half of the texture
    // Dividing by the zoom keeps the dots the same size on the screen: at zoom 2 the radius is 3.5
    // map pixels.
    const f32 radius = DOT_RADIUS / Camera().Zoom();
    const u32 followedAgent = AvGetFocusAgent();
    TArray<u32> agents;
    m_dots.clear();
    for (const auto & dotKind : DOTS_BY_AGENT_KIND) {
        agents.Clear();
        AvEnumAgents(dotKind.mask, &agents);
        for (const u32 agent : agents) {
            const Coord3f position = AvGetPosition(agent);
            const Coord2f point = Camera().WorldToMap({position.x, position.y});
            const u32 nameColor = AvGetNameColor(agent);
            // Halves red, green and blue but keeps alpha. The mask removes the bit that the shift
            // moves into the neighbouring channel: 0xFF80C040 becomes 0xFF406020.
            const u32 dotColor = dotKind.style & STYLE_DARK
                                     ? (nameColor & ALPHA_MASK) | (nameColor >> 1 & HALVED_RGB_MASK)
                                     : nameColor;
            const f32 u = dotKind.style & STYLE_RING ? CELL_WIDTH : 0;
            // A point that is not finite has no place on the map, and would spoil the geometry.
            if (!GmMapIsValidPoint(point)) continue;
            m_dots.push_back({agent, point});
            // Map points have y pointing down, so y is negated for the sprites. m_dots keeps the
            // map point, which FindAgentAt compares with the pointer.
            m_sprites.Add({point.x, -point.y}, radius, dotColor, {u, 0, u + CELL_WIDTH, CELL_HEIGHT});
            // The followed agent gets an additional yellow ring, half as large again as its dot.
            if (agent == followedAgent)
                m_followedSprite.Add({point.x, -point.y}, 1.5f * radius, YELLOW,
                                     {CELL_WIDTH, 0, 1, CELL_HEIGHT});
        }
    }
    m_sprites.UpdateModel(), m_followedSprite.UpdateModel();
}

void CGmMapAgentLayer::Draw(const Rect2f & visibleRect) {
    const HGrModel models[] = {m_sprites.Model(), m_followedSprite.Model()};
    MapScene(visibleRect).Draw(ArrayLength(models), models);
}

u32 CGmMapAgentLayer::FindAgentAt(const Coord2f & pointer) const {
    const Coord2f mapPoint = Camera().PointerToMap(pointer);
    // Starting with the radius makes it the limit: an agent farther away, or exactly at the
    // radius, is not found.
    f32 nearestDistance = DOT_RADIUS / Camera().Zoom();
    u32 nearestAgent = 0;
    for (const Dot & dot : m_dots) {
        const f32 distance = std::hypot(mapPoint.x - dot.point.x, mapPoint.y - dot.point.y);
        // The agent may have gone since the last Update.
        if (distance < nearestDistance && AvValidate(dot.agent))
            nearestDistance = distance, nearestAgent = dot.agent;
    }
    return nearestAgent;
}

bool CGmMapAgentLayer::OnMouseDown(const FrameMouse & mouse) {
    const u32 agent = FindAgentAt(mouse.point);
    // Leaves a click beside the dots unhandled.
    if (!agent) return false;
    // Must come before the broadcast, which can already change the focus.
    m_ignoresNextFocusChange = true;
    FrameBroadcast(AgentSelect{
        SELECT_BY_CLICK | (mouse.isDoubleClick ? SELECT_DOUBLE_CLICK : SELECT_NO_INTERACTION), agent});
    return true;
}

void CGmMapAgentLayer::OnMouseMove(const FrameMouse & mouse) {
    const u32 agent = FindAgentAt(mouse.point);
    // The tip changes only when the pointer reaches another agent or leaves one, not with each
    // movement.
    if (agent != std::exchange(m_tipAgent, agent))
        ShowTip(mouse, agent ? CharCliAgentGetName(agent) : nullptr);
}

void CGmMapAgentLayer::OnEvent(const FrameMsg & msg) {
    // The type is tested first, so other events do not use up the flag. One change of focus clears
    // it, and the next moves the camera again.
    if (msg.Is<FocusChanged>() && !std::exchange(m_ignoresNextFocusChange, false))
        Camera().SetCentre(Camera().GetFocusPoint(), CGmMapCamera::SMOOTH);
}

GmMapLayerOwner GmMapCreateAgentLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapAgentLayer>(camera);
}
