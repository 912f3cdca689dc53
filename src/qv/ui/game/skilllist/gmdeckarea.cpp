/*
 * Builds the deck area from a toggle button, a scrolling page of slot descriptions, a skill bar
 * and a skill list. PREF_FLAG_DECK_SHOWS_LIST decides which view is visible: the button and a link
 * in empty slots write the flag, and the PrefMsgFlag listener then updates button, visibility and
 * layout. Setting an agent hands it to the page, the bar and the list and then refills the list,
 * whose source depends on the map, on a sealed deck and on whether the agent is the player or a
 * hero. Game events add or remove single skills or start a refill. The selection in the list is
 * stored in the game context before the agent changes or the list is destroyed, and each refill
 * reads it back.
 */
#include "qv/ui/game/skilllist/gmdeckarea.h"
#include "base/rtl/array.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclititle.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constdeck.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskillrequirements.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/skilllist/skilllistart.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

bool IsHero(u32 agent) { return CharCliHeroGetByAgent(agent); }
// Agent 0 is ruled out first, so "no agent" does not count as the player even if no agent is
// controlled.
bool IsPlayer(u32 agent) { return agent && agent == CharCliAgentGetControlled(); }

// A skill without a profession (0) passes the profession test for any hero; others must match the
// hero's primary or secondary. The result therefore changes with the professions, which is why
// OnProfessionsChanged refills a hero's list.
bool CanHeroUse(u32 agent, u32 skill) {
    const u32 profession = ConstSkillGet(skill).profession;
    const bool hasProfession = !profession || profession == CharCliAgentGetProfessionPrimary(agent) ||
                               profession == CharCliAgentGetProfessionSecondary(agent);
    return hasProfession && ConstSkillIsForHeroes(skill);
}

// Returns 0 for an empty slot and for agent 0, as the callers expect. The copy index is fetched
// because the call delivers it, but it is not used here.
u32 GetSkillInSlot(u32 agent, u32 slot) {
    u32 skill = 0, copyIndex = 0;
    if (agent) CharCliSkillGetHotKey(agent, slot, &skill, &copyIndex);
    return skill;
}

// --- the bar with descriptions

class CDeckView final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) Refresh();
    }

private:
    // text of slot i: CHILD_TEXT + i. Codes 0 to 7 are the icons.
    static constexpr u32 CHILD_TEXT = SKILL_SLOTS;

    void OnCreate(FrameParam) override {
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
            FrameCreate(Id(), FRAME_STYLE_SIZED, slot, GmSkillImageProc);
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT + slot, CtlTextMlProc);
        }
        Listen<AttribChanged>(&CDeckView::OnAgentChanged<AttribChanged>);
        Listen<SkillBarChanged>(&CDeckView::OnAgentChanged<SkillBarChanged>);
        // Titles are not filtered by agent or skill, so any title change rebuilds the texts. The
        // ranks shown in the descriptions are looked up again at that point.
        Listen<TitleChanged>(&CDeckView::Refresh);
        Listen<PrefMsgFlag>(&CDeckView::OnPrefFlag);
        Refresh();
    }
    template <class Event>
    void OnAgentChanged(const Event & event) {
        if (event.agent == m_agent) Refresh();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_CONCISE_SKILLS) Refresh();
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        constexpr u32 LINK_TO_LIST = 1;  // in the text of an empty slot
        const auto * clicked = notify.As<LinkClicked>();
        // Only the preference is written here. CDeckArea listens for the change and swaps the
        // views, so this class needs no access to its parent.
        if (clicked && clicked->linkId == LINK_TO_LIST) PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, true);
    }
    void Refresh();
    const CodedChar * FormatSkill(u32 skill) const;
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {msg.limit.x, LayOutSlots(msg.limit.x, FRAME_MEASURE)};
    }
    void OnSize(const FrameMsgSize & msg) override { LayOutSlots(msg.size.x, FRAME_PLACE, msg.size.y); }
    // Measuring and placing share this one routine, so the height reported to the scrolling view
    // matches the positions used later. y grows upwards: slots are stacked downwards from top,
    // which matters only when placing.
    f32 LayOutSlots(f32 width, FrameLayoutMode mode, f32 top = 0);  // returns the height

    u32 m_agent = 0;
};

void CDeckView::Refresh() {
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const u32 skill = GetSkillInSlot(m_agent, slot);
        GmSkillImageSetAgent(Child(slot), m_agent);
        GmSkillImageSetSkill(Child(slot), skill);
        CtlTextMlSetCodedText(Child(CHILD_TEXT + slot), FormatSkill(skill));
    }
    // New texts can have other heights, which moves all slots below them and changes the total
    // height.
    FrameRelayout(Id());
}

// With an agent, the description is worked out at that agent's rank in the skill; without one, the
// full description is used. An empty slot gets a text of its own, and a different one on Chapter 5
// maps.
const CodedChar * CDeckView::FormatSkill(u32 skill) const {
    constexpr TextId TEXT_NAME_AND_DESCRIPTION{58889};  // %str1%: the name, %str2%: the description
    constexpr TextId TEXT_EMPTY_SLOT{58888}, TEXT_EMPTY_FIXED{78940};
    if (!skill) return TextEncode(MissionCliIsChapter5Map() ? TEXT_EMPTY_FIXED : TEXT_EMPTY_SLOT);
    const CodedChar * text = m_agent ? GmSkillGetDescriptionAtRank(skill, GmSkillGetRank(skill, m_agent))
                                     : GmSkillGetDescriptionFull(skill);
    return TextEncode(TEXT_NAME_AND_DESCRIPTION,
                      {{TEXT_CODED1, TextEncode(ConstSkillGet(skill).nameText)}, {TEXT_CODED2, text}});
}

f32 CDeckView::LayOutSlots(f32 width, FrameLayoutMode mode, f32 top) {
    // With a line height of 16, icons are 52 wide and high and the gap is 4. At a width of 300
    // that leaves 244 for the text.
    const f32 lineHeight = FrameGetFontHeight(Id()), iconSize = 3 * lineHeight + 4, gap = lineHeight / 4;
    f32 usedHeight = 0;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const FrameId text = Child(CHILD_TEXT + slot);
        // The lower bound of 1 keeps the width positive when the area is narrower than the icon
        // and the gap.
        const f32 textWidth = std::max(width - iconSize - gap, 1.0f),
                  height = FrameCalcSize(text, {textWidth, 0}).y;
        // One blank line separates slots, so none is added before the first. With a line height of
        // 16 and a text 40 high, slot 0 takes the icon's 52, and slot 1 starts 68 below the top.
        if (slot) usedHeight += lineHeight;
        if (mode == FRAME_PLACE) {
            FrameSetRect(Child(slot), {0, top - usedHeight - iconSize}, {iconSize, iconSize});
            FrameSetRect(text, {iconSize + gap, top - usedHeight - height}, {textWidth, height});
        }
        usedHeight += std::max(iconSize, height);
    }
    return usedHeight;
}

// --- the button that switches the view

class CViewToggle final : public GmBareBtn {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        GmBareBtn::OnClass(query);
        *query.styles |= CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS;
    }
    static void OnClassInit() { s_toggleArt.Open(); }
    static void OnClassShutdown() { s_toggleArt.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr Coord2f SIZE = {64, 12};
        msg.size = SIZE;
        // Keeps the base button from replacing the fixed size with its own measurement.
        SkipBaseProc();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 HEIGHT_BELOW = 5, ART_HEIGHT = 16;
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        // The art holds four cells: 0 and 1 for unchecked, 2 and 3 for checked, the odd ones with
        // the mouse over the button. Checked with the mouse over it gives 2 * 1 + 1 = 3.
        const u32 cell = 2 * CtlBtnIsChecked(Id()) + FrameHasMouseFocus(Id());
        // The art is 16 high while the button measures 12, so it is drawn from 5 below the
        // button's lower edge to 11 above that edge.
        s_toggleArt.Draw(Id(), {0, -HEIGHT_BELOW, draw.size.x, ART_HEIGHT - HEIGHT_BELOW}, cell,
                         FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_toggleArt{SKILL_ART_DECK_TOGGLE};
};

// --- both views

class CDeckArea final : public UiCtlInstance {
public:
    void SetAgent(u32 agent);

private:
    enum : u32 {
        CHILD_TOGGLE,
        CHILD_VIEW,
        CHILD_BAR,
        CHILD_LIST,
        CHILD_NO_SKILLS,
        CHILD_NOTICE,
    };

    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnSize(const FrameMsgSize & msg) override;

    // Changes nothing but the preference; OnPrefFlag does the visible work. Every deck area that
    // listens therefore switches too.
    void SwitchView() { PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, !PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST)); }
    void OnDragQuery(SkillDragQuery & query);

    // --- list
    void RefillList();
    void AddSealedDeck();
    void AddBarSkills();
    void AddHeroSkills(u32 agent);
    // The map can call for another version of a skill, so the entry may differ from the id passed
    // in. OnSkillForgotten has to convert the id in the same way to find the entry again.
    void AddSkill(u32 skill) { GmSkillListAdd(Child(CHILD_LIST), {GmSkillGetVersionForMap(skill)}); }
    void RefreshEmptyNotice();
    void RefreshView();
    u32 * FindRememberedSelection() const;

    // Stores under the current m_agent, so it must run before m_agent is changed. Does nothing if
    // the agent has no place in the context.
    void RememberSelection() {
        if (u32 * remembered = FindRememberedSelection())
            *remembered = GmSkillListGetSelection(Child(CHILD_LIST)).skill;
    }

    // --- events
    void OnProfessionsChanged(const ProfessionsChanged & event) {
        if (event.agent == m_agent && IsHero(m_agent)) RefillList();
    }
    void OnSkillLearned(const SkillLearned & event) {
        if (!IsPlayer(m_agent)) return;
        AddSkill(event.skill);
        RefreshEmptyNotice();
    }
    void OnSkillForgotten(const SkillForgotten & event) {
        if (!IsPlayer(m_agent)) return;
        GmSkillListRemove(Child(CHILD_LIST), GmSkillGetVersionForMap(event.skill));
        RefreshEmptyNotice();
    }
    void OnBarChanged(const SkillBarChanged & event) {
        // On Chapter 5 maps the list mirrors the bar, so a change of the bar means new contents.
        // Elsewhere the list does not depend on the bar.
        if (event.agent == m_agent && MissionCliIsChapter5Map()) RefillList();
    }
    void OnSkillsReplaced() {
        if (IsPlayer(m_agent)) RefillList();
    }
    void OnSkillUnlocked(const SkillUnlocked & event) {
        // The same test as in AddHeroSkills, so a skill added singly is one that a full refill
        // would also show.
        if (!IsHero(m_agent) || !CanHeroUse(m_agent, event.skill)) return;
        AddSkill(event.skill);
        RefreshEmptyNotice();
    }
    void OnUnlocksReplaced() {
        if (IsHero(m_agent)) RefillList();
    }
    void OnDeckChanged(const SealedDeckChanged & event) {
        // This event brings only a seed. The count takes its standard value and all five chapters
        // are allowed, while showsAll is carried over from the previous deck.
        m_deck = {.seed = event.seed,
                  .count = SEALED_DECK_COUNT,
                  .allowsChapter = {1, 1, 1, 1, 1},
                  .showsAll = m_deck.showsAll};
        RefillList();
    }
    void OnDeckChosen(const SealedDeckChosen & event) {
        m_deck = event;
        RefillList();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref != PREF_FLAG_DECK_SHOWS_LIST) return;
        CtlBtnSetChecked(Child(CHILD_TOGGLE), !changed.value);
        RefreshView();
    }

    u32 m_agent = 0;
    SealedDeckChosen m_deck = {};  // seed 0: no sealed deck
};

}  // namespace

void GmDeckAreaProc(const FrameMsg & msg) { UiCtlInstanceProc<CDeckArea>(msg); }
void GmDeckAreaSetAgent(FrameId area, u32 agent) { CtlCall(area, &CDeckArea::SetAgent, agent); }

void CDeckArea::OnCreate(FrameParam) {
    constexpr TextId TEXT_SEALED_DECK{82871}, TEXT_ONLY_IN_OUTPOSTS{43669}, TEXT_FIXED_BAR{78941};
    constexpr u32 RELAYOUT_STYLE = FRAME_STYLE_RELAYOUT_PARENT;
    // Static, so the pointer handed to the view stays valid after this method returns.
    static const CtlViewPage VIEW = {FRAME_STYLE_NONE, UiCtlInstanceProc<CDeckView>};
    FrameSetDepth(FrameCreate(Id(), RELAYOUT_STYLE, CHILD_TOGGLE, UiCtlInstanceProc<CViewToggle>),
                  FRAME_DEPTH_ABOVE);
    CtlBtnSetChecked(Child(CHILD_TOGGLE), !PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST));
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_VIEW, UiCtlViewProc, &VIEW);
    FrameCreate(Id(), RELAYOUT_STYLE | GM_SKILL_BAR_ALWAYS_TIPS | GM_SKILL_BAR_ONE_ROW, CHILD_BAR,
                GmSkillBarProc);
    FrameCreate(Id(), RELAYOUT_STYLE | GM_SKILL_LIST_PLAIN, CHILD_LIST, GmSkillListProc);
    GmSkillListSetKind(Child(CHILD_LIST), GM_SKILL_LIST_DECK);
    // On sealed deck maps the deck is restored from the preferences. On other maps the seed stays
    // 0, and RefillList then takes the learned skills for the player. showsAll is not restored and
    // starts as false.
    if (ConstSealedDeckIsMap(MissionCliGetMapId())) {
        m_deck.seed = PrefGetValue(PREF_VALUE_SEALED_SEED);
        m_deck.count = PrefGetValue(PREF_VALUE_SEALED_COUNT);
        for (u32 i = 0; i < ArrayLength(m_deck.allowsChapter); ++i)
            m_deck.allowsChapter[i] = PrefGetFlag(PrefFlagNth(PREF_FLAG_SEALED_C0, i));
    }
    if (m_deck.seed) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_SEALED_DECK));
    // Outside outposts the bar cannot be changed, so a notice is laid over it to say why. OnSize
    // gives it the same rectangle as the bar.
    if (MissionCliGetMap() != MISSION_MAP_OUTPOST) {
        const FrameId notice =
            FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_NOTICE, UiCtlTextShyProc,
                        TextEncode(MissionCliIsChapter5Map() ? TEXT_FIXED_BAR : TEXT_ONLY_IN_OUTPOSTS));
        FrameSubclass(notice, UiCtlTipProc);
        FrameSetDepth(notice, FRAME_DEPTH_ABOVE);
        UiCtlTextShySetWatched(notice, CHILD_BAR);
    }
    HandleChild(CHILD_TOGGLE, &CDeckArea::SwitchView);
    HandleChild(CHILD_LIST, &CDeckArea::OnDragQuery);
    Listen<ProfessionsChanged>(&CDeckArea::OnProfessionsChanged);
    Listen<SkillLearned>(&CDeckArea::OnSkillLearned);
    Listen<SkillForgotten>(&CDeckArea::OnSkillForgotten);
    Listen<SkillsReplaced>(&CDeckArea::OnSkillsReplaced);
    Listen<SkillBarChanged>(&CDeckArea::OnBarChanged);
    Listen<SkillUnlocked>(&CDeckArea::OnSkillUnlocked);
    Listen<SkillUnlocksReplaced>(&CDeckArea::OnUnlocksReplaced);
    Listen<SealedDeckChanged>(&CDeckArea::OnDeckChanged);
    Listen<SealedDeckChosen>(&CDeckArea::OnDeckChosen);
    Listen<PrefMsgFlag>(&CDeckArea::OnPrefFlag);
    RefillList();
    RefreshView();
}

void CDeckArea::SetAgent(u32 agent) {
    constexpr TextId TEXT_SKILLS_OF{44160};
    if (agent == m_agent) return;
    // Must come first: it needs the old agent to find the place and the old list contents to read
    // the selection. RefillList at the end then looks up the selection of the new agent.
    RememberSelection();
    m_agent = agent;
    CtlCall(Child(CHILD_VIEW), &CDeckView::SetAgent, agent);
    GmSkillBarSetAgent(Child(CHILD_BAR), m_agent);
    const FrameId list = Child(CHILD_LIST);
    const CodedChar * name = m_agent ? CharCliAgentGetName(m_agent) : nullptr;
    GmSkillListSetAgent(list, m_agent);
    GmSkillListSetTitle(list,
                        TextEncode(TEXT_SKILLS_OF, {{TEXT_CODED1, name ? name : TextEncode(TEXT_UNKNOWN)}}));
    RefillList();
}

// The drag image has the size of the bar's icons. Bars can only be changed in outposts.
void CDeckArea::OnDragQuery(SkillDragQuery & query) {
    const Coord2f iconSize = GmSkillBarGetIconSize(Child(CHILD_BAR));
    // If the bar reports no icon size, the default size set by the requester of the drag stays in
    // force.
    if (iconSize.x > 0) query.size = iconSize;
    query.isAllowed = MissionCliGetMap() == MISSION_MAP_OUTPOST;
}

void CDeckArea::OnNotify(const FrameNotifyMsg & notify) {
    // The last chance to save the selection, since the list still exists while this notification
    // is handled.
    if (notify.childCode == CHILD_LIST && notify.Is<ChildDestroying>()) RememberSelection();
}

// --- contents of the list

// Returns the selected skill that is remembered for this character; null if there is none.
u32 * CDeckArea::FindRememberedSelection() const {
    // The result points into the context itself, so callers can both read and write the entry.
    // Index 0 belongs to the player and index 1 + i to the i-th active hero: the third hero has
    // index 3. An agent that is neither gets null, and its selection is not kept.
    GmContext * context = GmContextGet();
    if (!context) return nullptr;
    // The player's selection is followed by those of the heroes.
    if (IsPlayer(m_agent)) return &context->deckBuilderSelections[0];
    u32 cursor = 0;
    for (u32 i = 0; i < GM_MAX_COMMANDERS; ++i) {
        const ActiveHero * hero = CharCliHeroEnum(&cursor);
        if (!hero) break;
        if (hero->agent == m_agent) return &context->deckBuilderSelections[1 + i];
    }
    return nullptr;
}

// The order of the cases matters: the Chapter 5 case comes first because it applies to the player
// and heroes alike, and a sealed deck replaces the learned skills of the player only.
void CDeckArea::RefillList() {
    const FrameId list = Child(CHILD_LIST);
    const u32 * remembered = FindRememberedSelection();
    const u32 selectedSkill = remembered ? *remembered : 0;
    GmSkillListClear(list);
    if (!m_agent) {  // the list stays empty
    } else if (MissionCliIsChapter5Map()) {
        AddBarSkills();
    } else if (IsPlayer(m_agent) && m_deck.seed) {
        AddSealedDeck();
    } else if (IsPlayer(m_agent)) {
        // CharCliSkillNextLearned continues from the skill passed in and ends the loop by
        // returning 0. A skill is listed once per copy, so three copies give three entries and a
        // count of 0 gives none.
        for (u32 skill = 0; (skill = CharCliSkillNextLearned(skill));)
            for (u32 copy = 0; copy < CharCliSkillGetInventoryCount(skill); ++copy) AddSkill(skill);
    } else if (IsHero(m_agent)) {  // No hero: the agent has left the party.
        AddHeroSkills(m_agent);
    }
    RefreshEmptyNotice();
    // Selecting has to wait until the entries have been added.
    if (selectedSkill) GmSkillListSelect(list, selectedSkill);
}

void CDeckArea::AddBarSkills() {
    // Runs from the last slot to the first; the decrement in the condition gives SKILL_SLOTS - 1
    // first and ends after slot 0. Skills are added as they are on the bar, without converting
    // them for the map.
    for (u32 slot = SKILL_SLOTS; slot--;)
        if (const u32 skill = GetSkillInSlot(m_agent, slot)) GmSkillListAdd(Child(CHILD_LIST), {skill});
}

void CDeckArea::AddSealedDeck() {
    constexpr u32 MAX_SHOWN = 1000;
    TArray<u32> deck;
    u32 chapterMask = 0;
    // Bit i stands for chapter i. If only entries 0 and 2 are allowed, the mask is 1 + 4 = 5.
    for (u32 i = 0; i < SEALED_DECK_CHAPTERS; ++i) chapterMask |= (m_deck.allowsChapter[i] != 0) << i;
    // The deck is generated anew from seed, count and chapters on each refill, so these settings
    // are all that has to be kept.
    ConstSealedDeckGenerate(&deck, m_deck.seed, m_deck.count, chapterMask, CHAR_PROFESSIONS);
    const u32 primary = CharCliAgentGetProfessionPrimary(m_agent),
              secondary = CharCliAgentGetProfessionSecondary(m_agent);
    // Decks of more than 1000 cards are filtered by profession even when showsAll is set.
    const bool showsAll = m_deck.showsAll && deck.Count() <= MAX_SHOWN;
    for (const u32 skill : deck) {
        if (!skill) continue;
        const ConstSkill & skillData = ConstSkillGet(skill);
        // Elite skills are usable only from the primary profession, so those of the secondary are
        // left out.
        const bool isFromSecondary = skillData.profession == secondary && !(skillData.flags & SKILL_ELITE);
        if (showsAll || !skillData.profession || skillData.profession == primary || isFromSecondary)
            AddSkill(skill);
    }
}

void CDeckArea::AddHeroSkills(u32 agent) {
    // Starts at 1 because 0 means "no skill".
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (AcctCliIsSkillUnlocked(skill) && CanHeroUse(agent, skill)) AddSkill(skill);
}

void CDeckArea::RefreshEmptyNotice() {
    constexpr TextId TEXT_NO_SKILLS{43670};
    const bool isEmpty = GmSkillListIsEmpty(Child(CHILD_LIST));
    const FrameId notice = Child(CHILD_NO_SKILLS);
    // Nothing to do if an empty list already has its notice, or a filled one has none. This lets
    // callers run the method after every change without creating the notice twice.
    if (isEmpty == (notice != FRAME_NONE)) return;
    if (isEmpty) {
        const FrameId newNotice = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE,
                                              CHILD_NO_SKILLS, CtlTextProc, TextEncode(TEXT_NO_SKILLS));
        FrameSubclass(newNotice, UiCtlTipProc);
        FrameSetDepth(newNotice, FRAME_DEPTH_ABOVE);
    } else {
        FrameDestroy(notice);
    }
    RefreshView();
}

void CDeckArea::RefreshView() {
    const bool showsList = PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST);
    FrameShow(Child(CHILD_VIEW), !showsList);
    for (const u32 child : {CHILD_BAR, CHILD_NOTICE, CHILD_NO_SKILLS})
        if (Child(child)) FrameShow(Child(child), showsList);
    // The notice takes the place of the list, so the two are not shown together.
    FrameShow(Child(CHILD_LIST), showsList && !Child(CHILD_NO_SKILLS));
    // Both views place the button differently, so OnSize has to run again.
    FrameInvalidateLayout(Id());
}

// Layout: with the list, the bar is at the bottom, the button above it, and the list on top. Without the list, the
// button is at the bottom and the descriptions above it.
void CDeckArea::OnSize(const FrameMsgSize & msg) {
    constexpr f32 VIEW_SPACING = 6, LIST_SPACING = 2;
    const FrameId toggle = Child(CHILD_TOGGLE);
    const Coord2f size = msg.size, buttonSize = FrameCalcSize(toggle);
    const auto placeChild = [&](u32 child, f32 y, f32 height) {
        // Skips children that do not exist at the moment and keeps the height at 1 or more when
        // the area is too small.
        if (Child(child)) FrameSetRect(Child(child), {0, y}, {size.x, std::max(height, 1.0f)});
    };
    if (!PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST)) {
        FrameSetRect(toggle, {(size.x - buttonSize.x) / 2, size.y - buttonSize.y}, buttonSize);
        return placeChild(CHILD_VIEW, 0, size.y - buttonSize.y - VIEW_SPACING);
    }
    // The bar is offered at most half the height, to leave room for the list. In an area of 300 x
    // 400 with a bar 40 high, the button sits at y = 40, and the list starts at 40 + 12 + 2 = 54
    // and is 346 high.
    const Coord2f barSize = FrameCalcSize(Child(CHILD_BAR), {size.x, size.y / 2});
    const f32 barLeft = (size.x - barSize.x) / 2, listBottom = barSize.y + buttonSize.y + LIST_SPACING;
    for (const u32 child : {CHILD_BAR, CHILD_NOTICE})
        if (Child(child)) FrameSetRect(Child(child), {barLeft, 0}, barSize);
    FrameSetRect(toggle, {(size.x - buttonSize.x) / 2, barSize.y}, buttonSize);
    placeChild(CHILD_LIST, listBottom, size.y - listBottom);
    placeChild(CHILD_NO_SKILLS, listBottom, size.y - listBottom);
}
