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
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskillneeds.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/skilllist/skilllistart.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

bool IsHero(u32 agent) { return CharCliHeroGetByAgent(agent); }
bool IsOwn(u32 agent) { return agent && agent == CharCliAgentGetControlled(); }

bool MayHeroUse(u32 agent, u32 skill) {
    const u32 profession = ConstSkillGet(skill).profession;
    const bool isOfHis = !profession || profession == CharCliAgentGetProfessionPrimary(agent) ||
                         profession == CharCliAgentGetProfessionSecondary(agent);
    return isOfHis && ConstSkillIsForHeroes(skill);
}

u32 SkillAt(u32 agent, u32 slot) {
    u32 skill = 0, copy = 0;
    if (agent) CharCliSkillGetHotKey(agent, slot, &skill, &copy);
    return skill;
}

// --- the bar in words -----------------------------------------------------------------------------------------

class CDeckView final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) Show();
    }

private:
    static constexpr u32 CHILD_TEXT = SKILL_SLOTS;  // 0 to 7: the icons

    void OnCreate(FrameParam) override {
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
            FrameCreate(Id(), FRAME_STYLE_SIZED, slot, GmSkillImageProc);
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT + slot, CtlTextMlProc);
        }
        Listen<AttribChanged>(&CDeckView::OnChanged<AttribChanged>);
        Listen<SkillBarChanged>(&CDeckView::OnChanged<SkillBarChanged>);
        Listen<TitleChanged>(&CDeckView::Show);
        Listen<PrefMsgFlag>(&CDeckView::OnFlag);
        Show();
    }
    template <class Event>
    void OnChanged(const Event & event) {
        if (event.agent == m_agent) Show();
    }
    void OnFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_CONCISE_SKILLS) Show();
    }
    void OnNotify(const FrameNotifyMsg & notify) override {  // the text of an empty place leads to the list
        constexpr u32 LINK_TO_LIST = 1;
        const auto * clicked = notify.As<LinkClicked>();
        if (clicked && clicked->link == LINK_TO_LIST) PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, true);
    }
    void Show();
    const CodedChar * Describe(u32 skill) const;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, Place(msg.limit.x, false)}; }
    void OnSize(const FrameMsgSize & msg) override { Place(msg.size.x, true, msg.size.y); }
    f32 Place(f32 width, bool moves, f32 top = 0);

    u32 m_agent = 0;
};

void CDeckView::Show() {
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const u32 skill = SkillAt(m_agent, slot);
        GmSkillImageSetAgent(Child(slot), m_agent);
        GmSkillImageSetSkill(Child(slot), skill);
        CtlTextMlSetCodedText(Child(CHILD_TEXT + slot), Describe(skill));
    }
    FrameRelayout(Id());
}

const CodedChar * CDeckView::Describe(u32 skill) const {
    constexpr TextId TEXT_LINE{58889};  // %str1% its name, %str2% what it does
    constexpr TextId TEXT_EMPTY_PLACE{58888}, TEXT_EMPTY_FIXED{78940};
    if (!skill) return TextEncode(MissionCliIsChapter5Map() ? TEXT_EMPTY_FIXED : TEXT_EMPTY_PLACE);
    const CodedChar * text = m_agent ? GmSkillGetDescriptionAtRank(skill, GmSkillGetRank(skill, m_agent))
                                     : GmSkillGetDescriptionFull(skill);
    return TextEncode(TEXT_LINE,
                      {{TEXT_CODED1, TextEncode(ConstSkillGet(skill).nameText)}, {TEXT_CODED2, text}});
}

f32 CDeckView::Place(f32 width, bool moves, f32 top) {
    const f32 line = FrameGetFontHeight(Id()), icon = 3 * line + 4, gap = line / 4;
    f32 used = 0;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const FrameId text = Child(CHILD_TEXT + slot);
        const f32 textWidth = std::max(width - icon - gap, 1.0f),
                  height = FrameCalcSize(text, {textWidth, 0}).y;
        if (slot) used += line;
        if (moves) {
            FrameSetRect(Child(slot), {0, top - used - icon}, {icon, icon});
            FrameSetRect(text, {icon + gap, top - used - height}, {textWidth, height});
        }
        used += std::max(icon, height);
    }
    return used;
}

// --- the button between the views -------------------------------------------------------------------------------

class CToggle final : public GmBareBtn {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        GmBareBtn::OnClass(query);
        *query.styles |= CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS;
    }
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {64, 12};
        SkipBase();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 SINKS = 5, HEIGHT = 16;
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        const u32 cell = 2 * CtlBtnIsChecked(Id()) + FrameHasMouseFocus(Id());
        s_art.Draw(Id(), {0, -SINKS, draw.size.x, HEIGHT - SINKS}, cell, FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_art{SKILL_ART_DECK_TOGGLE};
};

// --- both views ---------------------------------------------------------------------------------------------------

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

    void Toggle() { PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, !PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST)); }
    void AllowDrag(SkillDragQuery & ask);

    // The list
    void Fill();
    void FillDeck();
    void FillBar();
    void FillOfHero(u32 agent);
    void Add(u32 skill) { GmSkillListAdd(Child(CHILD_LIST), {GmSkillToMapVersion(skill)}); }
    void ShowWhetherEmpty();
    void ShowView();
    u32 * Remembered() const;

    void Remember() {
        if (u32 * remembered = Remembered()) *remembered = GmSkillListGetSelection(Child(CHILD_LIST)).skill;
    }

    // What happens
    void OnProfessions(const ProfessionsChanged & event) {
        if (event.agent == m_agent && IsHero(m_agent)) Fill();
    }
    void OnLearned(const SkillLearned & event) {
        if (!IsOwn(m_agent)) return;
        Add(event.skill);
        ShowWhetherEmpty();
    }
    void OnForgotten(const SkillForgotten & event) {
        if (!IsOwn(m_agent)) return;
        GmSkillListRemove(Child(CHILD_LIST), GmSkillToMapVersion(event.skill));
        ShowWhetherEmpty();
    }
    void OnBar(const SkillBarChanged & event) {
        if (event.agent == m_agent && MissionCliIsChapter5Map()) Fill();
    }
    void OnReplaced() {
        if (IsOwn(m_agent)) Fill();
    }
    void OnUnlocked(const SkillUnlocked & event) {
        if (!IsHero(m_agent) || !MayHeroUse(m_agent, event.skill)) return;
        Add(event.skill);
        ShowWhetherEmpty();
    }
    void OnUnlocks() {
        if (IsHero(m_agent)) Fill();
    }
    void OnNewDeck(const SealedDeckChanged & event) {
        m_deck = {event.seed, SEALED_DECK_COUNT, {1, 1, 1, 1, 1}, m_deck.showsAll};
        Fill();
    }
    void OnDeck(const SealedDeckChosen & event) {
        m_deck = event;
        Fill();
    }
    void OnFlag(const PrefMsgFlag & changed) {
        if (changed.pref != PREF_FLAG_DECK_SHOWS_LIST) return;
        CtlBtnSetChecked(Child(CHILD_TOGGLE), !changed.value);
        ShowView();
    }

    u32 m_agent = 0;
    SealedDeckChosen m_deck = {};  // seed 0: none
};

}  // namespace

void GmDeckAreaProc(const FrameMsg & msg) { UiCtlInstanceProc<CDeckArea>(msg); }
void GmDeckAreaSetAgent(FrameId area, u32 agent) { CtlCall(area, &CDeckArea::SetAgent, agent); }

void CDeckArea::OnCreate(FrameParam) {
    constexpr TextId TEXT_DECK{82871}, TEXT_NOT_HERE{43669}, TEXT_FIXED{78941};
    constexpr u32 LAID = FRAME_STYLE_RELAYOUT_PARENT;
    static const CtlViewPage VIEW = {0, UiCtlInstanceProc<CDeckView>};
    FrameSetDepth(FrameCreate(Id(), LAID, CHILD_TOGGLE, UiCtlInstanceProc<CToggle>), 1);
    CtlBtnSetChecked(Child(CHILD_TOGGLE), !PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST));
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_VIEW, UiCtlViewProc, &VIEW);
    FrameCreate(Id(), LAID | GM_SKILL_BAR_ALWAYS_TIPS | GM_SKILL_BAR_ONE_ROW, CHILD_BAR, GmSkillBarProc);
    FrameCreate(Id(), LAID | GM_SKILL_LIST_PLAIN, CHILD_LIST, GmSkillListProc);
    GmSkillListSetKind(Child(CHILD_LIST), GM_SKILL_LIST_DECK);
    if (ConstSealedDeckIsMap(MissionCliGetMapId())) {
        m_deck.seed = PrefGetValue(PREF_VALUE_SEALED_SEED);
        m_deck.count = PrefGetValue(PREF_VALUE_SEALED_COUNT);
        for (u32 i = 0; i < ArrayLength(m_deck.choices); ++i)
            m_deck.choices[i] = PrefGetFlag(PrefFlagNth(PREF_FLAG_SEALED_C0, i));
    }
    if (m_deck.seed) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_DECK));
    if (MissionCliGetMap() != MISSION_MAP_OUTPOST) {
        const FrameId notice =
            FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_NOTICE, UiCtlTextShyProc,
                        TextEncode(MissionCliIsChapter5Map() ? TEXT_FIXED : TEXT_NOT_HERE));
        FrameSubclass(notice, UiCtlTipProc);
        FrameSetDepth(notice, 1);
        UiCtlTextShySetWatched(notice, CHILD_BAR);
    }
    HandleChild(CHILD_TOGGLE, &CDeckArea::Toggle);
    HandleChild(CHILD_LIST, &CDeckArea::AllowDrag);
    Listen<ProfessionsChanged>(&CDeckArea::OnProfessions);
    Listen<SkillLearned>(&CDeckArea::OnLearned);
    Listen<SkillForgotten>(&CDeckArea::OnForgotten);
    Listen<SkillsReplaced>(&CDeckArea::OnReplaced);
    Listen<SkillBarChanged>(&CDeckArea::OnBar);
    Listen<SkillUnlocked>(&CDeckArea::OnUnlocked);
    Listen<SkillUnlocksReplaced>(&CDeckArea::OnUnlocks);
    Listen<SealedDeckChanged>(&CDeckArea::OnNewDeck);
    Listen<SealedDeckChosen>(&CDeckArea::OnDeck);
    Listen<PrefMsgFlag>(&CDeckArea::OnFlag);
    Fill();
    ShowView();
}

void CDeckArea::SetAgent(u32 agent) {
    constexpr TextId TEXT_SKILLS_OF{44160};
    if (agent == m_agent) return;
    Remember();
    m_agent = agent;
    CtlCall(Child(CHILD_VIEW), &CDeckView::SetAgent, agent);
    GmSkillBarSetAgent(Child(CHILD_BAR), m_agent);
    const FrameId list = Child(CHILD_LIST);
    const CodedChar * name = m_agent ? CharCliAgentGetName(m_agent) : nullptr;
    GmSkillListSetAgent(list, m_agent);
    GmSkillListSetTitle(list,
                        TextEncode(TEXT_SKILLS_OF, {{TEXT_CODED1, name ? name : TextEncode(TEXT_UNKNOWN)}}));
    Fill();
}

// As large as on the bar; and nothing leaves the list where bars are fixed.
void CDeckArea::AllowDrag(SkillDragQuery & ask) {
    const Coord2f icon = GmSkillBarGetIconSize(Child(CHILD_BAR));
    if (icon.x > 0) ask.size = icon;
    ask.isAllowed = MissionCliGetMap() == MISSION_MAP_OUTPOST;
}

void CDeckArea::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode == CHILD_LIST && notify.Is<ChildDestroying>()) Remember();
}

// --- what the list offers -------------------------------------------------------------------------------------------

u32 * CDeckArea::Remembered() const {  // what was chosen last for this character
    GmContext * context = GmContextGet();
    if (!context) return nullptr;
    if (IsOwn(m_agent)) return &context->deckBuilderSelections[0];
    u32 cursor = 0;
    for (u32 i = 0; i < GM_HEROES; ++i) {
        const ActiveHero * hero = CharCliHeroEnum(&cursor);
        if (!hero) break;
        if (hero->agent == m_agent) return &context->deckBuilderSelections[1 + i];
    }
    return nullptr;
}

void CDeckArea::Fill() {
    const FrameId list = Child(CHILD_LIST);
    const u32 * remembered = Remembered();
    const u32 selected = remembered ? *remembered : 0;
    GmSkillListClear(list);
    if (!m_agent) {
    } else if (MissionCliIsChapter5Map()) {
        FillBar();
    } else if (IsOwn(m_agent) && m_deck.seed) {
        FillDeck();
    } else if (IsOwn(m_agent)) {
        for (u32 skill = 0; (skill = CharCliSkillNextLearned(skill));)
            for (u32 copy = 0; copy < CharCliSkillGetInventoryCount(skill); ++copy) Add(skill);
    } else if (IsHero(m_agent)) {  // else he has left the party
        FillOfHero(m_agent);
    }
    ShowWhetherEmpty();
    if (selected) GmSkillListSelect(list, selected);
}

void CDeckArea::FillBar() {
    for (u32 slot = SKILL_SLOTS; slot--;)
        if (const u32 skill = SkillAt(m_agent, slot)) GmSkillListAdd(Child(CHILD_LIST), {skill});
}

void CDeckArea::FillDeck() {
    constexpr u32 MOST = 1000;
    TArray<u32> deck;
    u32 choices = 0;
    for (u32 i = 0; i < SEALED_DECK_CHAPTERS; ++i) choices |= (m_deck.choices[i] != 0) << i;
    ConstSealedDeckGenerate(&deck, m_deck.seed, m_deck.count, choices, CHAR_PROFESSIONS);
    const u32 primary = CharCliAgentGetProfessionPrimary(m_agent),
              secondary = CharCliAgentGetProfessionSecondary(m_agent);
    const bool showsAll = m_deck.showsAll && deck.Count() <= MOST;
    for (const u32 skill : deck) {
        if (!skill) continue;
        const ConstSkill & row = ConstSkillGet(skill);
        const bool isSecond = row.profession == secondary && !(row.flags & SKILL_ELITE);
        if (showsAll || !row.profession || row.profession == primary || isSecond) Add(skill);
    }
}

void CDeckArea::FillOfHero(u32 agent) {
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (AcctCliIsSkillUnlocked(skill) && MayHeroUse(agent, skill)) Add(skill);
}

void CDeckArea::ShowWhetherEmpty() {
    constexpr TextId TEXT_NO_SKILLS{43670};
    const bool isEmpty = GmSkillListIsEmpty(Child(CHILD_LIST));
    const FrameId text = Child(CHILD_NO_SKILLS);
    if (isEmpty == (text != FRAME_NONE)) return;
    if (isEmpty) {
        const FrameId made = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_NO_SKILLS,
                                         CtlTextProc, TextEncode(TEXT_NO_SKILLS));
        FrameSubclass(made, UiCtlTipProc);
        FrameSetDepth(made, 1);
    } else {
        FrameDestroy(text);
    }
    ShowView();
}

void CDeckArea::ShowView() {
    const bool showsList = PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST);
    FrameShow(Child(CHILD_VIEW), !showsList);
    for (const u32 child : {CHILD_BAR, CHILD_NOTICE, CHILD_NO_SKILLS})
        if (Child(child)) FrameShow(Child(child), showsList);
    FrameShow(Child(CHILD_LIST), showsList && !Child(CHILD_NO_SKILLS));
    FrameInvalidateLayout(Id());
}

// The bar at the lower edge with the list above it; or the button on top, and the words below.
void CDeckArea::OnSize(const FrameMsgSize & msg) {
    const FrameId toggle = Child(CHILD_TOGGLE);
    const Coord2f size = msg.size, button = FrameCalcSize(toggle, {0, 0});
    const auto place = [&](u32 child, f32 y, f32 height) {
        if (Child(child)) FrameSetRect(Child(child), {0, y}, {size.x, std::max(height, 1.0f)});
    };
    if (!PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST)) {
        FrameSetRect(toggle, {(size.x - button.x) / 2, size.y - button.y}, button);
        return place(CHILD_VIEW, 0, size.y - button.y - 6);
    }
    const Coord2f bar = FrameCalcSize(Child(CHILD_BAR), {size.x, size.y / 2});
    const f32 left = (size.x - bar.x) / 2, above = bar.y + button.y + 2;
    for (const u32 child : {CHILD_BAR, CHILD_NOTICE})
        if (Child(child)) FrameSetRect(Child(child), {left, 0}, bar);
    FrameSetRect(toggle, {(size.x - button.x) / 2, bar.y}, button);
    place(CHILD_LIST, above, size.y - above);
    place(CHILD_NO_SKILLS, above, size.y - above);
}
