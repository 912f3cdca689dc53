// Tells what has just been unlocked: a hero, a thing, a skill or a place.
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/draw/frmodel.h"
#include "qv/account/acctcliunlock.h"
#include "qv/comm/comm.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmqueuedtext.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/shared/uimapthumb.h"
#include <algorithm>

namespace {

class CUnlockBlurb final : public GmDockPanelOn<GmQueuedText> {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= FRAME_STYLE_POPUP;
        query.baseProc = UiCtlTipProc;
    }

private:
    enum ChildCode : u32 {
        CHILD_ICON,
        CHILD_TITLE,
        CHILD_NAME,
        CHILD_TEXT,
    };
    struct Words {
        TextId title, line;  // the line goes to the chat, with the name
        const CodedChar * name = nullptr;
        const CodedChar * text = nullptr;
    };

    void OnCreate(FrameParam param) override;
    Words ShowHero(const GmUnlock & unlock);
    Words ShowItem(const GmUnlock & unlock);
    Words ShowSkill(const GmUnlock & unlock);
    Words ShowMap(const GmUnlock & unlock);
    void AddLine(u32 code, u32 textStyle, const CodedChar * text);

    void OnTextThere() { OnDecoded(CtlTextMlGetDecodedText(Child(CHILD_TEXT))); }
    f32 OnShown(f32 seconds) override;
    void OnTick(const FrameMsgTick &) override {  // the figure is no part of the picture that fades
        GmDollSetAlpha(Child(CHILD_ICON), FrameGetOpacity(Id()));
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && mouse.isDouble) FrameDestroy(Id());
    }
    void OnLayout(GmDockLayout & place) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDEST = 300;
        msg.limit = {WIDEST, 0};
        msg.size = {0, 0};
        GmDockPanelOn::OnMeasure(msg);
    }

    Coord2f m_iconSize = {64, 64};
    TextId m_line = TEXT_NONE;
};

bool IsKnown(const GmUnlock & unlock) {
    constexpr u32 TERMS[] = {ITEM_PVP_UNLOCKS, HEROES, SKILLS, MISSIONS};  // by GmUnlock::Kind
    return unlock.kind < ArrayLength(TERMS) && unlock.id < TERMS[unlock.kind];
}

}  // namespace

void UnlockBlurbProc(const FrameMsg & msg) { UiCtlInstanceProc<CUnlockBlurb>(msg); }

void CUnlockBlurb::OnCreate(FrameParam param) {
    GmQueuedText::OnCreate(param);
    if (!VERIFY(param.Is<GmUnlock>())) return;
    const auto & unlock = *param.As<GmUnlock>();
    if (!IsKnown(unlock)) return;  // without a text it goes at once
    Words words = {};
    switch (unlock.kind) {
    case GmUnlock::HERO: words = ShowHero(unlock); break;
    case GmUnlock::ITEM: words = ShowItem(unlock); break;
    case GmUnlock::SKILL: words = ShowSkill(unlock); break;
    case GmUnlock::MISSION: words = ShowMap(unlock); break;
    }
    m_minSeconds = 6;
    m_line = words.line;
    m_hasText = words.text != nullptr;
    if (!m_hasText) SetSeconds(m_minSeconds);
    if (Child(CHILD_ICON)) FrameIgnoreMouse(Child(CHILD_ICON));
    HandleChild<TextDecoded>(CHILD_TEXT, &CUnlockBlurb::OnTextThere);
    AddLine(CHILD_TITLE, CONST_STYLE_BANNER_SUB, TextEncode(words.title));
    AddLine(CHILD_NAME, CONST_STYLE_HEADER_2, words.name);
    CtlTextMlSetColor(Child(CHILD_NAME), UI_CREAM);
    if (m_hasText) AddLine(CHILD_TEXT, CONST_STYLE_BODY, words.text);
}

void CUnlockBlurb::AddLine(u32 code, u32 textStyle, const CodedChar * text) {
    const FrameId child = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc);
    FrameIgnoreMouse(child);
    FrameSetTextStyle(child, textStyle);
    CtlTextMlSetCodedText(child, text);
}

// --- what it is

CUnlockBlurb::Words CUnlockBlurb::ShowHero(const GmUnlock & unlock) {
    constexpr u32 WHITE = 0xFFFFFFFF;
    const HandleOwner<HComposite> hero =
        CpsCreateMonsterById(0, AcctCliGetHeroClass(unlock.id), {}, nullptr, nullptr);
    const FrameId doll =
        FrameCreate(Id(), DOLL_STYLE_BACKGROUND | DOLL_STYLE_SAME_HEIGHT | DOLL_STYLE_RICH_BACKGROUND,
                    CHILD_ICON, GmDollProc);
    FrameSubclass(doll, UiCtlPanelSkinProc, UI_PANEL_RIM);
    GmDollSetComposite(doll, hero);
    GmDollSetAlpha(doll, 0);
    GmDollSetBackgroundColor(doll, WHITE, true);
    GmDollSetCamera(doll, false, false, DOLL_VIEW_BODY);
    GmDollSetView(doll, DOLL_VIEW_FITTED, true);
    FrameSubscribe<FrameMsgTick>(Id());
    const ConstHero & row = ConstHeroGet(unlock.id);
    return {TextId{55785}, TextId{55786}, TextEncode(row.nameText), TextEncode(row.descriptionText)};
}

CUnlockBlurb::Words CUnlockBlurb::ShowItem(const GmUnlock & unlock) {
    m_iconSize.x = 52;
    if (unlock.id) {
        const HandleOwner<HGrTexture> texture = UiIconGetUnlockTexture(unlock.id);
        const HandleOwner<HGrMaterial> material =
            FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
        const CtlImage image = {material, m_iconSize, {{0, 0}, {m_iconSize.x / m_iconSize.y, 1}}};
        FrameCreate(Id(), 0, CHILD_ICON, CtlImgProc, &image);
    }
    Words words = {TextId{1154}, TextId{1157}};
    AcctCliGetUnlockDescription(unlock.id, &words.name, &words.text);
    return words;
}

CUnlockBlurb::Words CUnlockBlurb::ShowSkill(const GmUnlock & unlock) {
    GmSkillImageSetSkill(FrameCreate(Id(), 0, CHILD_ICON, GmSkillImageProc), unlock.id);
    return {TextId{1156}, TextId{1159}, TextEncode(ConstSkillGet(unlock.id).nameText),
            GmSkillGetDescriptionFull(unlock.id)};
}

CUnlockBlurb::Words CUnlockBlurb::ShowMap(const GmUnlock & unlock) {
    FrameCreate(Id(), 0, CHILD_ICON, UiCtlMapThumbProc, &unlock.id);
    const ConstMission & row = ConstMissionGet(unlock.id);
    return {TextId{1155}, TextId{1158}, TextEncode(row.nameText), TextEncode(row.descriptionText)};
}

// --- on the screen

f32 CUnlockBlurb::OnShown(f32 seconds) {
    const CodedChar * const name = CtlTextMlGetCodedText(Child(CHILD_NAME));
    if (name) CommPostCodedText(CHAT_NOTICE, TextEncode(m_line, {{TEXT_CODED1, name}}));
    FrameActivate(Id());
    return seconds;
}

void CUnlockBlurb::OnLayout(GmDockLayout & place) {
    constexpr f32 BESIDE = 8, BETWEEN = 2;
    place.Add(Child(CHILD_ICON), GM_DOCK_LEFT_TOP, m_iconSize);
    place.AddSpace(BESIDE, FRAME_MARGIN_LEFT);
    place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
    place.AddSpace(BETWEEN, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
    place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
}
