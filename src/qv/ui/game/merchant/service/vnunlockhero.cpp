// Unlocks heroes for all characters of the account, for reward points.
#include "base/rtl/owner.h"
#include "engine/agent/agrecord.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/service/vnunlock.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/game/panels/gmdoll.h"
#include <algorithm>
#include <map>

namespace {

u32 GetCostColor(const HeroOffer & offer) {
    if (offer.isUnlocked) return UI_GREY;
    return CharCliStatGet(CHAR_STAT_REWARD_POINTS) < ConstHeroGet(offer.hero).cost ? UI_RED : UI_OFF_WHITE;
}

class CHeroRow final : public GmRow {
public:
    void ShowOffer(const HeroOffer & offer) {
        constexpr TextId TEXT_HERO{56262}, TEXT_UNLOCKED{1076};  // %str1%, %str2%
        const ConstHero & heroData = ConstHeroGet(offer.hero);
        CtlTextSetCodedText(
            Child(CHILD_NAME),
            TextEncode(TEXT_HERO, {{TEXT_CODED1, TextEncode(heroData.nameText)},
                                   {TEXT_CODED2, TextEncode(ConstCharGetProfessionName(offer.profession))}}));
        CtlTextSetCodedText(Child(CHILD_COST), offer.isUnlocked
                                                   ? TextEncode(TEXT_UNLOCKED)
                                                   : TextEncode(TEXT_NUMBER, {{TEXT_NUM1, heroData.cost}}));
        CtlTextSetColor(Child(CHILD_COST), GetCostColor(offer));
    }

private:
    enum : u32 {
        CHILD_NAME,
        CHILD_COST,
    };

    void OnCreate(FrameParam param) override {
        constexpr u32 STYLES = CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE;
        GmRow::OnCreate(param);
        FrameCreate(Id(), STYLES, CHILD_NAME, CtlTextProc);
        FrameCreate(Id(), STYLES | CTLTEXT_STYLE_RIGHT | FRAME_STYLE_RELAYOUT_PARENT, CHILD_COST,
                    CtlTextProc);
    }
    void OnSelected(bool isSelected) override {
        CtlTextSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {msg.limit.x, 2 * FrameGetFontHeight(Id()) + 6};
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 PADDING = 6;
        const f32 costWidth = FrameCalcSize(Child(CHILD_COST)).x;
        FrameSetRect(Child(CHILD_COST), {msg.size.x - costWidth - PADDING, 0}, {costWidth, msg.size.y});
        FrameSetRect(Child(CHILD_NAME), {PADDING, 0},
                     {std::max(msg.size.x - costWidth - 3 * PADDING, 1.0f), msg.size.y});
    }
};

class CUnlockHero final : public VnTab {
    enum : u32 {
        CHILD_HELP,
        CHILD_POINTS,
        CHILD_COST,
        CHILD_HEROES,
        CHILD_UNLOCK,
        CHILD_EXIT,
        CHILD_DOLL,
        CHILD_NAME,
        CHILD_PROFESSION,
        CHILD_STORY,
    };

public:
    CUnlockHero() : VnTab(SERVICE_UNLOCK_HERO) {}

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnHeroesOffered(const ServiceHeroes & heroes);
    void OnUnlockClicked();
    void OnSuccess() override { m_offers[m_requestedHero].isUnlocked = true; }
    void OnRequestAnswered() override {
        m_requestedHero = 0;
        Refresh();
    }
    void OnNotify(const FrameNotifyMsg & notify) override;
    void SelectHero(u32 hero);
    void Refresh();
    void ShowCost();

    std::map<u32, HeroOffer> m_offers;
    u32 m_selectedHero = 0;
    u32 m_requestedHero = 0;
    bool m_hasSpaceForDetails = true;
};

void CUnlockHero::OnCreate(FrameParam param) {
    constexpr FrameFormBits TOP_FULL_WIDTH = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT;
    constexpr FrameFormBits BOTTOM_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM,
                            BOTTOM_FULL_WIDTH = BOTTOM_RIGHT | FRAME_FORM_LEFT;
    constexpr FrameFormBits BOTTOM_LEFT = FRAME_FORM_LEFT | FRAME_FORM_BOTTOM;
    constexpr Coord2u FORM_SIZE = {376, 456};
    static constexpr FrameFormControl FORM[] = {// child, x, y, width, height, anchored edges
                                                {CHILD_HELP, 4, 2, 368, 40, TOP_FULL_WIDTH},
                                                {CHILD_POINTS, 4, 44, 368, 20, TOP_FULL_WIDTH},
                                                {CHILD_DOLL, 0, 250, 120, 146, BOTTOM_LEFT},
                                                {CHILD_NAME, 128, 250, 244, 26, BOTTOM_FULL_WIDTH},
                                                {CHILD_PROFESSION, 128, 276, 244, 24, BOTTOM_FULL_WIDTH},
                                                {CHILD_STORY, 128, 302, 246, 94, BOTTOM_FULL_WIDTH},
                                                {CHILD_COST, 4, 402, 368, 18, BOTTOM_FULL_WIDTH},
                                                {CHILD_UNLOCK, 170, 426, 104, 28, BOTTOM_RIGHT},
                                                {CHILD_EXIT, 280, 426, 94, 28, BOTTOM_RIGHT}};
    static constexpr CtlViewPage ROWS = {CTLFRAMELIST_STYLE_KEEP_SELECTION | CTLFRAMELIST_STYLE_AUTO_SELECT,
                                         CtlFrameListSelProc};
    static constexpr CtlViewPage STORY = {FRAME_STYLE_NONE, CtlTextMlProc};
    static constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_HELP, nullptr, CtlTextMlProc, TextId{54517}},
        {CHILD_POINTS, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_RIGHT},
        {CHILD_COST, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_RIGHT},
        {CHILD_UNLOCK, nullptr, UiCtlBtnProc, TextId{35046}, CTLBTN_STYLE_PLAIN},
        {CHILD_EXIT, nullptr, UiCtlBtnProc, TextId{967}, CTLBTN_STYLE_PLAIN},
        {CHILD_DOLL, nullptr, GmDollProc, TEXT_EMPTY, DOLL_STYLE_SAME_HEIGHT},
        {CHILD_NAME, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_CENTRE},
        {CHILD_PROFESSION, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_CENTRE},
        {.code = CHILD_STORY,
         .name = nullptr,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &STORY},
        {.code = CHILD_HEROES,
         .name = nullptr,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &ROWS}};
    VnTab::OnCreate(param);
    if (!CreateChildren(CHILDREN)) return;
    FrameSetFormFromTable(Id(), u"VnUnlockHero", FORM_SIZE, static_cast<u32>(std::size(FORM)), FORM);
    FrameSubclass(Child(CHILD_HEROES), UiCtlPanelSkinProc);
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
    FrameSetTextStyle(Child(CHILD_PROFESSION), CONST_STYLE_HEADER_1);
    CtlTextSetColor(Child(CHILD_POINTS), UI_CREAM);
    GmDollSetCamera(Child(CHILD_DOLL), DOLL_TURNS_WITH_CURSOR, DOLL_VIEW_BODY);
    Listen<ServiceHeroes>(&CUnlockHero::OnHeroesOffered);
    Listen<StatChanged>(&CUnlockHero::Refresh);
    Refresh();
}

void CUnlockHero::OnSize(const FrameMsgSize & msg) {
    constexpr f32 TOP_HEIGHT = 68, BOTTOM_HEIGHT = 60, DETAILS_HEIGHT = 146, GAP = 4;
    const f32 height = msg.size.y - TOP_HEIGHT - BOTTOM_HEIGHT;
    m_hasSpaceForDetails = DETAILS_HEIGHT <= height / 2;
    const f32 listHeight = m_hasSpaceForDetails ? height - DETAILS_HEIGHT - GAP : height;
    FrameSetRect(Child(CHILD_HEROES), {0, msg.size.y - TOP_HEIGHT - listHeight},
                 {msg.size.x, std::max(listHeight, 1.0f)});
    ShowCost();
}

void CUnlockHero::OnHeroesOffered(const ServiceHeroes & heroes) {
    if (heroes.service != SERVICE_UNLOCK_HERO) return;
    for (u32 i = 0; i < heroes.count; ++i) {
        const u32 hero = heroes.heroes[i].hero;
        m_offers[hero] = heroes.heroes[i];
        if (!CtlFrameListGetItemFrameId(Child(CHILD_HEROES), hero))
            CtlFrameListAddItem(Child(CHILD_HEROES), FRAME_STYLE_NONE, hero, UiCtlInstanceProc<CHeroRow>);
    }
    Refresh();
}

void CUnlockHero::Refresh() {
    for (const auto & [hero, offer] : m_offers)
        if (const FrameId row = CtlFrameListGetItemFrameId(Child(CHILD_HEROES), hero))
            CtlCall(row, &CHeroRow::ShowOffer, offer);
    CtlTextSetCodedText(Child(CHILD_POINTS), VnUnlockGetPointsText());
    ShowCost();
}

void CUnlockHero::ShowCost() {
    constexpr TextId TEXT_COST{54516}, TEXT_IS_UNLOCKED{54559};
    const auto foundOffer = m_offers.find(m_selectedHero);
    const bool isOffered = foundOffer != m_offers.end();
    FrameShow(Child(CHILD_COST), isOffered);
    for (const u32 child : {CHILD_DOLL, CHILD_NAME, CHILD_PROFESSION, CHILD_STORY})
        FrameShow(Child(child), isOffered && m_hasSpaceForDetails);
    const u32 cost = isOffered ? ConstHeroGet(m_selectedHero).cost : 0;
    FrameEnable(Child(CHILD_UNLOCK), isOffered && !m_requestedHero && !foundOffer->second.isUnlocked &&
                                         CharCliStatGet(CHAR_STAT_REWARD_POINTS) >= cost);
    if (!isOffered) return;
    const HeroOffer & heroOffer = foundOffer->second;
    CtlTextSetCodedText(
        Child(CHILD_COST),
        heroOffer.isUnlocked
            ? TextEncode(TEXT_IS_UNLOCKED, {{TEXT_CODED1, TextEncode(ConstHeroGet(m_selectedHero).nameText)}})
            : TextEncode(TEXT_COST, {{TEXT_NUM1, cost}}));
    CtlTextSetColor(Child(CHILD_COST), GetCostColor(heroOffer));
}

void CUnlockHero::SelectHero(u32 hero) {
    m_selectedHero = hero;
    if (const auto foundOffer = m_offers.find(hero); foundOffer != m_offers.end()) {
        const HeroOffer & heroOffer = foundOffer->second;
        const ConstHero & heroData = ConstHeroGet(hero);
        const auto & [modelFile, dyeOrClass] = heroOffer.model;  // without a file: a character class
        // At the origin. The model and its scale are not needed.
        const HandleOwner<HComposite> body(
            modelFile ? CpsCreateMonster(modelFile, dyeOrClass, {})
                      : CpsCreateMonsterById(NO_AGENT, dyeOrClass, {}, nullptr, nullptr));
        GmDollSetComposite(Child(CHILD_DOLL), body);
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(heroData.nameText));
        CtlTextSetCodedText(Child(CHILD_PROFESSION),
                            TextEncode(ConstCharGetProfessionName(heroOffer.profession)));
        UiCtlViewSetText(Child(CHILD_STORY), TextEncode(heroData.descriptionText));
    }
    ShowCost();
}

void CUnlockHero::OnUnlockClicked() {
    if (!m_selectedHero || m_requestedHero || !CharCliSendDialog(SERVICE_ANSWER_UNLOCK_HERO | m_selectedHero))
        return;
    TrackRequest();
    m_requestedHero = m_selectedHero;
    ShowCost();
}

void CUnlockHero::OnNotify(const FrameNotifyMsg & notify) {
    if (FrameIsDestroying(Id())) return;
    if (notify.childCode == CHILD_UNLOCK && notify.Is<BtnClicked>()) return OnUnlockClicked();
    if (notify.childCode == CHILD_EXIT && notify.Is<BtnClicked>()) return CloseVendor();
    if (notify.childCode != CHILD_HEROES) return;
    if (const auto * selected = notify.As<ListSelected>()) return SelectHero(selected->item);
    if (notify.Is<ListDeselected>()) return SelectHero(0);
    if (notify.Is<ListActivated>()) CtlBtnClick(Child(CHILD_UNLOCK));
}

}  // namespace

void VnUnlockHeroProc(const FrameMsg & msg) { UiCtlInstanceProc<CUnlockHero>(msg); }
