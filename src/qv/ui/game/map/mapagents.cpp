// Everybody on the map, for those who watch: a dot each. A click follows him.
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/controls/gmsprites.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"
#include "qv/ui/uievents.h"

namespace {

class CGmMapAgentLayer final : public CGmMapLayer {
public:
    explicit CGmMapAgentLayer(CGmMapCamera * camera) : CGmMapLayer(camera) {
        FrameSubscribe<FocusChanged>(camera->Frame());
    }
    void Update(f32 seconds) override;
    bool OnMouseDown(const FrameMouse & mouse) override;
    void OnMouseMove(const FrameMouse & mouse) override;
    void OnEvent(const FrameMsg & msg) override;
    void Draw(const Rect2f & seen) override;

private:
    struct Dot {
        u32 agent;
        Coord2f point;
    };
    u32 Find(const Coord2f & pointer) const;  // or 0

    std::vector<Dot> m_dots;
    GmSprites m_sprites{COMPASS_ART_DOTS}, m_followed{COMPASS_ART_DOTS};
    u32 m_tip = 0;
    bool m_wasChosen = false;  // here: the map stays where it is
};

enum Look : u32 {
    PLAIN,
    DARK = 0x1,
    RING = 0x2
};
constexpr struct {  // later ones lie above
    AvMask mask;
    u32 look;
} KINDS[] = {{0xFC0008, DARK}, {0x140900, DARK}, {0x40001, DARK}, {0x1F8D0, RING},
             {0x1F808, PLAIN}, {0x5F900, PLAIN}, {0x801, PLAIN}};

constexpr f32 HALF = 7;  // of a dot

}  // namespace

void CGmMapAgentLayer::Update(f32) {
    constexpr u32 YELLOW = 0xFFFFFF00;
    constexpr f32 COLUMN = 0.5f, BOTTOM = 0.484375f;  // the dots are the picture's upper half
    const f32 half = HALF / Camera().Zoom();
    const u32 followed = AvGetFocusAgent();
    TArray<u32> agents;
    m_dots.clear();
    for (const auto & kind : KINDS) {
        agents.Clear();
        AvEnumAgents(kind.mask, &agents);
        for (const u32 agent : agents) {
            const Coord3f place = AvGetPosition(agent);
            const Coord2f point = Camera().WorldToMap({place.x, place.y});
            const u32 color = AvGetNameColor(agent, false);
            const u32 shown = kind.look & DARK ? (color & 0xFF000000) | (color >> 1 & 0x7F7F7F) : color;
            const f32 u = kind.look & RING ? COLUMN : 0;
            if (!GmMapIsValidPoint(point)) continue;
            m_dots.push_back({agent, point});
            m_sprites.Add({point.x, -point.y}, half, shown, {u, 0, u + COLUMN, BOTTOM});
            if (agent == followed)
                m_followed.Add({point.x, -point.y}, 1.5f * half, YELLOW, {COLUMN, 0, 1, BOTTOM});
        }
    }
    m_sprites.UpdateModel(), m_followed.UpdateModel();
}

void CGmMapAgentLayer::Draw(const Rect2f & seen) {
    const HGrModel models[] = {m_sprites.Model(), m_followed.Model()};
    MapScene(seen).Draw(ArrayLength(models), models);
}

u32 CGmMapAgentLayer::Find(const Coord2f & pointer) const {
    const Coord2f at = Camera().PointerToMap(pointer);
    f32 nearest = HALF / Camera().Zoom();
    u32 found = 0;
    for (const Dot & dot : m_dots) {
        const f32 far = std::hypot(at.x - dot.point.x, at.y - dot.point.y);
        if (far < nearest && AvValidate(dot.agent)) nearest = far, found = dot.agent;
    }
    return found;
}

bool CGmMapAgentLayer::OnMouseDown(const FrameMouse & mouse) {
    const u32 agent = Find(mouse.point);
    if (!agent) return false;
    m_wasChosen = true;
    FrameBroadcast(
        AgentSelect{SELECT_BY_CLICK | (mouse.isDouble ? SELECT_DOUBLE_CLICK : SELECT_NO_ACTION), agent});
    return true;
}

void CGmMapAgentLayer::OnMouseMove(const FrameMouse & mouse) {
    const u32 agent = Find(mouse.point);
    if (agent != std::exchange(m_tip, agent)) ShowTip(mouse, agent ? CharCliAgentGetName(agent) : nullptr);
}

void CGmMapAgentLayer::OnEvent(const FrameMsg & msg) {
    if (msg.Is<FocusChanged>() && !std::exchange(m_wasChosen, false))
        Camera().SetCentre(Camera().GetFocusPoint(), false);
}

GmMapLayerOwner GmMapCreateAgentLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapAgentLayer>(camera);
}
