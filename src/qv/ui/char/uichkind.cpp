/*
 * Lets the player pick the kind of the new character from two cards. The constructor records which
 * kinds the account may create, and OnCreate builds the cards, the buttons and one restriction
 * text per kind. Hovering over an unavailable card fades its text in and out. A double click and
 * the Next button both end in NotifySelectedKind, which reports only an available kind; Back
 * reports DlgCancel.
 */
#include "qv/ui/char/uichkind.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "qv/const/constpregame.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"

namespace {

// These values also index CARDS and m_isKindAvailable and are added to CHILD_RESTRICTIONS, so they
// must stay consecutive from 0.
constexpr u32 KIND_PVE = 0, KIND_PVP = 1, KIND_COUNT = 2;  // also the card numbers
struct KindCard {
    const SkinArt & art;
    TextId name;
    TextId restriction;  // why the account cannot create it
};
// The entries must stand in the order of the kinds.
constexpr KindCard CARDS[KIND_COUNT] = {{PREGAME_CARD_PVE, TextId{380}, TextId{384}},
                                        {PREGAME_CARD_PVP, TextId{382}, TextId{85988}}};

class CCharKind final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_TITLE = 1,
        CHILD_CARDS,
        CHILD_BACK,
        CHILD_NEXT,
        // Must stay last, because it takes one code per kind: 5 for PvE and 6 for PvP. A code
        // added after it would collide with the second.
        CHILD_RESTRICTIONS,  // one per kind
    };

    void OnCreate(FrameParam) override;
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown && Child(CHILD_CARDS)) UiCardSelectFadeIn(Child(CHILD_CARDS));
    }
    // Passes the state on to the children, so that disabling the dialog, as OnBack does, also
    // disables the cards and both buttons.
    void OnEnable(const FrameMsgEnable & msg) override {
        for (const u32 child : {CHILD_CARDS, CHILD_BACK, CHILD_NEXT})
            if (Child(child)) FrameEnable(Child(child), msg.isEnabled);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) UiArtDrawBottomBar(Id(), draw.size.x, FRAME_LAYER_BACKGROUND);
    }

    void OnCardHovered(const CardHovered & hovered);
    void OnCardChosen(const CardChosen & chosen) {
        // A single click reports nothing; the player then confirms with Next.
        if (chosen.isDoubleClick) NotifySelectedKind();
    }
    void OnBack() {
        UiPlaySound(UI_SOUND_PAGE_CHANGE);
        // Disabled before the notification, so that no further input follows the cancel.
        FrameEnable(Id(), false);
        Notify(DlgCancel{});
    }
    void OnNext() {
        UiPlaySound(UI_SOUND_PAGE_CHANGE);
        NotifySelectedKind();
    }
    void NotifySelectedKind() {
        const u32 card = UiCardSelectGetSelected(Child(CHILD_CARDS));
        // The range test comes first because it guards the array access when the card number is
        // not a kind. An unavailable kind is ignored silently.
        if (card < KIND_COUNT && m_isKindAvailable[card]) Notify(CharKindChosen{card == KIND_PVP});
    }

    // Evaluated once, when the dialog is constructed; a later change to the account's chapters
    // does not reach an open dialog.
    bool m_isKindAvailable[KIND_COUNT] = {MissionCliGetPvmChapters() != 0, MissionCliGetPvpChapters() != 0};
};

// The loop that selects a card counts down, so the last selection made is the lowest available
// kind. With both available it selects 1, then 0, and ends on PvE; with none it selects nothing.
void CCharKind::OnCreate(FrameParam) {
    // Static because the constexpr table below stores its address, which must be a constant.
    static constexpr UiCardSelectParams CARD_PARAMS = {
        .cardSize = {0.6f, 0.6f}, .trackEndZ = -0.2f, .trackCentreZ = 0, .visibleCards = 4};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_TITLE, u"Title", UiCtlTitleProc, TextId{379}, CTLTEXT_STYLE_CENTRE},
        {CHILD_CARDS, u"Cards", UiCardSelectProc, TEXT_EMPTY, FRAME_STYLE_FILL_PARENT, 0, &CARD_PARAMS},
        {CHILD_BACK, u"Back", UiCtlBtnProc, TextId{27}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
        {CHILD_NEXT, u"Next", UiCtlBtnProc, TextId{28}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_RESTRICTIONS + KIND_PVE, u"TxtPvmRestrict", CtlTextProc, CARDS[KIND_PVE].restriction,
         CTLTEXT_STYLE_CENTRE},
        {CHILD_RESTRICTIONS + KIND_PVP, u"TxtPvpRestrict", CtlTextProc, CARDS[KIND_PVP].restriction,
         CTLTEXT_STYLE_CENTRE},
    };
    FrameIgnoreMouse(Id());
    CreateChildren(CHILDREN, u"CharCreate-PvpPvm");
    const FrameId cards = Child(CHILD_CARDS);
    FrameSetDepth(cards, FRAME_DEPTH_BELOW);
    FrameSetDepth(Child(CHILD_TITLE), FRAME_DEPTH_ABOVE);
    FrameSetTextStyle(cards, CONST_STYLE_BANNER_SUB);
    // Adds the images in the order of the kinds, because the label is then set by using the kind
    // as the card number.
    for (u32 kind = 0; kind < KIND_COUNT; ++kind) {
        UiCardSelectAddImage(cards, m_isKindAvailable[kind], CARDS[kind].art.file);
        UiCardSelectSetLabel(cards, kind, TextEncode(CARDS[kind].name));
        FrameSubclass(Child(CHILD_RESTRICTIONS + kind), UiCtlHintProc, UI_HINT_MINOR);
        // The texts exist from the start but are transparent until OnCardHovered fades them in.
        FrameSetOpacity(Child(CHILD_RESTRICTIONS + kind), 0);
    }
    // Selects the first available kind.
    for (u32 kind = KIND_COUNT; kind--;)
        if (m_isKindAvailable[kind]) UiCardSelectSelect(cards, kind);
    HandleChild(CHILD_CARDS, &CCharKind::OnCardHovered);
    HandleChild(CHILD_CARDS, &CCharKind::OnCardChosen);
    HandleChild(CHILD_BACK, &CCharKind::OnBack);
    HandleChild(CHILD_NEXT, &CCharKind::OnNext);
}

void CCharKind::OnCardHovered(const CardHovered & hovered) {
    constexpr f32 FADE_SECONDS = 0.5f;
    // There is one card per kind of character, so the card's index is the kind.
    if (hovered.card >= KIND_COUNT || m_isKindAvailable[hovered.card]) return;
    const FrameId restriction = Child(CHILD_RESTRICTIONS + hovered.card);
    // Starts from the present opacity, so that a fade cut short does not jump: if the pointer
    // leaves at 0.4, the text fades from 0.4 to 0.
    FrameFadeOpacity(restriction, FrameGetOpacity(restriction), hovered.isHovered ? 1 : 0, FADE_SECONDS);
}

}  // namespace

void UiCharKindProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharKind>(msg); }
