/*
 * Formats professions and level as a short text and shows it in a label in front of the agent's
 * name. The label holds an agent id and possibly a player id; setting either clears both texts and
 * refreshes them, and later events about the same agent refresh them again. Texts given directly
 * go straight into the child controls without changing these ids. The name child is optional, so
 * access to the children goes through checks for their existence. Measuring and placing use the
 * same order and gap, professions first.
 */
#include "qv/ui/game/agent/gmagentname.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avobject.h"
#include "qv/const/constchar.h"
#include "qv/gadget/gdcli.h"
#include "qv/item/itcli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmtext.h"
#include <algorithm>

// Without professions the text is null, and it stays null if there is no level either. A nonzero
// secondary profession selects the form with two abbreviations.
const CodedChar * GmAgentFormatProfessions(u32 primary, u32 secondary, u32 level) {
    constexpr TextId TEXT_ONE_PROFESSION{825}, TEXT_TWO_PROFESSIONS{826};
    const auto getAbbreviation = [](u32 profession) {
        return TextEncode(ConstCharGetProfessionAbbrev(profession));
    };
    const CodedChar * text =
        secondary ? TextEncode(TEXT_TWO_PROFESSIONS, {{TEXT_CODED1, getAbbreviation(primary)},
                                                      {TEXT_CODED2, getAbbreviation(secondary)}})
        : primary ? TextEncode(TEXT_ONE_PROFESSION, {{TEXT_CODED1, getAbbreviation(primary)}})
                  : nullptr;
    return level == GM_NO_LEVEL ? text : TextConcat(text, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, level}}));
}

const CodedChar * GmAgentGetProfessionText(u32 agent, bool withLevel) {
    u32 primary = 0, secondary = 0;
    AvGetProfessions(agent, &primary, &secondary);
    // AV_LEVEL_UNKNOWN also stands for a level that is not wanted, so both cases end as
    // GM_NO_LEVEL below and no number is appended.
    const u32 level = withLevel ? AvGetLevel(agent) : AV_LEVEL_UNKNOWN;
    return GmAgentFormatProfessions(primary, secondary, level == AV_LEVEL_UNKNOWN ? GM_NO_LEVEL : level);
}

namespace {

class CAgentName final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) { ShowAgent(agent, {}); }
    // The agent is looked up once, here. The player id is kept as well, since the name can be
    // found through it even if the agent is 0.
    void SetPlayer(PlayerId player) { ShowAgent(player ? CharCliPlayerGetAgent(player) : 0, player); }
    // The agent stays set, so a later refresh that finds a name writes over this text.
    void SetName(const CodedChar * text) { SetText(CHILD_NAME, text); }
    void SetProfessions(u32 primary, u32 secondary, u32 level) {
        SetText(CHILD_PROFESSIONS, GmAgentFormatProfessions(primary, secondary, level));
    }
    void Enable(bool isEnabled) {
        // Disabling changes no text, because both refresh methods do nothing while disabled.
        // Enabling catches up on events that were ignored in between.
        if (std::exchange(m_isEnabled, isEnabled) != isEnabled) Refresh();
    }
    void SetColor(u32 color) { CallForBothTexts(CtlTextMlSetColor, color); }
    void SetTextFlags(u32 fontFlags) { CallForBothTexts(CtlTextMlSetTextFlags, fontFlags); }

private:
    enum : u32 {
        CHILD_NAME,
        CHILD_PROFESSIONS,
    };
    static constexpr f32 GAP = 6;

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;

    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    // A player or the style settles this without the view, whose type may not be available.
    bool IsCharacter() const {
        return m_player || HasStyle(GM_AGENT_NAME_CHARACTER) || AvGetType(m_agent) == AV_TYPE_CHAR;
    }
    template <class Setter>
    void CallForBothTexts(Setter setter, u32 value) {
        for (const u32 child : {CHILD_NAME, CHILD_PROFESSIONS})
            if (Child(child)) setter(Child(child), value);
    }
    void SetText(u32 child, const CodedChar * text) {
        if (Child(child)) CtlTextMlSetCodedText(Child(child), text);
    }
    const CodedChar * FormatName() const;

    void ShowAgent(u32 agent, PlayerId player) {
        // Showing an agent also enables the label again, whatever Enable was last given.
        m_agent = agent, m_player = player, m_isEnabled = true;
        // The old texts must go first: RefreshName leaves the name alone if it finds none, so the
        // previous agent's name would otherwise remain.
        SetText(CHILD_NAME, nullptr), SetText(CHILD_PROFESSIONS, nullptr);
        Refresh();
    }
    void Refresh() { RefreshName(), RefreshProfessions(); }
    void RefreshName() {
        // A null name means that nothing better is known, and the label keeps what it shows.
        // Professions differ: RefreshProfessions clears them for anything but a character.
        const CodedChar * name = m_isEnabled ? FormatName() : nullptr;
        if (name) SetText(CHILD_NAME, name);
    }
    void RefreshProfessions() {
        if (m_isEnabled)
            SetText(CHILD_PROFESSIONS,
                    m_agent && IsCharacter()
                        ? GmAgentGetProfessionText(m_agent, !HasStyle(GM_AGENT_NAME_NO_LEVEL))
                        : nullptr);
    }

    template <class Event>
    void OnAgentChanged(const Event & event) {
        // The second test keeps an event with agent 0 from matching an empty label.
        if (event.agent == m_agent && m_agent) Refresh();
    }

    u32 m_agent = 0;
    PlayerId m_player = {};
    bool m_isEnabled = true;
};

}  // namespace

void CAgentName::OnCreate(FrameParam) {
    constexpr u32 STYLES = FRAME_STYLE_SIZED | CTLTEXTML_STYLE_SINGLE_LINE;
    constexpr f32 DIMMED_OPACITY = 0.5f;
    FrameIgnoreMouse(Id());
    for (const u32 child : {CHILD_PROFESSIONS, CHILD_NAME})
        if (child == CHILD_PROFESSIONS || !HasStyle(GM_AGENT_NAME_NO_NAME))
            FrameIgnoreMouse(FrameCreate(Id(), STYLES, child, CtlTextMlProc));
    if (HasStyle(GM_AGENT_NAME_DIMMED)) FrameSetOpacity(Id(), DIMMED_OPACITY);
    Listen<AgentViewCreated>(&CAgentName::OnAgentChanged<AgentViewCreated>);
    Listen<AgentLevelChanged>(&CAgentName::OnAgentChanged<AgentLevelChanged>);
    Listen<AgentProfessionsShown>(&CAgentName::OnAgentChanged<AgentProfessionsShown>);
    Listen<AgentNameChanged>(&CAgentName::OnAgentChanged<AgentNameChanged>);
}

const CodedChar * CAgentName::FormatName() const {
    // The player comes first, as this works without an agent. The name is escaped so that
    // characters in it are not taken for markup.
    if (m_player) return GmEscapeMarkup(CharCliPlayerGetName(m_player));
    if (!m_agent) return nullptr;
    if (IsCharacter()) return CharCliAgentGetName(m_agent);
    switch (AvGetType(m_agent)) {
    case AV_TYPE_GADGET: return GadgetCliGetName(m_agent);
    case AV_TYPE_ITEM: {
        const u32 item = AvItemGetId(m_agent);
        return ItemCliFormatQuantity(ItemCliGetName(item), ItemCliGetQuantity(item));
    }
    default: return nullptr;
    }
}

// The gap counts only if the professions have a width: 30 for them and 80 for the name give 30 + 6
// + 80 = 116, while empty professions give 80. The height is that of the taller text.
void CAgentName::OnMeasure(FrameMsgMeasure & measure) {
    measure.size = {0, 0};
    for (const u32 child : {CHILD_PROFESSIONS, CHILD_NAME}) {
        if (!Child(child) || !FrameIsShown(Child(child))) continue;
        const Coord2f childSize = FrameCalcSize(Child(child), measure.limit);
        const bool hasProfessions = child == CHILD_PROFESSIONS && childSize.x > 0;
        measure.size = {measure.size.x + childSize.x + (hasProfessions ? GAP : 0),
                        std::max(measure.size.y, childSize.y)};
    }
}
void CAgentName::OnSize(const FrameMsgSize & msg) {
    f32 x = 0;
    for (const u32 child : {CHILD_PROFESSIONS, CHILD_NAME}) {
        if (!Child(child) || !FrameIsShown(Child(child))) continue;
        const Coord2f childSize = FrameCalcSize(Child(child));
        // A text gets at most the width that is left: in a label 100 wide, professions of 30 leave
        // the name 100 - 36 = 64, even if it needs 80. The inner maximum prevents a negative
        // width.
        const f32 width = std::min(childSize.x, std::max(msg.size.x - x, 0.0f));
        FrameSetRect(Child(child), {x, (msg.size.y - childSize.y) / 2 - 1}, {width, childSize.y});
        if (childSize.x > 0) x += childSize.x + GAP;
    }
}

void GmAgentNameProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentName>(msg); }
void GmAgentNameSetAgent(FrameId name, u32 agent) { CtlCall(name, &CAgentName::SetAgent, agent); }
void GmAgentNameSetPlayer(FrameId name, PlayerId player) { CtlCall(name, &CAgentName::SetPlayer, player); }
void GmAgentNameSetName(FrameId name, const CodedChar * text) { CtlCall(name, &CAgentName::SetName, text); }
void GmAgentNameSetProfessions(FrameId name, u32 primary, u32 secondary, u32 level) {
    CtlCall(name, &CAgentName::SetProfessions, primary, secondary, level);
}
void GmAgentNameEnable(FrameId name, bool isEnabled) { CtlCall(name, &CAgentName::Enable, isEnabled); }
void GmAgentNameSetColor(FrameId name, u32 color) { CtlCall(name, &CAgentName::SetColor, color); }
void GmAgentNameSetTextFlags(FrameId name, u32 fontFlags) {
    CtlCall(name, &CAgentName::SetTextFlags, fontFlags);
}
