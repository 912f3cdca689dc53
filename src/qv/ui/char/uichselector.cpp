#include "qv/ui/char/uichselector.h"
#include "engine/controls/ctlinstance.h"
#include "qv/char/chsummary.h"
#include "qv/const/constmission.h"
#include "qv/const/constpregame.h"
#include "qv/ui/char/uichportrait.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/uiart.h"
#include <vector>

namespace {

constexpr u32 PORTRAIT_COUNT = 8;  // the number of visible cards

// --- cards --------------------------------------------------------------------------------------------

struct Card {
    UiCharModelRef charModel;  // null: empty slot
    HandleOwner<HGrModel> background;
};

// An image of the region where the character was last.
HGrModel CreateBackground(const CharacterSummary & character) {
    CharSummary summary;
    u32 region = PREGAME_REGION_UNKNOWN;
    if (CharSummaryRead(character.summaryBytes, character.summary, &summary) && summary.lastMap < MAP_COUNT)
        region = ConstMissionGet(summary.lastMap).region;
    if (region >= ArrayLength(PREGAME_REGION_FILES)) region = PREGAME_REGION_UNKNOWN;
    return UiCharPortraitCreateBackground(PREGAME_REGION_FILES[region]);
}

// --- row ----------------------------------------------------------------------------------------------

class CCharSelector final : public UiCtlInstance {
public:
    ~CCharSelector() noexcept override = default;

    void AddCard(const CharacterSummary * character, const UiCharModelRef & charModel);
    void ClearCards() {
        UiCardSelectClear(Child(CHILD_CARDS));
        m_cards.clear();
    }
    void SelectCard(u32 slot) { UiCardSelectSelect(Child(CHILD_CARDS), slot); }

private:
    enum ChildCode : u32 {
        CHILD_CARDS,
    };

    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 BOTTOM_BAR_HEIGHT = 64;  // the background continues behind the screen's buttons
        if (draw.Has(FRAME_LAYER_BACKGROUND_2))
            UiArtDraw(Id(), {0, -BOTTOM_BAR_HEIGHT, draw.size.x, draw.size.y}, PREGAME_CARDS_BACKGROUND,
                      FRAME_LAYER_BACKGROUND_2);
    }
    void OnBeforeRender(const FrameMsgBeforeRender & msg) override;

    void OnCardChosen(const CardChosen & chosen) { Notify(chosen); }

    UiCharSamples m_samples{UiCharSamples::OPAQUE};
    UiCharPortrait m_portraits[PORTRAIT_COUNT];
    std::vector<Card> m_cards;
    bool m_hasPortraits = true;  // false: the device cannot render into textures
};

void CCharSelector::OnCreate(FrameParam) {
    static constexpr UiCardSelectParams CARD_PARAMS = {
        .cardSize = {0.4f, 0.4f}, .trackEndZ = 0, .trackCentreZ = 1, .visibleCards = PORTRAIT_COUNT};
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CARDS, UiCardSelectProc, &CARD_PARAMS, u"Cards");
    constexpr u32 PORTRAIT_SIDE = 128;
    for (UiCharPortrait & portrait : m_portraits)
        m_hasPortraits = m_hasPortraits && portrait.Create({PORTRAIT_SIDE, PORTRAIT_SIDE}, &m_samples);
    HandleChild(CHILD_CARDS, &CCharSelector::OnCardChosen);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

void CCharSelector::AddCard(const CharacterSummary * character, const UiCharModelRef & charModel) {
    Card & card = m_cards.emplace_back();
    if (character) {
        card.charModel = charModel;
        card.background = CreateBackground(*character);
    }
    // Cards with a character show their portrait later.
    const HandleOwner<HGrMaterial> emptyCardMaterial = UiCharPortraitLoadStillImage(PREGAME_CARD_EMPTY.file);
    UiCardSelectAdd(Child(CHILD_CARDS), emptyCardMaterial);
}

void CCharSelector::OnBeforeRender(const FrameMsgBeforeRender &) {
    if (!m_hasPortraits || !FrameIsVisible(Id())) return;
    u32 portraitCount = 0;
    for (u32 i = 0; i < m_cards.size() && portraitCount < PORTRAIT_COUNT; ++i) {
        if (!m_cards[i].charModel || !UiCardSelectIsVisible(Child(CHILD_CARDS), i)) continue;
        const UiCharPortrait & portrait = m_portraits[portraitCount++];
        portrait.Draw(*m_cards[i].charModel, m_cards[i].background, UI_CHAR_PORTRAIT_HEAD);
        UiCardSelectSetMaterial(Child(CHILD_CARDS), i, portrait.Material());
    }
    if (portraitCount) UiCharPortraitsEndRendering();
}

}  // namespace

void UiCharSelectorProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharSelector>(msg); }
void UiCharSelectorAdd(FrameId selector, const CharacterSummary * character,
                       const UiCharModelRef & charModel) {
    CtlCall(selector, &CCharSelector::AddCard, character, charModel);
}
void UiCharSelectorClear(FrameId selector) { CtlCall(selector, &CCharSelector::ClearCards); }
void UiCharSelectorSelect(FrameId selector, u32 slot) { CtlCall(selector, &CCharSelector::SelectCard, slot); }
