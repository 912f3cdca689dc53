#include "qv/ui/game/agent/gmagentstatus.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclicall.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/agent/agentart.h"
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/agent/gmagentsigns.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr u32 BAR_UNITS = 2048;
constexpr i32 NO_NUMBER = -1;

struct Bar {  // what a bar shows
    UiStatSkin skin = UI_STAT_PLAIN;
    u32 value = 0;
    u32 available = BAR_UNITS;
    i32 number = NO_NUMBER;
    i32 rate = 0;
    u32 team = UI_STAT_NO_TEAM;
    bool operator==(const Bar &) const = default;
};

class CAgentStatus final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) { Bind(agent, {}); }
    void SetPlayer(PlayerId player) { Bind(player ? CharCliPlayerGetAgent(player) : 0, player); }
    void Enable(bool isEnabled);
    void SetSelected(bool isSelected);
    void SetName(const CodedChar * name) { Tell(CHILD_NAME, GmAgentNameSetName, name); }
    void SetProfessions(u32 primary, u32 secondary, u32 number) {
        Tell(CHILD_NAME, GmAgentNameSetProfessions, primary, secondary, number);
    }

private:
    enum : u32 {
        CHILD_ACTIONS,
        CHILD_READY,
        CHILD_NAME,
        CHILD_HEALTH,
        CHILD_ENERGY,
        CHILD_SIGNS,
    };

    void OnCreate(FrameParam agent) override;
    void OnEnable(const FrameMsgEnable & msg) override { SetMouse(msg.isEnabled); }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        m_isHovered = focus.hasFocus;
        ShowHighlight();
    }
    void OnTime(const FrameMsgTime &) override { ShowBars(); }

    // Who it is
    void Bind(u32 agent, PlayerId player);

    // How he is
    Bar Energy() const;
    Bar Health() const;
    Bar Fill(const AvBar & stat, UiStatSkin skin, f32 pointsAnArrow, f32 leastPoints, f32 scale = 1) const;
    void ShowBars();
    void ShowBar(u32 child, Bar * shown, const Bar & bar);
    void ShowHighlight();
    void ShowColor();
    void ShowReady();

    // What happens
    void OnTarget(const TargetChanged & event) { FollowTarget(event.manual); }
    void FollowTarget(u32 target);
    void OnCame(const AgentViewCreated & event);
    void OnWent(const AgentViewDestroyed & event) { SetAbsent(event.agent, true); }
    void SetAbsent(u32 agent, bool isAbsent);
    void OnFlags(const AgentFlagsChanged & event);
    void OnReady(const PartyPlayerReady & event) {
        if (!event.party && event.player->player == m_player) ShowReady();
    }

    bool Has(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    void SetMouse(bool isOn) {
        // What is let go over a bar does not fall on the ground behind it. For the party's rows their window sees to that.
        const FrameMouseBits drops =
            Has(GM_AGENT_STATUS_FULL_IF_UNKNOWN) ? FRAME_MOUSE_NONE : FRAME_MOUSE_DROP;
        const FrameMouseBits used = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER | drops;
        FrameSetMouseFlags(Id(), isOn ? used : FRAME_MOUSE_NONE, FRAME_MOUSE_ALL);
    }
    template <class... Takes>
    void Tell(u32 child, void (*tell)(FrameId, Takes...), std::type_identity_t<Takes>... what) {
        if (const FrameId frame = Child(child)) tell(frame, what...);
    }

    u32 m_agent = 0;
    PlayerId m_player = {};
    bool m_isEnabled = true, m_isDead = false, m_isHovered = false, m_isAbsent = false, m_isSelected = false;
    Bar m_energy, m_health;
};

bool IsTown() { return MissionCliGetMap() == MISSION_MAP_OUTPOST; }

// A player of the party who is ready to leave the town.
class CReady final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {24, 24}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            s_art.Draw(Id(), draw.client, AGENT_READY_YES, FRAME_LAYER_BACKGROUND);
    }
    static inline UiArtList s_art{AGENT_ART_READY};
};

}  // namespace

void GmAgentStatusProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentStatus>(msg); }
void GmAgentStatusSetAgent(FrameId status, u32 agent) { CtlCall(status, &CAgentStatus::SetAgent, agent); }
void GmAgentStatusSetPlayer(FrameId status, PlayerId player) {
    CtlCall(status, &CAgentStatus::SetPlayer, player);
}
void GmAgentStatusEnable(FrameId status, bool isEnabled) {
    CtlCall(status, &CAgentStatus::Enable, isEnabled);
}
void GmAgentStatusSetSelected(FrameId status, bool isSelected) {
    CtlCall(status, &CAgentStatus::SetSelected, isSelected);
}
void GmAgentStatusSetName(FrameId status, const CodedChar * name) {
    CtlCall(status, &CAgentStatus::SetName, name);
}
void GmAgentStatusSetProfessions(FrameId status, u32 primary, u32 secondary, u32 number) {
    CtlCall(status, &CAgentStatus::SetProfessions, primary, secondary, number);
}

void CAgentStatus::OnCreate(FrameParam agent) {
    const auto addBar = [&](u32 child) {
        const u32 looks = (Has(GM_AGENT_STATUS_SLIM) ? UI_STAT_WIDE : 0) |
                          (Has(GM_AGENT_STATUS_GHOST_BARS) ? UI_STAT_TRANSPARENT : 0);
        const FrameId bar = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | UI_STAT_TEXT_ALWAYS | looks,
                                        child, UiCtlProgressStatProc);
        CtlProgressSetMax(bar, BAR_UNITS);
        FrameIgnoreMouse(bar);
        FrameSetDepth(bar, -1);
    };
    if (Has(GM_AGENT_STATUS_ACTIONS))
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_ACTIONS, GmAgentActionProc);
    if (Has(GM_AGENT_STATUS_HEALTH)) addBar(CHILD_HEALTH);
    if (Has(GM_AGENT_STATUS_ENERGY)) addBar(CHILD_ENERGY);
    if (!Has(GM_AGENT_STATUS_NUMBERS)) {
        const u32 styles = (Has(GM_AGENT_STATUS_NO_DOT) ? GM_AGENT_NAME_NO_LEVEL : 0) |
                           (Has(GM_AGENT_STATUS_GHOST_BARS) ? GM_AGENT_NAME_DIMMED : 0) |
                           (Has(GM_AGENT_STATUS_FULL_IF_UNKNOWN) ? GM_AGENT_NAME_CHARACTER : 0);
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | styles, CHILD_NAME, GmAgentNameProc);
        Tell(CHILD_NAME, GmAgentNameSetTextFlags, GR_FONT_SHADOW);
        if (!Has(GM_AGENT_STATUS_NO_DOT))
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_SIGNS, GmAgentSignsProc);
    }
    Listen<AgentViewCreated>(&CAgentStatus::OnCame);
    Listen<AgentViewDestroyed>(&CAgentStatus::OnWent);
    Listen<AgentFlagsChanged>(&CAgentStatus::OnFlags);
    Listen<TargetChanged>(&CAgentStatus::OnTarget);
    if (Has(GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_ENERGY)) FrameSubscribe<FrameMsgTime>(Id());
    Bind(agent.Or(0u), {});
}

void CAgentStatus::Bind(u32 agent, PlayerId player) {
    if (agent != m_agent) {  // the bars do not glide over from the one to the other
        ShowBar(CHILD_ENERGY, &m_energy, {});
        ShowBar(CHILD_HEALTH, &m_health, {});
    }
    m_agent = agent;
    m_player = player;
    m_isDead = AvIsCharKnown(agent) && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD);
    m_isAbsent = Has(GM_AGENT_STATUS_DIM_IF_ABSENT) && !AvValidate(agent);
    m_isSelected = agent && agent == AvSelectGetManualTarget();
    m_isHovered = FrameHasMouseFocus(Id());
    m_isEnabled = true;

    Tell(CHILD_ACTIONS, GmAgentActionSetAgent, AvValidate(agent) ? agent : 0);
    if (player)
        Tell(CHILD_NAME, GmAgentNameSetPlayer, player);
    else
        Tell(CHILD_NAME, GmAgentNameSetAgent, agent);
    Tell(CHILD_SIGNS, GmAgentSignsSetAgent, agent);
    if (const FrameId signs = Child(CHILD_SIGNS)) FrameShow(signs, true);
    SetMouse(true);
    ShowReady();
    ShowHighlight();
    ShowColor();
    ShowBars();
    FrameInvalidateLayout(Id());
    if (m_isSelected && IsTown()) Notify(AgentPicked{});
}

void CAgentStatus::Enable(bool isEnabled) {
    if (std::exchange(m_isEnabled, isEnabled) == isEnabled) return;
    if (const FrameId signs = Child(CHILD_SIGNS)) FrameShow(signs, m_isEnabled);
    Tell(CHILD_NAME, GmAgentNameEnable, m_isEnabled);
    SetMouse(m_isEnabled || IsTown());
    ShowBars();
    ShowColor();
}

// --- bars -------------------------------------------------------------------------------------------------

Bar CAgentStatus::Fill(const AvBar & stat, UiStatSkin skin, f32 pointsAnArrow, f32 leastPoints,
                       f32 scale) const {
    const bool isDead = stat.status & CHAR_STATUS_DEAD;
    const f32 most = isDead ? 1 : std::clamp(stat.value, 0.0f, 1.0f);  // he cannot have more now
    const f32 part = std::min(stat.fraction, most), points = static_cast<f32>(stat.max);
    const auto units = [](f32 of) { return static_cast<u32>(std::lround(of * static_cast<f32>(BAR_UNITS))); };
    Bar bar = {.skin = skin, .value = units(part * scale), .available = units(scale < 1 ? scale : most)};
    if (!Has(GM_AGENT_STATUS_NUMBERS)) return bar;
    bar.number = isDead ? 0 : MathFloorToInt(std::max(leastPoints, part * points) + 0.001f);
    bar.rate = MathRoundToInt(stat.rate * points / pointsAnArrow);
    return bar;
}

Bar CAgentStatus::Energy() const {
    constexpr f32 POINTS_AN_ARROW = 0.33f;
    if (!m_isEnabled) return {.skin = UI_STAT_DISABLED};
    if (!AvIsCharKnown(m_agent)) return {.skin = UI_STAT_UNKNOWN};
    return Fill(AvGetEnergy(m_agent), UI_STAT_ENERGY, POINTS_AN_ARROW, 0);
}

Bar CAgentStatus::Health() const {
    constexpr f32 POINTS_AN_ARROW = 2, WOUNDED_PART = 0.8f;
    constexpr u32 TEAM_UNKNOWN = UI_STAT_NO_TEAM - 1;
    if (!m_isEnabled) return {.skin = UI_STAT_DISABLED};
    if (!AvIsCharKnown(m_agent)) {
        const bool isFull = Has(GM_AGENT_STATUS_FULL_IF_UNKNOWN);
        return isFull ? Bar{.skin = UI_STAT_HEALTH, .value = BAR_UNITS} : Bar{.skin = UI_STAT_UNKNOWN};
    }
    const AvBar health = AvGetHealth(m_agent);
    if (Has(GM_AGENT_STATUS_TEAM_COLOR)) {
        Bar bar = Fill(health, UI_STAT_HEALTH, POINTS_AN_ARROW, 1);
        bar.team = AvValidate(m_agent) ? std::min(AvGetTeamColor(m_agent), TEAM_UNKNOWN) : TEAM_UNKNOWN;
        return bar;
    }
    const UiStatSkin skin = health.status & CHAR_STATUS_BLEEDING    ? UI_STAT_HEALTH_BLEEDING
                            : health.status & CHAR_STATUS_POISONED  ? UI_STAT_HEALTH_POISONED
                            : health.status & CHAR_STATUS_WITHERING ? UI_STAT_HEALTH_WITHERED
                                                                    : UI_STAT_HEALTH;
    return Fill(health, skin, POINTS_AN_ARROW, 1, health.status & CHAR_STATUS_WOUNDED ? WOUNDED_PART : 1);
}

void CAgentStatus::ShowBars() {
    if (Has(GM_AGENT_STATUS_ENERGY)) ShowBar(CHILD_ENERGY, &m_energy, Energy());
    if (Has(GM_AGENT_STATUS_HEALTH)) ShowBar(CHILD_HEALTH, &m_health, Health());
}

void CAgentStatus::ShowBar(u32 child, Bar * shown, const Bar & bar) {
    const FrameId frame = Child(child);
    if (!frame || *shown == bar) return;
    CtlProgressSetValue(frame, bar.value);
    if (bar.number != shown->number)
        CtlProgressSetCodedText(frame,
                                bar.number == NO_NUMBER
                                    ? nullptr
                                    : TextEncode(TEXT_NUMBER, {{TEXT_NUM1, static_cast<u32>(bar.number)}}));
    UiCtlProgressStatSetAvailable(frame, bar.available);
    UiCtlProgressStatSetRate(frame, bar.rate);
    UiCtlProgressStatSetTeam(frame, bar.team);
    UiCtlProgressStatSetSkin(frame, bar.skin);
    *shown = bar;
}

// --- marks ------------------------------------------------------------------------------------------------

void CAgentStatus::ShowHighlight() {
    if (!Has(GM_AGENT_STATUS_HIGHLIGHT)) return;
    for (const u32 child : {CHILD_ENERGY, CHILD_HEALTH})
        if (const FrameId bar = Child(child)) {
            UiCtlProgressStatSetHovered(bar, m_isHovered);
            UiCtlProgressStatSetSelected(bar, m_isSelected);
        }
}

void CAgentStatus::ShowColor() {
    constexpr u32 PLAIN = 0xFFFFFFFF, DISABLED = 0xFF808080, ABSENT = 0xFFC0C0C0, SELECTED = 0xFFFFEB46;
    const bool isMarked = m_isSelected && Has(GM_AGENT_STATUS_HIGHLIGHT);
    Tell(CHILD_NAME, GmAgentNameSetColor,
         !m_isEnabled ? DISABLED
         : m_isDead   ? UI_GREY
         : m_isAbsent ? ABSENT
         : isMarked   ? SELECTED
                      : PLAIN);
}

// In towns, for the others of the own party.
void CAgentStatus::ShowReady() {
    u32 index = 0;
    const bool isWanted = m_player && m_player != MissionCliGetPlayerId() && IsTown() &&
                          !MissionCliIsObserver() && PartyCliGetPartyId() &&
                          PartyCliFindPlayer(0, m_player, &index);
    FrameId icon = Child(CHILD_READY);
    if (!isWanted) {
        if (icon) FrameDestroy(icon);
        FrameUnsubscribe<PartyPlayerReady>(Id());
        return;
    }
    if (!icon) {
        icon = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_READY, UiCtlInstanceProc<CReady>);
        FrameIgnoreMouse(icon);
        FrameSetDepth(icon, 1);
        Listen<PartyPlayerReady>(&CAgentStatus::OnReady);
    }
    const PartyPlayer * player = PartyCliGetPlayer(0, index);
    FrameShow(icon, player && (player->flags & PARTY_PLAYER_READY));
    FrameInvalidateLayout(Id());
}

// --- what happens -----------------------------------------------------------------------------------------

// In towns the last one stays selected, as the party's window does without targets there.
void CAgentStatus::FollowTarget(u32 target) {
    const bool isTarget = m_agent && m_agent == target;
    if (isTarget || !IsTown()) SetSelected(isTarget);
}

void CAgentStatus::SetSelected(bool isSelected) {
    if (std::exchange(m_isSelected, isSelected) == isSelected) return;
    ShowHighlight();
    ShowColor();
    if (isSelected && IsTown()) Notify(AgentPicked{});
}

// A player may have been too far away to be seen when this was made, and comes back with another number.
void CAgentStatus::OnCame(const AgentViewCreated & event) {
    const bool isOther = event.agent != m_agent;
    if (isOther && m_player && m_isEnabled && event.agent == CharCliPlayerGetAgent(m_player))
        return Bind(event.agent, m_player);
    SetAbsent(event.agent, false);
}

void CAgentStatus::SetAbsent(u32 agent, bool isAbsent) {
    if (!agent || agent != m_agent || !Has(GM_AGENT_STATUS_DIM_IF_ABSENT)) return;
    m_isAbsent = isAbsent;
    ShowColor();
}

void CAgentStatus::OnFlags(const AgentFlagsChanged & event) {
    if (event.agent != m_agent || !(event.changed & CHAR_STATUS_DEAD)) return;
    m_isDead = event.flags & CHAR_STATUS_DEAD;
    ShowColor();
}

void CAgentStatus::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    const bool hasValues = Has(GM_AGENT_STATUS_NUMBERS);
    if (hasValues && Has(GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_ENERGY) && GmChatIsCallClick(mouse) &&
        AvIsCharKnown(m_agent))
        CharCliCallTarget(m_isDead                      ? CHAR_CALL_DEAD
                          : Has(GM_AGENT_STATUS_HEALTH) ? CHAR_CALL_HEALTH
                                                        : CHAR_CALL_ENERGY,
                          m_agent);
    const u32 flags = hasValues || !mouse.isDouble ? SELECT_BY_CLICK | SELECT_NO_ACTION : SELECT_BY_CLICK;
    const u32 select = mouse.isDouble ? flags | SELECT_DOUBLE_CLICK : flags;
    if (m_player)
        FrameBroadcast(PlayerSelect{select, m_player});
    else
        FrameBroadcast(AgentSelect{select, m_agent});
    if (!IsDestroyed() && IsTown()) Notify(AgentPicked{});
}

// --- place ------------------------------------------------------------------------------------------------

void CAgentStatus::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 SLIM_PART = 0.08f, SLIM_LEAST = 4, HEIGHT = 22, SECOND_BAR = 12;
    const Coord2f limit = msg.limit;
    const auto thin = [=](f32 length, f32 room) {
        return std::max(room > 0 ? std::min(length * SLIM_PART, room) : length * SLIM_PART, SLIM_LEAST);
    };
    if (!Has(GM_AGENT_STATUS_SLIM))
        msg.size = {limit.x, HEIGHT};
    else if (limit.x >= limit.y)
        msg.size = {limit.x, thin(limit.x, limit.y)};
    else
        msg.size = {thin(limit.y, limit.x), limit.y};
    if (Has(GM_AGENT_STATUS_HEALTH) && Has(GM_AGENT_STATUS_ENERGY)) msg.size.y += SECOND_BAR;
}

void CAgentStatus::OnSize(const FrameMsgSize & msg) {
    constexpr f32 SECOND_BAR = 12;
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    GmDockLayout place(msg);
    if (Child(CHILD_ACTIONS)) {
        place.Add(Child(CHILD_ACTIONS), GM_DOCK_LEFT);
        place.AddSpace(3, FRAME_MARGIN_LEFT);
    }
    if (Child(CHILD_HEALTH) && Child(CHILD_ENERGY))
        place.Add(Child(CHILD_ENERGY), GM_DOCK_BOTTOM_ROW, GmDockLayout::Height(SECOND_BAR));
    else
        place.Add(Child(CHILD_ENERGY), GM_DOCK_FILL);
    place.Add(Child(CHILD_HEALTH), GM_DOCK_FILL);
    place.AddSpace(3, FRAME_MARGIN_LEFT);
    place.AddSpace(4, FRAME_MARGIN_RIGHT);
    place.Add(Child(CHILD_READY), GM_DOCK_LEFT);
    if (const FrameId signs = Child(CHILD_SIGNS); signs && FrameIsShown(signs)) {
        place.Add(signs, GM_DOCK_RIGHT);
        place.AddSpace(4, FRAME_MARGIN_RIGHT);
    }
    const bool isCharacter = Has(GM_AGENT_STATUS_FULL_IF_UNKNOWN) || AvGetType(m_agent) == AV_TYPE_CHAR;
    if (isCharacter) place.AddSpace(2, FRAME_MARGIN_LEFT);
    place.Add(Child(CHILD_NAME), isCharacter ? FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE : FRAME_MARGIN_CENTRE);
}
