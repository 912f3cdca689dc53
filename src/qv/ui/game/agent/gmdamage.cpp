// The damage monitor: the skills that hit the player recently, each with its number of hits.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avchar.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/agent/gmpop.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"

namespace {

constexpr f32 ICON_SIZE = 32;

// The icon plus half a line of text: 42 for a font height of 20. The monitor uses the same
// function to work out how many entries fit, so both must agree.
f32 CalcEntryHeight(FrameId frame) { return FrameGetFontHeight(frame) / 2 + ICON_SIZE; }

// The icon, name and hit count of one skill. A faded entry isn't destroyed: it stays in the list
// with skill 0 and opacity 0, until AddHit gives it a skill again.
class CDamageEntry final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_RELAYOUT_PARENT; }

    void AddHit(u32 skill);
    u32 GetSkill() const { return m_skill; }  // 0: the entry has faded out
    f32 GetIdleSeconds() const { return m_idleSeconds; }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_NAME,
        CHILD_COUNT,
    };

    void OnCreate(FrameParam) override {
        constexpr u32 TEXT_COLOR = 0xFFFF8080;
        FrameIgnoreMouse(Id());
        // Only the icon reacts to the pointer. It needs hovering for its tip, and OnBeforeRender
        // keeps the entry while the icon is hovered.
        FrameSetMouseFlags(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, GmSkillImageProc),
                           FRAME_MOUSE_HOVER, FRAME_MOUSE_ALL);
        for (const u32 child : {CHILD_NAME, CHILD_COUNT}) {
            CtlTextSetColor(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE, child,
                                        CtlTextProc),
                            TEXT_COLOR);
            CtlTextSetTextFlags(Child(child), GR_FONT_SHADOW);
            FrameSetTextStyle(Child(child), CONST_STYLE_HEADER_1);
        }
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, CalcEntryHeight(Id())}; }
    void OnSize(const FrameMsgSize & msg) override;
    void UpdateIconRect();
    bool IsMirrored() const {  // near the screen's right edge the entry is mirrored
        constexpr f32 MIN_SCREEN_FRACTION = 0.75f;
        const FrameGeometry geometry = FrameGetGeometry(Id());
        // Tests the entry's right edge: on a screen 1600 wide, the entry is mirrored if that edge
        // lies beyond 1200.
        return FrameMapPoint(Id(), {geometry.size.x, 0}, FRAME_ROOT).x >
               FrameGetGeometry(FRAME_ROOT).size.x * MIN_SCREEN_FRACTION;
    }

    static constexpr GmPopAnimation POP_ANIMATION = {
        .startScale = 0.25f, .peakScale = 1.5f, .riseSeconds = 0.05f, .settleSeconds = 0.1f};

    u32 m_skill = 0, m_count = 0;
    f32 m_idleSeconds = 0;
    Coord2f m_iconPosition = {0, 0};  // lower left corner, without animation
};

void CDamageEntry::AddHit(u32 skill) {
    constexpr TextId TEXT_COUNT{55319};
    // Compares with the old skill, so it must come before the exchange below. A faded entry holds
    // skill 0 and therefore starts again at 1.
    m_count = skill == m_skill ? m_count + 1 : 1;
    // Restarts the hold time and the pop animation together, because both are measured by this one
    // value.
    m_idleSeconds = 0;
    FrameSetOpacity(Id(), 1);
    // Icon, tip and name depend on the skill alone, so a repeated hit updates just the count and
    // the animation.
    if (std::exchange(m_skill, skill) != skill) {
        const GmSkillTip tip = {.skill = m_skill, .rankMode = GmSkillTip::ALL_RANKS};
        GmSkillImageSetSkill(Child(CHILD_ICON), m_skill);
        FrameSetTip(Child(CHILD_ICON), FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(ConstSkillGet(m_skill).nameText));
    }
    CtlTextSetCodedText(Child(CHILD_COUNT), TextEncode(TEXT_COUNT, {{TEXT_NUM1, m_count}}));
    FrameShow(Child(CHILD_COUNT), m_count > 1);
    UpdateIconRect();
}

void CDamageEntry::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 HOLD_SECONDS = 4.75f, FADE_SECONDS = 0.25f, MIN_OPACITY = 0.05f;
    // A faded entry does no more work per frame, and its idle time stands still.
    if (!m_skill) return;
    m_idleSeconds += render.seconds;
    // Tests the time before this frame. The frame that passes the end of the animation thus still
    // updates the icon, which would otherwise stay at the scale of the frame before.
    if (m_idleSeconds - render.seconds < POP_ANIMATION.TotalSeconds()) UpdateIconRect();
    // Fades out a while after the last hit. For a dead player it stays visible, to show what has killed them.
    const bool isDead = AvGetHealth(CharCliAgentGetControlled()).status & CHAR_STATUS_DEAD;
    // Hovering also stops a fade that has begun; it goes on from the opacity it had reached once
    // the pointer leaves.
    if (m_idleSeconds < HOLD_SECONDS || (isDead && !MissionCliIsObserver()) ||
        FrameHasMouseFocus(Child(CHILD_ICON)))
        return;
    // The frame's own opacity is the state of the fade. A frame of 0.05 seconds takes away 0.05 /
    // 0.25 = 0.2, so 1 becomes 0.8.
    const f32 opacity = FrameGetOpacity(Id()) - render.seconds / FADE_SECONDS;
    // An entry with a low opacity would still show tips.
    FrameSetOpacity(Id(), opacity < MIN_OPACITY ? 0 : opacity);
    // Marks the entry as free for FindOrAddEntry. Until then a hit by the same skill finds it,
    // restores its opacity and continues the count.
    if (opacity < MIN_OPACITY) m_skill = 0;
}

void CDamageEntry::UpdateIconRect() {
    // The offset keeps the icon centred while its size changes: at scale 1.5 it is 48 wide and
    // starts 8 before its resting position.
    const f32 size = ICON_SIZE * POP_ANIMATION.CalcScale(m_idleSeconds), offset = (ICON_SIZE - size) / 2;
    FrameSetRect(Child(CHILD_ICON), {m_iconPosition.x + offset, m_iconPosition.y + offset}, {size, size});
}

void CDamageEntry::OnSize(const FrameMsgSize & msg) {
    constexpr f32 COUNT_WIDTH = 25, MIN_NAME_WIDTH = 100;
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    const bool isMirrored = IsMirrored();
    const f32 padding = FrameGetFontHeight(Id()) / 2;
    const FrameMargins iconSide = isMirrored ? FRAME_MARGIN_RIGHT : FRAME_MARGIN_LEFT;
    // Coordinates count upwards, so the icon sits at the top of the entry and the half line stays
    // free below it.
    m_iconPosition = {isMirrored ? msg.size.x - ICON_SIZE : 0, msg.size.y - ICON_SIZE};
    UpdateIconRect();
    if (isMirrored)
        FrameSetTipPlacement(Child(CHILD_ICON), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             FRAME_TIP_TOP | FRAME_TIP_RIGHT);
    else
        FrameSetTipPlacement(Child(CHILD_ICON), FRAME_TIP_TOP | FRAME_TIP_RIGHT,
                             FRAME_TIP_TOP | FRAME_TIP_LEFT);
    // Each call takes its part from the area that is left. The order of calls is therefore the
    // order on screen, from the icon's side inwards: icon, count, gap, name.
    GmDockLayout layout(msg);
    layout.AddSpace(padding, FRAME_MARGIN_BOTTOM);
    layout.AddSpace(padding + ICON_SIZE, iconSide);
    if (FrameIsShown(Child(CHILD_COUNT)))
        layout.Add(Child(CHILD_COUNT), isMirrored ? GM_DOCK_RIGHT : GM_DOCK_LEFT,
                   GmDockLayout::MinWidth(COUNT_WIDTH));
    else
        layout.AddSpace(COUNT_WIDTH, iconSide);  // keeps the name in place when the count appears
    layout.AddSpace(2 * padding, iconSide);
    // The name is hidden when less than 100 remains for it; the icon's tip still tells the skill.
    const bool hasSpace = layout.FreeArea().x1 - layout.FreeArea().x0 >= MIN_NAME_WIDTH;
    FrameShow(Child(CHILD_NAME), hasSpace);
    if (hasSpace) layout.Add(Child(CHILD_NAME), iconSide | FRAME_MARGIN_CENTRE);
}

// --- monitor

class CDamageMonitor final : public UiCtlInstance {
    enum : u32 {
        CHILD_ENTRIES,
    };

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_ENTRIES, CtlFrameListProc));
        Listen<PlayerDamaged>(&CDamageMonitor::OnPlayerDamaged);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = msg.limit; }
    void OnSize(const FrameMsgSize & msg) override {
        if (msg.size.x <= 0 || msg.size.y <= 0) return;
        m_height = msg.size.y;
        // Keeps one entry more than fits completely: a height of 100 with entries of 42 allows 2 +
        // 1 = 3. Removing from the highest code down keeps the codes without gaps, as the loop in
        // FindOrAddEntry needs.
        for (const u32 maxCount = static_cast<u32>(m_height / CalcEntryHeight(Id())) + 1;
             m_entryCount > maxCount;)
            CtlFrameListRemoveItem(Child(CHILD_ENTRIES), --m_entryCount);
    }
    void OnPlayerDamaged(const PlayerDamaged & damaged) {
        // Skill 0 marks a faded entry, so damage without a skill must not reach the search.
        if (!damaged.skill) return;
        HelpGuideNoteSkill(damaged.skill);
        CtlCall(FindOrAddEntry(damaged.skill), &CDamageEntry::AddHit, damaged.skill);
    }
    // Returns the skill's entry; else one that has faded out, a new one if there is space, or the one without a hit
    // for the longest time.
    FrameId FindOrAddEntry(u32 skill) {
        const FrameId list = Child(CHILD_ENTRIES);
        FrameId fadedEntry = FRAME_NONE, longestIdleEntry = FRAME_NONE;
        // Below every idle time, so that even an entry hit just now can be chosen.
        f32 longestIdleSeconds = -1;
        for (u32 i = 0; i < m_entryCount; ++i) {
            const FrameId entry = CtlFrameListGetItemFrameId(list, i);
            const u32 entrySkill = CtlCall(entry, &CDamageEntry::GetSkill);
            const f32 idleSeconds = CtlCall(entry, &CDamageEntry::GetIdleSeconds);
            if (entrySkill == skill) return entry;
            // The search goes on after a faded entry, because a later one may still show this
            // skill, and a skill must not get two entries.
            if (!entrySkill && !fadedEntry) fadedEntry = entry;
            if (idleSeconds > longestIdleSeconds) longestIdleSeconds = idleSeconds, longestIdleEntry = entry;
        }
        if (fadedEntry) return fadedEntry;
        // With two entries of 42, a third needs a height of 126; below that the longest idle one
        // is taken over. An empty list always gets its first entry, whatever the height.
        if (longestIdleEntry && m_height < CalcEntryHeight(Id()) * static_cast<f32>(m_entryCount + 1))
            return longestIdleEntry;
        // The count before the increment becomes the new item's code.
        return CtlFrameListAddItem(list, FRAME_STYLE_NONE, m_entryCount++, UiCtlInstanceProc<CDamageEntry>);
    }

    f32 m_height = 0;
    u32 m_entryCount = 0;  // item codes are 0 to m_entryCount - 1
};

}  // namespace

void GmDamageMonitorProc(const FrameMsg & msg) { UiCtlInstanceProc<CDamageMonitor>(msg); }
