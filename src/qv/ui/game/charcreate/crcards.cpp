// Pages with cards: chapter, profession and sex.
#include "engine/controls/ctltext.h"
#include "engine/text/text.h"
#include "qv/account/acctcli.h"
#include "qv/const/constmission.h"
#include "qv/const/constpregame.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/char/uicharmodel.h"
#include "qv/ui/char/uichportrait.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllink.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <vector>

namespace {

constexpr u32 CHILD_CARDS = 0;
constexpr u32 FIRST_CHAPTER = 1;

class CCardPage : public UiCtlInstance {
protected:
    void OnCreate(FrameParam createParam) override {
        if (!VERIFY(createParam)) return;
        m_context = const_cast<CrContext *>(createParam.As<CrContext>());
        FrameIgnoreMouse(Id());
        HandleChild(CHILD_CARDS, &CCardPage::OnCardChosen);
        CreateCards();
    }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown && Child(CHILD_CARDS)) UiCardSelectFadeIn(Child(CHILD_CARDS));
    }
    void OnCardChosen(const CardChosen & chosen) {
        ApplySelectedCard(chosen.card);
        if (chosen.isDoubleClick && !IsDestroyed()) Notify(PageDone{});
    }
    void BeginCards(const UiCardSelectParams & params) {
        DestroyChild(CHILD_CARDS);
        m_cardCount = 0;
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CARDS, UiCardSelectProc, &params, u"Cards");
        FrameSetDepth(Child(CHILD_CARDS), FRAME_DEPTH_BELOW);
        FrameSetTextStyle(Child(CHILD_CARDS), CONST_STYLE_BANNER_SUB);
    }
    struct CardOptions {
        bool isEnabled = true, isLabelVertical = false;
    };
    void AddCard(const SkinArt & art, TextId label, const CardOptions & options) {
        UiCardSelectAddImage(Child(CHILD_CARDS), options.isEnabled, art.file);
        UiCardSelectSetLabel(Child(CHILD_CARDS), m_cardCount++, TextEncode(label), options.isLabelVertical);
    }
    virtual void CreateCards() = 0;
    virtual void ApplySelectedCard(u32 card) = 0;

    CrContext * m_context = nullptr;
    u32 m_cardCount = 0;
};

// --- chapters

// Shown when the player selects a chapter that the account does not own.
class CChapterOffer final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_SITE,
        CHILD_OK,
    };

    void OnCreate(FrameParam art) override {
        static constexpr u32 LINK_SITE = 11;
        const UiChild CHILDREN[] = {
            {CHILD_TEXT, u"ComingSoon", CtlTextProc, TextId{181}, CTLTEXT_STYLE_CENTRE},
            {.code = CHILD_SITE, .name = u"Url", .proc = UiCtlUrlProc, .param = &LINK_SITE},
            {CHILD_OK, u"Ok", UiCtlBtnProc, TEXT_OK,
             CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT | CTLBTN_STYLE_CANCEL},
        };
        if (!VERIFY(art.Is<SkinArt>())) return;
        m_art = *art.As<SkinArt>();
        HandleChild(CHILD_OK, &CChapterOffer::CloseOffer);
        CreateChildren(CHILDREN, u"CharCreate-AdDravelin");
        CtlTextSetColor(Child(CHILD_TEXT), UI_WHITE);
        for (const u32 text : {CHILD_TEXT, CHILD_SITE}) FrameSetTextStyle(Child(text), CONST_STYLE_HEADER_2);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 PADDING = 12;
        const f32 artSize = draw.size.y - 2 * PADDING;
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
        if (draw.Has(FRAME_LAYER_FACE))
            UiArtDraw(Id(), {PADDING, PADDING, PADDING + artSize, PADDING + artSize}, m_art,
                      FRAME_LAYER_FACE);
    }
    void CloseOffer() { FrameDestroy(Id()); }

    SkinArt m_art = PREGAME_CHAPTER_CARDS[0];
};

class CChapterPage final : public CCardPage {
    static constexpr u32 CHILD_OFFER = 1;

    void OnCreate(FrameParam createParam) override {
        CCardPage::OnCreate(createParam);
        Listen<AccountChanged>(&CChapterPage::CreateCards);
        HandleChild(CHILD_CARDS, &CChapterPage::ShowOffer);
    }
    void CreateCards() override {
        static constexpr UiCardSelectParams CARD_PARAMS = {
            .cardSize = {0.5f, 0.5f}, .trackEndZ = 0, .trackCentreZ = 0.5f, .visibleCards = 5};
        const u32 ownedMask = m_context->IsPvp() ? MissionCliGetPvpChapters() : MissionCliGetPvmChapters();
        BeginCards(CARD_PARAMS);
        u32 newestOwnedChapter = 0;
        for (u32 chapter = 1; chapter <= ArrayLength(PREGAME_CHAPTER_CARDS); ++chapter) {
            const bool isOwned = (ownedMask >> chapter & 1) != 0;
            AddCard(PREGAME_CHAPTER_CARDS[chapter - 1], ConstChapterGetCampaignName(chapter),
                    {.isEnabled = isOwned});
            if (isOwned) newestOwnedChapter = chapter;
        }
        if (!newestOwnedChapter) return;
        UiCardSelectSelect(Child(CHILD_CARDS), newestOwnedChapter - 1);
        m_context->SetChapter(newestOwnedChapter);
    }
    void ApplySelectedCard(u32 card) override { m_context->SetChapter(card + 1); }
    void ShowOffer(const CardRefused & refused) {
        DestroyChild(CHILD_OFFER);
        FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_OFFER,
                    UiCtlInstanceProc<CChapterOffer>, &PREGAME_CHAPTER_CARDS[refused.card], u"Offer");
        FrameSetForm(Id(), u"CharCreate-Chapter");
    }
};

// --- professions

class CProfessionPage final : public CCardPage {
    enum ChildCode : u32 {
        CHILD_DESCRIPTION = 1,
        CHILD_NAME,
    };

    void OnCreate(FrameParam createParam) override {
        CCardPage::OnCreate(createParam);
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE, CHILD_NAME, CtlTextProc, nullptr, u"ProfessionName");
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_CENTRE, CHILD_DESCRIPTION, CtlTextProc);
        FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
        FrameSetForm(Id(), u"CharCreate-Profession");
        FrameSubscribe<FrameMsgLanguage>(Id());
        RefreshNameVisibility(TextGetLanguage());
        RefreshDescription();
        Listen<CrChapterChanged>(&CProfessionPage::CreateCards);
        Listen<CrProfessionChanged>(&CProfessionPage::OnProfessionChanged);
        Listen<CrSexChanged>(&CProfessionPage::OnSexChanged);
    }
    void OnSize(const FrameMsgSize & msg) override {  // The description is below the cards.
        constexpr f32 BOTTOM_Y = 68;
        const Coord2f size = FrameCalcSize(Child(CHILD_DESCRIPTION), {msg.size.x / 2, 0});
        FrameSetRect(Child(CHILD_DESCRIPTION), {(msg.size.x - size.x) / 2, BOTTOM_Y}, size);
    }
    void CreateCards() override {
        // The first chapter has no professions of its own.
        const u32 visibleCards = m_context->Chapter() == FIRST_CHAPTER ? 8 : 10;
        BeginCards({.cardSize = {0.332962f, 1.3f},
                    .trackEndZ = 0,
                    .trackCentreZ = 0.988989f,
                    .visibleCards = visibleCards});
        m_professions.clear();
        for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
            const u32 homeChapter = ConstCharGetProfessionChapter(profession);
            if (homeChapter && homeChapter != FIRST_CHAPTER && homeChapter != m_context->Chapter()) continue;
            m_professions.push_back(profession);
            AddCard(PregameProfessionCard(profession), ConstCharGetProfessionName(profession),
                    {.isLabelVertical = true});
        }
        SelectCurrentCard();
    }
    void SelectCurrentCard() {
        const auto currentCard = std::ranges::find(m_professions, m_context->SelectedProfession());
        if (currentCard != m_professions.end())
            UiCardSelectSelect(Child(CHILD_CARDS), static_cast<u32>(currentCard - m_professions.begin()));
    }
    void OnLanguage(const FrameMsgLanguage & msg) override { RefreshNameVisibility(msg.language); }
    void RefreshNameVisibility(u32 language) {
        // The cards' vertical labels are hard to read in these languages.
        constexpr u32 HARD_TO_READ_LANGUAGE_MASK = 1u << TEXT_KOREAN | 1u << TEXT_CHINESE_TRADITIONAL |
                                                   1u << TEXT_CHINESE_SIMPLIFIED | 1u << TEXT_JAPANESE;
        FrameShow(Child(CHILD_NAME), HARD_TO_READ_LANGUAGE_MASK >> language & 1);
    }
    void ApplySelectedCard(u32 card) override {
        if (VERIFY(card < m_professions.size())) m_context->RequestProfession(m_professions[card]);
    }
    void OnProfessionChanged() {
        SelectCurrentCard();
        RefreshDescription();
    }
    void OnSexChanged() {  // Some languages have different profession names for women.
        CreateCards();
        RefreshDescription();
    }
    void RefreshDescription() {
        constexpr u32 DESCRIPTION_TEXTS[CHAR_PROFESSIONS] = {0,   425, 428, 429,   430,  431,
                                                             432, 426, 427, 31546, 31547};
        const u32 profession = m_context->Profession();
        const CodedChar * name = TextEncode(ConstCharGetProfessionName(profession));
        CtlTextSetCodedText(Child(CHILD_NAME), name);
        CtlTextSetCodedText(Child(CHILD_DESCRIPTION),
                            TextEncode(TextId{DESCRIPTION_TEXTS[profession]}, {{TEXT_CODED1, name}}));
    }

    std::vector<u32> m_professions;  // indexed by card
};

// --- sex

class CSexPage final : public CCardPage {
public:
    ~CSexPage() noexcept override {}

private:
    static constexpr Coord2u PORTRAIT_SIZE = {256, 512};

    void OnCreate(FrameParam createParam) override {
        UiCharModelAddLightRef();
        CCardPage::OnCreate(createParam);
        Listen<CrProfessionChanged>(&CSexPage::EquipFigures);
        Listen<CrSexChanged>(&CSexPage::EquipFigures);
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void OnDestroy() override { UiCharModelReleaseLightRef(); }
    void CreateCards() override {
        static constexpr UiCardSelectParams CARD_PARAMS = {
            .cardSize = {0.4f, 0.8f}, .trackEndZ = -0.2f, .trackCentreZ = 0, .visibleCards = 4};
        constexpr TextId SEX_TEXTS[] = {TextId{421}, TextId{420}};
        BeginCards(CARD_PARAMS);
        for (u32 sex = 0; sex < CR_SEXES; ++sex) {
            AddCard(PREGAME_SEX_CARDS[sex], SEX_TEXTS[sex], {});
            m_backgrounds[sex] = UiCharPortraitCreateBackground(PREGAME_SEX_CARDS[sex].file);
            m_figures[sex] = std::make_shared<UiCharPreviewModel>();
            m_hasPortraits = m_hasPortraits && m_portraits[sex].Create(PORTRAIT_SIZE, &m_samples);
        }
        UiCardSelectSelect(Child(CHILD_CARDS), m_context->Sex());
        EquipFigures();
    }
    void ApplySelectedCard(u32 card) override { m_context->SetSex(card); }
    void EquipFigures() {
        const u32 chapter = std::max(m_context->Chapter(), 1u);
        for (u32 sex = 0; sex < CR_SEXES; ++sex) {
            m_figures[sex]->SetAppearance(m_context->GetAppearance(sex));
            m_figures[sex]->EquipStarterItems(chapter, m_context->GetColor(EQUIP_HEAD));
        }
    }
    void OnBeforeRender(const FrameMsgBeforeRender & msg) override {
        if (!m_hasPortraits || !FrameIsVisible(Id())) return;
        for (u32 sex = 0; sex < CR_SEXES; ++sex) {
            m_figures[sex]->Update(msg.seconds);
            const TArray<HGrModel> & models = m_figures[sex]->Renderables();
            UiCharModelSetLightZone(models.Count(), models.Data());
            m_portraits[sex].Draw(*m_figures[sex], m_backgrounds[sex], UI_CHAR_PORTRAIT_BODY);
            UiCardSelectSetMaterial(Child(CHILD_CARDS), sex, m_portraits[sex].Material());
        }
        UiCharPortraitsEndRendering();
    }

    UiCharModelRef m_figures[CR_SEXES];
    UiCharSamples m_samples{UiCharSamples::OPAQUE};
    UiCharPortrait m_portraits[CR_SEXES];
    HandleOwner<HGrModel> m_backgrounds[CR_SEXES];
    bool m_hasPortraits = true;  // false: the device cannot render into textures
};

}  // namespace

void CrChapterProc(const FrameMsg & msg) { UiCtlInstanceProc<CChapterPage>(msg); }
void CrProfessionProc(const FrameMsg & msg) { UiCtlInstanceProc<CProfessionPage>(msg); }
void CrSexProc(const FrameMsg & msg) { UiCtlInstanceProc<CSexPage>(msg); }
