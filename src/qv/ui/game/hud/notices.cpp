// Notices and hints. Each is shown as long as it takes to read, one after the other.
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/consttext.h"
#include "qv/mission/msclistatus.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmqueuedtext.h"
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

// --- notice

class CNotice final : public GmQueuedText {
    static constexpr u32 CHILD_TEXT = 0;

    void OnCreate(FrameParam param) override {
        GmQueuedText::OnCreate(param);
        // Any other parameter ends creation here, after the base class is set up, and the frame
        // stays without a text child.
        if (!VERIFY(param.Is<NotifyText>())) return;
        const NotifyText & notice = *param.As<NotifyText>();
        FrameIgnoreMouse(Id());
        // A null pointer and a string that starts with the terminator both count as no text. In
        // that case no child is created, so OnMeasure and the decoding handler have nothing to
        // work on.
        m_hasText = notice.text && *notice.text != CodedChar{};
        if (!m_hasText) return;
        // The handler is registered before the text is set below, so a decoding that ends at once
        // is still reported to OnTextDecoded.
        HandleChild<TextDecoded>(CHILD_TEXT, &CNotice::OnTextDecoded);
        const FrameId text = FrameCreate(Id(),
                                         CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE |
                                             FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT,
                                         CHILD_TEXT, CtlTextProc);
        FrameSetTextStyle(text, CONST_STYLE_HEADER_2);
        CtlTextSetTextFlags(text, GR_FONT_OUTLINE);
        CtlTextSetColor(text, UI_OFF_WHITE);
        CtlTextSetCodedText(text, notice.text);
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        const FrameId text = Child(CHILD_TEXT);
        // The notice takes the whole width offered, and its height is what the text needs at that
        // width. Without a text child the size stays as it came.
        if (text) measure.size = {measure.limit.x, FrameCalcSize(text, {measure.limit.x, 0}).y};
    }
    void OnTextDecoded() { OnDecoded(CtlTextGetDecodedText(Child(CHILD_TEXT))); }
    // Raises short display times to the minimum and keeps longer ones: 2.5 seconds become 4, 7
    // stay 7.
    f32 OnShown(f32 seconds) override {
        constexpr f32 MIN_SECONDS = 4;
        return std::max(seconds, MIN_SECONDS);
    }
};

// --- hint: a text with an image, or with one of the player's skills

class CHintBox final : public GmDockPanelOn<GmQueuedText> {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= FRAME_STYLE_POPUP;
        query.baseProc = UiCtlHintProc;
        query.baseFlags = UI_HINT_CLOSE;
    }

private:
    // At most one of CHILD_IMAGE and CHILD_SKILL exists, since OnCreate adds them in branches that
    // exclude each other.
    enum : u32 {
        CHILD_TEXT,
        CHILD_IMAGE,
        CHILD_SKILL,
    };
    // From this kind on, a hint stands for a slot of the skill bar: kind 6 is slot 0, kind 8 is
    // slot 2.
    static constexpr u32 FIRST_SKILL_HINT = 6;

    void OnCreate(FrameParam param) override;
    void AddSkill(u32 slot);
    void OnTextDecoded() { OnDecoded(CtlTextMlGetDecodedText(Child(CHILD_TEXT))); }
    void OnLayout(GmDockLayout & layout) override;
    void OnMoved(const FrameMsgMoved &) override;
    f32 OnShown(f32 seconds) override;
    FrameId GetIcon() const { return Child(CHILD_IMAGE) ? Child(CHILD_IMAGE) : Child(CHILD_SKILL); }
    // Gives 0 if there is neither an image nor a skill. OnLayout tests this before it calls
    // GetIcon, so it does not add a child that is missing.
    f32 GetIconSize() const {
        constexpr f32 IMAGE_SIZE = 96, SKILL_SIZE = 64;
        return Child(CHILD_IMAGE) ? IMAGE_SIZE : Child(CHILD_SKILL) ? SKILL_SIZE : 0;
    }

    // Kept from the creation parameter because OnShown reports it later.
    u32 m_kind = 0;
    bool m_isIconRight = false;  // relative to the screen's centre
};

void CHintBox::AddSkill(u32 slot) {
    u32 skill = 0, unusedCopiedSkill = 0;
    CharCliSkillGetHotKey(CharCliAgentGetControlled(), slot, &skill, &unusedCopiedSkill);
    // An empty slot gets no child, and the hint is then laid out with its text alone.
    if (!skill) return;
    const FrameId image = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SKILL, GmSkillImageProc);
    FrameIgnoreMouse(image);
    GmSkillImageSetSkill(image, skill);
}

void CHintBox::OnCreate(FrameParam param) {
    constexpr Coord2f IMAGE_SIZE = {96, 96};
    constexpr f32 MS_PER_SECOND = 1000;
    GmQueuedText::OnCreate(param);
    if (!VERIFY(param.Is<HintShow>())) return;
    const HintShow & hint = *param.As<HintShow>();
    m_kind = hint.kind;
    SetSeconds(static_cast<f32>(hint.displayMs) / MS_PER_SECOND);
    FrameSetTextStyle(Id(), CONST_STYLE_HEADER_1);
    // The lower bound also protects the subtraction below: the kind is unsigned, so 5 - 6 would
    // wrap to a huge slot number. For kinds in this range the image file is ignored.
    if (m_kind >= FIRST_SKILL_HINT && m_kind < FIRST_SKILL_HINT + SKILL_SLOTS) {
        AddSkill(m_kind - FIRST_SKILL_HINT);
    } else if (hint.imageFile) {
        // The owner and the CtlImage live only to the end of this block, so the control must take
        // what it needs from them during FrameCreate.
        const HandleOwner<HGrMaterial> material = CtlMarkupOpenImage(FilePath(hint.imageFile));
        const CtlImage image = {material, IMAGE_SIZE};
        if (material) FrameCreate(Id(), CTLIMG_STYLE_CONTAIN, CHILD_IMAGE, CtlImgProc, &image);
    }
    m_hasText = hint.text != nullptr;
    if (!m_hasText) return;
    HandleChild<TextDecoded>(CHILD_TEXT, &CHintBox::OnTextDecoded);
    const FrameId text = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc);
    FrameIgnoreMouse(text);
    CtlTextMlSetCodedText(text, hint.text);
}

f32 CHintBox::OnShown(f32 seconds) {
    FrameActivate(Id());
    // Sent from here and not from OnCreate, because hints are queued and a new one may first have
    // to wait for its turn.
    FrameBroadcast(HintDisplayed{m_kind});
    return seconds;
}

void CHintBox::OnMoved(const FrameMsgMoved &) {
    const bool isRight = GmGetScreenQuadrant(Id()).isRight;
    // The exchange stores the new side and returns the old one, so a new layout is requested only
    // when the box changes sides, not with each move.
    if (std::exchange(m_isIconRight, isRight) != isRight) FrameInvalidateLayout(Id());
}

// The icon is at the outer side.
void CHintBox::OnLayout(GmDockLayout & layout) {
    // The order of the calls matters: the icon and the gap take their share of one side first, and
    // the text gets the rest. An image takes 96 + 4 = 100 units of width, a skill 64 + 4 = 68.
    constexpr f32 GAP = 4;
    if (const f32 iconSize = GetIconSize(); iconSize > 0) {
        layout.Add(GetIcon(), m_isIconRight ? GM_DOCK_RIGHT_TOP : GM_DOCK_LEFT_TOP,
                   Coord2f{iconSize, iconSize});
        layout.AddSpace(GAP, m_isIconRight ? FRAME_MARGIN_RIGHT : FRAME_MARGIN_LEFT);
    }
    layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
}

}  // namespace

void HudNoticeProc(const FrameMsg & msg) { UiCtlInstanceProc<CNotice>(msg); }
void HudHintProc(const FrameMsg & msg) { UiCtlInstanceProc<CHintBox>(msg); }

// Fills the screen with one colour. The game view fades it out.
void HudFlashProc(const FrameMsg & msg) {
    // The frame has no object. Its colour is kept in the frame's own param word at creation and
    // read again at each draw.
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = msg.Data<FrameMsgCreate>().param.As<ScreenFlash>()->color;
        FrameIgnoreMouse(msg.frame);
        break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_OVERLAY))
            FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, static_cast<u32>(*msg.param),
                                 FRAME_LAYER_OVERLAY);
        break;
    }
    FrameCallBaseProc(msg);
}
