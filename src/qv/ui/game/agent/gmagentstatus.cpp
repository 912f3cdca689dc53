/*
 * Shows an agent as a bar with health, energy, name, status dots and a menu of actions, as far as
 * the styles ask for them. ShowAgent is the central step: it stores the agent and player, reads
 * their state afresh and updates the children. After that, events keep selection, death and
 * absence current, while the health and energy bars are recalculated on time messages and written
 * only when their state differs from the one displayed. Children may be missing, so calls to them
 * pass through CallChild or a check. Clicks are broadcast as selections, and in outposts the
 * parent is also told which agent was picked.
 */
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
#include "qv/ui/game/agent/gmagentstatusdots.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <cmath>

namespace {

// The bars work in whole steps of this range, so half a bar is 1024.
constexpr u32 MAX_BAR_VALUE = 2048;
constexpr f32 ENERGY_BAR_HEIGHT = 12;  // below the health bar
// Calculated numbers are 0 or more, so this value can mean that no text is shown, as distinct from
// a shown 0.
constexpr i32 NO_NUMBER = -1;

// ApplyBar compares whole states, so a field added here takes part in deciding whether a bar is
// updated. The default skin is none of those that the Calc methods return, which makes the first
// calculated state differ and be written.
struct BarState {  // displayed state of a bar
    UiStatSkin skin = UI_STAT_PLAIN;
    u32 value = 0;
    u32 available = MAX_BAR_VALUE;
    i32 number = NO_NUMBER;
    i32 rate = 0;
    u32 team = UI_STAT_NO_TEAM;
    bool operator==(const BarState &) const = default;
};

class CAgentStatus final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) { ShowAgent(agent, {}); }
    void SetPlayer(PlayerId player) { ShowAgent(player ? CharCliPlayerGetAgent(player) : 0, player); }
    void Enable(bool isEnabled);
    void SetSelected(bool isSelected);
    void SetName(const CodedChar * name) { CallChild(CHILD_NAME, GmAgentNameSetName, name); }
    void SetProfessions(u32 primary, u32 secondary, u32 level) {
        CallChild(CHILD_NAME, GmAgentNameSetProfessions, primary, secondary, level);
    }

private:
    enum : u32 {
        CHILD_ACTIONS,
        CHILD_READY,
        CHILD_NAME,
        CHILD_HEALTH,
        CHILD_ENERGY,
        CHILD_STATUS_DOTS,
    };

    void OnCreate(FrameParam agent) override;
    // Goes by the frame's own enabled state, which is separate from m_isEnabled.
    void OnEnable(const FrameMsgEnable & msg) override { SetMouseEnabled(msg.isEnabled); }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        m_isHovered = focus.hasFocus;
        RefreshHighlight();
    }
    // Health and energy are polled here instead of followed by events; ApplyBar stops early if
    // nothing has changed.
    void OnTime(const FrameMsgTime &) override { RefreshBars(); }

    // --- agent
    void ShowAgent(u32 agent, PlayerId player);

    // --- display
    BarState CalcEnergyBar() const;
    BarState CalcHealthBar() const;
    // Turns a stat into bar units. With a fraction of 0.9, an available maximum of 0.75 and 400
    // points, the value and available part are both 0.75 * 2048 = 1536 and the number is 300. The
    // scale shortens the bar but leaves number and rate as they are.
    BarState CalcBar(const AvStatValues & stat, UiStatSkin skin, f32 pointsPerArrow, f32 minPoints,
                     f32 scale = 1) const;
    void RefreshBars();
    void ApplyBar(u32 child, BarState * previous, const BarState & bar);
    void RefreshHighlight();
    void RefreshNameColor();
    void RefreshReadyIcon();

    // --- events
    void OnTargetChanged(const TargetChanged & event) { UpdateSelection(event.manualTarget); }
    void UpdateSelection(u32 target);
    void OnViewCreated(const AgentViewCreated & event);
    void OnViewDestroyed(const AgentViewDestroyed & event) { SetAbsent(event.agent, true); }
    void SetAbsent(u32 agent, bool isAbsent);
    void OnFlagsChanged(const AgentFlagsChanged & event);
    void OnPlayerReady(const PartyPlayerReady & event) {
        if (!event.party && event.player->player == m_player) RefreshReadyIcon();
    }

    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    void SetMouseEnabled(bool isEnabled) {
        // The bar blocks drops on the world behind it. In the party window, the window itself does that.
        const FrameMouseBits dropFlag =
            HasStyle(GM_AGENT_STATUS_FULL_IF_UNKNOWN) ? FRAME_MOUSE_NONE : FRAME_MOUSE_DROP;
        const FrameMouseBits enabledFlags = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER | dropFlag;
        FrameSetMouseFlags(Id(), isEnabled ? enabledFlags : FRAME_MOUSE_NONE, FRAME_MOUSE_ALL);
    }
    // Does nothing if the child was not created. The parameter types are deduced from the function
    // alone, so the arguments may be of types that convert to them.
    template <class... Args>
    void CallChild(u32 child, void (*function)(FrameId, Args...), std::type_identity_t<Args>... args) {
        if (const FrameId frame = Child(child)) function(frame, args...);
    }

    u32 m_agent = 0;
    PlayerId m_player = {};
    bool m_isEnabled = true, m_isDead = false, m_isHovered = false, m_isAbsent = false, m_isSelected = false;
    BarState m_energy, m_health;
};

bool IsInOutpost() { return MissionCliGetMap() == MISSION_MAP_OUTPOST; }

// The icon of a party member who is ready to leave the outpost.
class CReadyIcon final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {24, 24}; }
    // Draws one fixed cell. Whether the player is ready is expressed by showing or hiding this
    // frame in RefreshReadyIcon.
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            s_art.Draw(Id(), draw.clientRect, AGENT_READY_YES, FRAME_LAYER_BACKGROUND);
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
void GmAgentStatusSetProfessions(FrameId status, u32 primary, u32 secondary, u32 level) {
    CtlCall(status, &CAgentStatus::SetProfessions, primary, secondary, level);
}

void CAgentStatus::OnCreate(FrameParam agent) {
    // The bars ignore the mouse so that clicks reach this frame, and they lie below the other
    // children so that name and icons appear on top of them.
    const auto addBar = [&](u32 child) {
        const u32 barStyles = (HasStyle(GM_AGENT_STATUS_SLIM) ? UI_STAT_WIDE : 0) |
                              (HasStyle(GM_AGENT_STATUS_TRANSPARENT_BARS) ? UI_STAT_TRANSPARENT : 0);
        const FrameId bar = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | UI_STAT_TEXT_ALWAYS | barStyles,
                                        child, UiCtlProgressStatProc);
        CtlProgressSetMax(bar, MAX_BAR_VALUE);
        FrameIgnoreMouse(bar);
        FrameSetDepth(bar, FRAME_DEPTH_BELOW);
    };
    if (HasStyle(GM_AGENT_STATUS_ACTIONS))
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_ACTIONS, GmAgentActionProc);
    if (HasStyle(GM_AGENT_STATUS_HEALTH)) addBar(CHILD_HEALTH);
    if (HasStyle(GM_AGENT_STATUS_ENERGY)) addBar(CHILD_ENERGY);
    // A bar with numbers has neither name nor dots; setting a name on it then has no effect,
    // because CallChild finds no child.
    if (!HasStyle(GM_AGENT_STATUS_NUMBERS)) {
        const u32 styles = (HasStyle(GM_AGENT_STATUS_NO_DOT) ? GM_AGENT_NAME_NO_LEVEL : 0) |
                           (HasStyle(GM_AGENT_STATUS_TRANSPARENT_BARS) ? GM_AGENT_NAME_DIMMED : 0) |
                           (HasStyle(GM_AGENT_STATUS_FULL_IF_UNKNOWN) ? GM_AGENT_NAME_CHARACTER : 0);
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | styles, CHILD_NAME, GmAgentNameProc);
        CallChild(CHILD_NAME, GmAgentNameSetTextFlags, GR_FONT_SHADOW);
        if (!HasStyle(GM_AGENT_STATUS_NO_DOT))
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_STATUS_DOTS, GmAgentStatusDotsProc);
    }
    Listen<AgentViewCreated>(&CAgentStatus::OnViewCreated);
    Listen<AgentViewDestroyed>(&CAgentStatus::OnViewDestroyed);
    Listen<AgentFlagsChanged>(&CAgentStatus::OnFlagsChanged);
    Listen<TargetChanged>(&CAgentStatus::OnTargetChanged);
    // Either style is enough here. A frame without bars has nothing to recalculate and does
    // without the time messages.
    if (HasStyle(GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_ENERGY)) FrameSubscribe<FrameMsgTime>(Id());
    // Must come last, as it fills the children created above. Without a parameter the bar starts
    // with agent 0.
    ShowAgent(agent.ValueOr(0u), {});
}

void CAgentStatus::ShowAgent(u32 agent, PlayerId player) {
    if (agent != m_agent) {  // no smooth transition between different agents
        ApplyBar(CHILD_ENERGY, &m_energy, {});
        ApplyBar(CHILD_HEALTH, &m_health, {});
    }
    m_agent = agent;
    m_player = player;
    // Events report only later changes, so death, absence, selection and hovering have to be read
    // once for the new agent.
    m_isDead = AvIsCharKnown(agent) && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD);
    m_isAbsent = HasStyle(GM_AGENT_STATUS_DIM_IF_ABSENT) && !AvValidate(agent);
    m_isSelected = agent && agent == AvSelectGetManualTarget();
    m_isHovered = FrameHasMouseFocus(Id());
    m_isEnabled = true;

    // The menu gets an agent only while its view exists. The name and dots below receive the id in
    // any case.
    CallChild(CHILD_ACTIONS, GmAgentActionSetAgent, AvValidate(agent) ? agent : 0);
    if (player)
        CallChild(CHILD_NAME, GmAgentNameSetPlayer, player);
    else
        CallChild(CHILD_NAME, GmAgentNameSetAgent, agent);
    CallChild(CHILD_STATUS_DOTS, GmAgentStatusDotsSetAgent, agent);
    // Enable(false) hides the dots, and a newly shown agent counts as enabled, so they have to be
    // shown again.
    if (const FrameId dots = Child(CHILD_STATUS_DOTS)) FrameShow(dots, true);
    SetMouseEnabled(true);
    RefreshReadyIcon();
    RefreshHighlight();
    RefreshNameColor();
    RefreshBars();
    // Name, dots and icon may have changed in size or visibility, and OnSize also places the name
    // by the agent's type.
    FrameInvalidateLayout(Id());
    if (m_isSelected && IsInOutpost()) Notify(AgentPicked{});
}

void CAgentStatus::Enable(bool isEnabled) {
    if (std::exchange(m_isEnabled, isEnabled) == isEnabled) return;
    if (const FrameId dots = Child(CHILD_STATUS_DOTS)) FrameShow(dots, m_isEnabled);
    CallChild(CHILD_NAME, GmAgentNameEnable, m_isEnabled);
    // In outposts a disabled bar still takes clicks, so its agent or player can be selected there.
    SetMouseEnabled(m_isEnabled || IsInOutpost());
    RefreshBars();
    RefreshNameColor();
}

// --- bars

BarState CAgentStatus::CalcBar(const AvStatValues & stat, UiStatSkin skin, f32 pointsPerArrow, f32 minPoints,
                               f32 scale) const {
    const bool isDead = stat.status & CHAR_STATUS_DEAD;
    // the currently available maximum, as a fraction
    const f32 maxFraction = isDead ? 1 : std::clamp(stat.serverValue, 0.0f, 1.0f);
    const f32 fraction = std::min(stat.fraction, maxFraction), maxPoints = static_cast<f32>(stat.maxPoints);
    const auto toBarValue = [](f32 barFraction) {
        return static_cast<u32>(std::lround(barFraction * static_cast<f32>(MAX_BAR_VALUE)));
    };
    // A scale below 1 replaces the available maximum: with 0.8 and a fraction of 0.75, the value
    // is 1229 and the available part 1638 of 2048.
    BarState bar = {.skin = skin,
                    .value = toBarValue(fraction * scale),
                    .available = toBarValue(scale < 1 ? scale : maxFraction)};
    if (!HasStyle(GM_AGENT_STATUS_NUMBERS)) return bar;
    constexpr f32 ROUNDING_TOLERANCE = 0.001f;
    // The number is rounded down, with a small tolerance so that 28.9999 from inexact floats gives
    // 29 and not 28. For health the minimum is 1, so a living agent with 0.4 points shows 1; 0 is
    // left to the dead.
    bar.number = isDead ? 0 : MathFloorToInt(std::max(minPoints, fraction * maxPoints) + ROUNDING_TOLERANCE);
    // Converts the rate from a fraction of the maximum to arrows: -0.01 of 400 points is -4, which
    // makes -2 arrows at 2 points each. The sign gives the direction.
    bar.rate = MathRoundToInt(stat.rate * maxPoints / pointsPerArrow);
    return bar;
}

// Being disabled takes precedence over being unknown. Both cases give an empty bar without a
// number, told apart by the skin.
BarState CAgentStatus::CalcEnergyBar() const {
    constexpr f32 POINTS_PER_ARROW = 0.33f, MIN_POINTS = 0;
    if (!m_isEnabled) return {.skin = UI_STAT_DISABLED};
    if (!AvIsCharKnown(m_agent)) return {.skin = UI_STAT_UNKNOWN};
    return CalcBar(AvGetEnergy(m_agent), UI_STAT_ENERGY, POINTS_PER_ARROW, MIN_POINTS);
}

BarState CAgentStatus::CalcHealthBar() const {
    constexpr f32 POINTS_PER_ARROW = 2, MIN_POINTS = 1, WOUNDED_SCALE = 0.8f;
    // One below UI_STAT_NO_TEAM, which means that no team is shown. Capping the colour at this
    // value keeps a real team from being mistaken for that.
    constexpr u32 TEAM_UNKNOWN = UI_STAT_NO_TEAM - 1;
    if (!m_isEnabled) return {.skin = UI_STAT_DISABLED};
    if (!AvIsCharKnown(m_agent)) {
        // With this style, an agent out of sight is drawn with full health instead of the unknown
        // skin, but still without a number.
        const bool isFull = HasStyle(GM_AGENT_STATUS_FULL_IF_UNKNOWN);
        return isFull ? BarState{.skin = UI_STAT_HEALTH, .value = MAX_BAR_VALUE}
                      : BarState{.skin = UI_STAT_UNKNOWN};
    }
    const AvStatValues health = AvGetHealth(m_agent);
    // Team colours use the plain health skin and full scale, so bleeding, poison, withering and
    // wounds don't alter the bar in this mode.
    if (HasStyle(GM_AGENT_STATUS_TEAM_COLOR)) {
        BarState bar = CalcBar(health, UI_STAT_HEALTH, POINTS_PER_ARROW, MIN_POINTS);
        bar.team = AvValidate(m_agent) ? std::min(AvGetTeamColor(m_agent), TEAM_UNKNOWN) : TEAM_UNKNOWN;
        return bar;
    }
    // One skin can be shown at a time, so the order decides: an agent that is both bleeding and
    // poisoned appears as bleeding.
    const UiStatSkin skin = health.status & CHAR_STATUS_BLEEDING    ? UI_STAT_HEALTH_BLEEDING
                            : health.status & CHAR_STATUS_POISONED  ? UI_STAT_HEALTH_POISONED
                            : health.status & CHAR_STATUS_WITHERING ? UI_STAT_HEALTH_WITHERED
                                                                    : UI_STAT_HEALTH;
    // A wounded agent's bar is drawn at 80 percent of its length, while its number still comes
    // from the unscaled points.
    return CalcBar(health, skin, POINTS_PER_ARROW, MIN_POINTS,
                   health.status & CHAR_STATUS_WOUNDED ? WOUNDED_SCALE : 1);
}

void CAgentStatus::RefreshBars() {
    if (HasStyle(GM_AGENT_STATUS_ENERGY)) ApplyBar(CHILD_ENERGY, &m_energy, CalcEnergyBar());
    if (HasStyle(GM_AGENT_STATUS_HEALTH)) ApplyBar(CHILD_HEALTH, &m_health, CalcHealthBar());
}

void CAgentStatus::ApplyBar(u32 child, BarState * previous, const BarState & bar) {
    const FrameId frame = Child(child);
    // If the child is missing, the remembered state is left alone. An equal state ends here, which
    // keeps the frequent calls from OnTime cheap.
    if (!frame || *previous == bar) return;
    CtlProgressSetValue(frame, bar.value);
    // The text is encoded again only for a new number; a change of skin or rate alone leaves it in
    // place.
    if (bar.number != previous->number)
        CtlProgressSetCodedText(frame,
                                bar.number == NO_NUMBER
                                    ? nullptr
                                    : TextEncode(TEXT_NUMBER, {{TEXT_NUM1, static_cast<u32>(bar.number)}}));
    UiCtlProgressStatSetAvailable(frame, bar.available);
    UiCtlProgressStatSetRate(frame, bar.rate);
    UiCtlProgressStatSetTeam(frame, bar.team);
    UiCtlProgressStatSetSkin(frame, bar.skin);
    *previous = bar;
}

// --- highlight, colour, ready icon

void CAgentStatus::RefreshHighlight() {
    // Hovering and selection are still recorded without this style, since selection also matters
    // for the notification in outposts.
    if (!HasStyle(GM_AGENT_STATUS_HIGHLIGHT)) return;
    for (const u32 child : {CHILD_ENERGY, CHILD_HEALTH})
        if (const FrameId bar = Child(child)) {
            UiCtlProgressStatSetHovered(bar, m_isHovered);
            UiCtlProgressStatSetSelected(bar, m_isSelected);
        }
}

// The first condition that holds decides: disabled, dead, absent, then selected. A selected dead
// agent therefore has the grey of the dead.
void CAgentStatus::RefreshNameColor() {
    constexpr u32 DEFAULT_COLOR = 0xFFFFFFFF, DISABLED_COLOR = 0xFF808080, ABSENT_COLOR = 0xFFC0C0C0,
                  SELECTED_COLOR = 0xFFFFEB46;
    const bool isHighlighted = m_isSelected && HasStyle(GM_AGENT_STATUS_HIGHLIGHT);
    CallChild(CHILD_NAME, GmAgentNameSetColor,
              !m_isEnabled    ? DISABLED_COLOR
              : m_isDead      ? UI_GREY
              : m_isAbsent    ? ABSENT_COLOR
              : isHighlighted ? SELECTED_COLOR
                              : DEFAULT_COLOR);
}

// Only in outposts, for the other members of the player's party.
void CAgentStatus::RefreshReadyIcon() {
    // Filled by PartyCliFindPlayer, the last test in the chain, so it is meaningful only if
    // isNeeded is true.
    u32 index = 0;
    const bool isNeeded = m_player && m_player != MissionCliGetPlayerId() && IsInOutpost() &&
                          !MissionCliIsObserver() && PartyCliGetPartyId() &&
                          PartyCliFindPlayer(OWN_PARTY, m_player, &index);
    FrameId icon = Child(CHILD_READY);
    if (!isNeeded) {
        if (icon) FrameDestroy(icon);
        // The subscription goes along with the icon, so a bar that can't show readiness doesn't
        // react to these events.
        FrameUnsubscribe<PartyPlayerReady>(Id());
        return;
    }
    if (!icon) {
        icon = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_READY, UiCtlInstanceProc<CReadyIcon>);
        FrameIgnoreMouse(icon);
        FrameSetDepth(icon, FRAME_DEPTH_ABOVE);
        Listen<PartyPlayerReady>(&CAgentStatus::OnPlayerReady);
    }
    const PartyPlayer * player = PartyCliGetPlayer(OWN_PARTY, index);
    // While the player is not ready, the icon is hidden but kept, together with its subscription,
    // so the next event can show it again.
    FrameShow(icon, player && (player->flags & PARTY_PLAYER_READY));
    FrameInvalidateLayout(Id());
}

// --- events

// In outposts the last agent stays selected, because the party window works without a target there.
void CAgentStatus::UpdateSelection(u32 target) {
    // The first test keeps an empty bar from counting as selected when the target is cleared to 0.
    const bool isTarget = m_agent && m_agent == target;
    if (isTarget || !IsInOutpost()) SetSelected(isTarget);
}

void CAgentStatus::SetSelected(bool isSelected) {
    // Repeated reports of the same selection end here, so AgentPicked is sent from here only when
    // the bar becomes selected.
    if (std::exchange(m_isSelected, isSelected) == isSelected) return;
    RefreshHighlight();
    RefreshNameColor();
    if (isSelected && IsInOutpost()) Notify(AgentPicked{});
}

// The player's agent may have been out of range when this bar was created, and may return with another id.
void CAgentStatus::OnViewCreated(const AgentViewCreated & event) {
    // If the player now has another agent, the whole bar is shown anew for it. A disabled bar is
    // left out, because ShowAgent would enable it. For the same agent, only the mark of absence is
    // removed.
    const bool isOtherAgent = event.agent != m_agent;
    if (isOtherAgent && m_player && m_isEnabled && event.agent == CharCliPlayerGetAgent(m_player))
        return ShowAgent(event.agent, m_player);
    SetAbsent(event.agent, false);
}

void CAgentStatus::SetAbsent(u32 agent, bool isAbsent) {
    // Views of other agents come and go too, so the event must concern this bar's agent. Without
    // the style, m_isAbsent stays false.
    if (!agent || agent != m_agent || !HasStyle(GM_AGENT_STATUS_DIM_IF_ABSENT)) return;
    m_isAbsent = isAbsent;
    RefreshNameColor();
}

void CAgentStatus::OnFlagsChanged(const AgentFlagsChanged & event) {
    // Other flags have no influence on the name's colour, so events that don't touch the dead flag
    // are skipped.
    if (event.agent != m_agent || !(event.changed & CHAR_STATUS_DEAD)) return;
    m_isDead = event.flags & CHAR_STATUS_DEAD;
    RefreshNameColor();
}

// A call click on a bar with numbers announces the agent's health or energy to others, or its
// death if it is dead. The selection below happens in addition to this.
void CAgentStatus::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    const bool hasNumbers = HasStyle(GM_AGENT_STATUS_NUMBERS);
    if (hasNumbers && HasStyle(GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_ENERGY) && GmChatIsCallClick(mouse) &&
        AvIsCharKnown(m_agent))
        CharCliCallTarget(m_isDead                           ? CHAR_CALL_DEAD
                          : HasStyle(GM_AGENT_STATUS_HEALTH) ? CHAR_CALL_HEALTH
                                                             : CHAR_CALL_ENERGY,
                          m_agent);
    // Only a double click on a bar without numbers may lead to an interaction. Single clicks, and
    // double clicks on number bars, just select.
    const u32 clickFlags =
        hasNumbers || !mouse.isDoubleClick ? SELECT_BY_CLICK | SELECT_NO_INTERACTION : SELECT_BY_CLICK;
    const u32 selectFlags = mouse.isDoubleClick ? clickFlags | SELECT_DOUBLE_CLICK : clickFlags;
    // Selecting by player also works while the agent is out of range and its id may be outdated.
    if (m_player)
        FrameBroadcast(PlayerSelect{selectFlags, m_player});
    else
        FrameBroadcast(AgentSelect{selectFlags, m_agent});
    // A receiver of the broadcast may have destroyed this frame, so that is checked before
    // anything more is done with it.
    if (!IsDestroyed() && IsInOutpost()) Notify(AgentPicked{});
}

// --- layout

void CAgentStatus::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 SLIM_FRACTION = 0.08f, MIN_SLIM_HEIGHT = 4, HEIGHT = 22;
    const Coord2f limit = msg.limit;
    // A slim bar is 8 percent as thick as it is long, within the limit but at least 4: a length of
    // 100 with a limit of 20 gives 8, a length of 200 with a limit of 10 gives 10, and a length of
    // 30 gives 4. A limit of 0 or less counts as none.
    const auto calcThickness = [=](f32 length, f32 maxThickness) {
        return std::max(maxThickness > 0 ? std::min(length * SLIM_FRACTION, maxThickness)
                                         : length * SLIM_FRACTION,
                        MIN_SLIM_HEIGHT);
    };
    if (!HasStyle(GM_AGENT_STATUS_SLIM))
        msg.size = {limit.x, HEIGHT};
    else if (limit.x >= limit.y)
        msg.size = {limit.x, calcThickness(limit.x, limit.y)};
    else
        msg.size = {calcThickness(limit.y, limit.x), limit.y};
    // The energy row is added below the health bar, so a normal bar with both is 22 + 12 = 34
    // high.
    if (HasStyle(GM_AGENT_STATUS_HEALTH) && HasStyle(GM_AGENT_STATUS_ENERGY)) msg.size.y += ENERGY_BAR_HEIGHT;
}

void CAgentStatus::OnSize(const FrameMsgSize & msg) {
    constexpr f32 PADDING_LEFT = 3, PADDING_RIGHT = 4, ACTIONS_SPACING = 3, DOTS_SPACING = 4, NAME_INDENT = 2;
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    // The order of the calls matters, as each space applies to what is added after it. The menu
    // button comes first and takes its width from the bars; the padding follows the bars, so it
    // moves the icon, dots and name but doesn't narrow the bars.
    GmDockLayout layout(msg);
    if (Child(CHILD_ACTIONS)) {
        layout.Add(Child(CHILD_ACTIONS), GM_DOCK_LEFT);
        layout.AddSpace(ACTIONS_SPACING, FRAME_MARGIN_LEFT);
    }
    // With both bars, energy takes a row at the bottom and health the rest. A single bar of either
    // kind fills the area.
    if (Child(CHILD_HEALTH) && Child(CHILD_ENERGY))
        layout.Add(Child(CHILD_ENERGY), GM_DOCK_BOTTOM_ROW, GmDockLayout::Height(ENERGY_BAR_HEIGHT));
    else
        layout.Add(Child(CHILD_ENERGY), GM_DOCK_FILL);
    layout.Add(Child(CHILD_HEALTH), GM_DOCK_FILL);
    layout.AddSpace(PADDING_LEFT, FRAME_MARGIN_LEFT);
    layout.AddSpace(PADDING_RIGHT, FRAME_MARGIN_RIGHT);
    layout.Add(Child(CHILD_READY), GM_DOCK_LEFT);
    // Hidden dots are left out together with their spacing, so the name can use that width.
    if (const FrameId dots = Child(CHILD_STATUS_DOTS); dots && FrameIsShown(dots)) {
        layout.Add(dots, GM_DOCK_RIGHT);
        layout.AddSpace(DOTS_SPACING, FRAME_MARGIN_RIGHT);
    }
    // Characters have their name at the left with a small indent; names of items and gadgets are
    // centred. The style counts as a character because the type may be unknown while the agent is
    // out of range.
    const bool isCharacter = HasStyle(GM_AGENT_STATUS_FULL_IF_UNKNOWN) || AvGetType(m_agent) == AV_TYPE_CHAR;
    if (isCharacter) layout.AddSpace(NAME_INDENT, FRAME_MARGIN_LEFT);
    layout.Add(Child(CHILD_NAME),
               isCharacter ? FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE : FRAME_MARGIN_CENTRE);
}
