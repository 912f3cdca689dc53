// Shows what the account has just unlocked: a hero, an item, a skill or a map.
#include "base/rtl/owner.h"
#include "engine/agent/agrecord.h"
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
    struct Content {
        TextId title, chatLine;  // chatLine: %str1% is the name
        const CodedChar * name = nullptr;
        const CodedChar * text = nullptr;
    };

    void OnCreate(FrameParam param) override;
    Content CreateHeroContent(const GmUnlock & unlock);
    Content CreateItemContent(const GmUnlock & unlock);
    Content CreateSkillContent(const GmUnlock & unlock);
    Content CreateMapContent(const GmUnlock & unlock);
    void AddText(u32 childCode, u32 textStyle, const CodedChar * text);

    void OnTextDecoded() { OnDecoded(CtlTextMlGetDecodedText(Child(CHILD_TEXT))); }
    f32 OnShown(f32 seconds) override;
    // Model frames ignore the opacity of their parent, so the hero's doll is faded here.
    void OnTick(const FrameMsgTick &) override { GmDollSetAlpha(Child(CHILD_ICON), FrameGetOpacity(Id())); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && mouse.isDoubleClick) FrameDestroy(Id());
    }
    void OnLayout(GmDockLayout & layout) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MAX_WIDTH = 300;
        msg.limit = {MAX_WIDTH, 0};
        msg.size = {0, 0};
        GmDockPanelOn::OnMeasure(msg);
    }

    Coord2f m_iconSize = {64, 64};
    TextId m_chatLine = TEXT_NONE;
};

bool IsValid(const GmUnlock & unlock) {
    constexpr u32 ID_COUNTS[] = {ITEM_PVP_UNLOCKS, HEROES, SKILLS, MAP_COUNT};  // by GmUnlock::Kind
    return unlock.kind < ArrayLength(ID_COUNTS) && unlock.id < ID_COUNTS[unlock.kind];
}

}  // namespace

void UnlockBlurbProc(const FrameMsg & msg) { UiCtlInstanceProc<CUnlockBlurb>(msg); }

void CUnlockBlurb::OnCreate(FrameParam param) {
    constexpr f32 MIN_DISPLAY_SECONDS = 6;
    GmQueuedText::OnCreate(param);
    if (!VERIFY(param.Is<GmUnlock>())) return;
    const auto & unlock = *param.As<GmUnlock>();
    if (!IsValid(unlock)) return;  // without a text, the queue removes it immediately
    Content content = {};
    switch (unlock.kind) {
    case GmUnlock::HERO: content = CreateHeroContent(unlock); break;
    case GmUnlock::ITEM: content = CreateItemContent(unlock); break;
    case GmUnlock::SKILL: content = CreateSkillContent(unlock); break;
    case GmUnlock::MISSION: content = CreateMapContent(unlock); break;
    }
    m_minSeconds = MIN_DISPLAY_SECONDS;
    m_chatLine = content.chatLine;
    m_hasText = content.text != nullptr;
    if (!m_hasText) SetSeconds(m_minSeconds);
    if (Child(CHILD_ICON)) FrameIgnoreMouse(Child(CHILD_ICON));
    HandleChild<TextDecoded>(CHILD_TEXT, &CUnlockBlurb::OnTextDecoded);
    AddText(CHILD_TITLE, CONST_STYLE_BANNER_SUB, TextEncode(content.title));
    AddText(CHILD_NAME, CONST_STYLE_HEADER_2, content.name);
    CtlTextMlSetColor(Child(CHILD_NAME), UI_CREAM);
    if (m_hasText) AddText(CHILD_TEXT, CONST_STYLE_BODY, content.text);
}

void CUnlockBlurb::AddText(u32 childCode, u32 textStyle, const CodedChar * text) {
    const FrameId child = FrameCreate(Id(), FRAME_STYLE_SIZED, childCode, CtlTextMlProc);
    FrameIgnoreMouse(child);
    FrameSetTextStyle(child, textStyle);
    CtlTextMlSetCodedText(child, text);
}

// --- content

CUnlockBlurb::Content CUnlockBlurb::CreateHeroContent(const GmUnlock & unlock) {
    // At the origin. The model and its scale are not needed.
    const HandleOwner<HComposite> hero =
        CpsCreateMonsterById(NO_AGENT, AcctCliGetHeroClass(unlock.id), {}, nullptr, nullptr);
    const FrameId doll =
        FrameCreate(Id(), DOLL_STYLE_BACKGROUND | DOLL_STYLE_SAME_HEIGHT | DOLL_STYLE_FADING_BACKGROUND,
                    CHILD_ICON, GmDollProc);
    FrameSubclass(doll, UiCtlPanelSkinProc, UI_PANEL_RIM);
    GmDollSetComposite(doll, hero);
    GmDollSetAlpha(doll, 0);
    GmDollSetBackgroundColor(doll, UI_WHITE, DOLL_IMMEDIATE);
    GmDollSetCamera(doll, DOLL_FIXED, DOLL_VIEW_BODY);
    GmDollSetView(doll, DOLL_VIEW_FITTED, DOLL_IMMEDIATE);
    FrameSubscribe<FrameMsgTick>(Id());
    const ConstHero & heroData = ConstHeroGet(unlock.id);
    return {.title = TextId{55785},
            .chatLine = TextId{55786},
            .name = TextEncode(heroData.nameText),
            .text = TextEncode(heroData.descriptionText)};
}

CUnlockBlurb::Content CUnlockBlurb::CreateItemContent(const GmUnlock & unlock) {
    constexpr f32 ITEM_ICON_WIDTH = 52;
    m_iconSize.x = ITEM_ICON_WIDTH;
    if (unlock.id) {
        const HandleOwner<HGrTexture> texture = UiIconGetUnlockTexture(unlock.id);
        const HandleOwner<HGrMaterial> material =
            FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
        const CtlImage image = {material, m_iconSize, {{0, 0}, {m_iconSize.x / m_iconSize.y, 1}}};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, CtlImgProc, &image);
    }
    Content content = {.title = TextId{1154}, .chatLine = TextId{1157}};
    AcctCliGetUnlockDescription(unlock.id, &content.name, &content.text);
    return content;
}

CUnlockBlurb::Content CUnlockBlurb::CreateSkillContent(const GmUnlock & unlock) {
    GmSkillImageSetSkill(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, GmSkillImageProc), unlock.id);
    return {.title = TextId{1156},
            .chatLine = TextId{1159},
            .name = TextEncode(ConstSkillGet(unlock.id).nameText),
            .text = GmSkillGetDescriptionFull(unlock.id)};
}

CUnlockBlurb::Content CUnlockBlurb::CreateMapContent(const GmUnlock & unlock) {
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, UiCtlMapThumbProc, &unlock.id);
    const ConstMission & mission = ConstMissionGet(unlock.id);
    return {.title = TextId{1155},
            .chatLine = TextId{1158},
            .name = TextEncode(mission.nameText),
            .text = TextEncode(mission.descriptionText)};
}

// --- display

f32 CUnlockBlurb::OnShown(f32 seconds) {
    const CodedChar * const name = CtlTextMlGetCodedText(Child(CHILD_NAME));
    if (name) CommPostCodedText(CHAT_NOTICE, TextEncode(m_chatLine, {{TEXT_CODED1, name}}));
    FrameActivate(Id());
    return seconds;
}

void CUnlockBlurb::OnLayout(GmDockLayout & layout) {
    constexpr f32 ICON_SPACING = 8, LINE_SPACING = 2;
    layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT_TOP, m_iconSize);
    layout.AddSpace(ICON_SPACING, FRAME_MARGIN_LEFT);
    layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
    layout.AddSpace(LINE_SPACING, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
    layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
}
