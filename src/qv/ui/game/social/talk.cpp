// What a person or a thing says to the player who came to it, and his answers. He gives one.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidialog.h"
#include "qv/const/consttext.h"
#include "qv/gadget/gdcli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/game/social/socialart.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <optional>

namespace {

// --- an answer: a sign, and words

struct Sign {
    enum Size : u8 {
        NONE,
        LARGE,
        SMALL,
    };
    Size size = NONE;
    u32 sign = 0;
};

constexpr Sign SignOf(u32 kind) {
    constexpr Sign SIGNS[DIALOG_KINDS] = {
        {Sign::LARGE, TALK_ASK},
        {Sign::LARGE, TALK_QUEST},
        {Sign::LARGE, TALK_QUEST_DONE},
        {Sign::LARGE, TALK_SHOP},
        {Sign::LARGE, TALK_TRAVEL},
        {Sign::LARGE, TALK_SKILLS},
        {Sign::LARGE, TALK_GUILD},
        {Sign::LARGE, TALK_STORAGE},
        {Sign::LARGE, TALK_FIGHT},
        {Sign::LARGE, TALK_YES},
        {Sign::LARGE, TALK_NO},
        {Sign::SMALL, TALK_LINK},
        {},
        {Sign::SMALL, TALK_STAR},
        {Sign::SMALL, TALK_HEART},
        {Sign::SMALL, TALK_BYE},
        {Sign::LARGE, TALK_CRAFT},
        {Sign::LARGE, TALK_SHOP},
        {Sign::SMALL, TALK_BACK},
        {Sign::SMALL, TALK_CLOCK},
        {Sign::SMALL, TALK_LOCK},
        {Sign::SMALL, TALK_GOLD},
        {Sign::SMALL, TALK_GIFT},
        {Sign::LARGE, TALK_HERO},
        {Sign::SMALL, TALK_STAR},
        {Sign::SMALL, TALK_HEART},
        {Sign::SMALL, TALK_FLAG},
        {},
        {Sign::SMALL, TALK_PAGE},
    };
    return kind < DIALOG_KINDS ? SIGNS[kind] : Sign();
}

UiArtList s_large{SOCIAL_ART_LARGE}, s_small{SOCIAL_ART_SMALL};

class CTalkSign final : public UiCtlInstance {  // createParam: a Sign
public:
    void SetHovered(bool isHovered) {
        if (CtlSetIfChanged(&m_isHovered, isHovered)) FrameContentClear(Id());
    }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<Sign>())) return;
        m_sign = *param.As<Sign>();
        FrameIgnoreMouse(Id());
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 side =
            static_cast<f32>((m_sign.size == Sign::LARGE ? SOCIAL_ART_LARGE : SOCIAL_ART_SMALL).part.x);
        msg.size = {side, side};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        (m_sign.size == Sign::LARGE ? s_large : s_small)
            .Draw(Id(), draw.client, 2 * m_sign.sign + m_isHovered, FRAME_LAYER_IMAGE);
    }

    Sign m_sign;
    bool m_isHovered = false;
};

class CTalkChoice final : public GmDockPanel {  // createParam: a DialogButtonAdded
public:
    static void OnClassInit() {
        s_large.Open();
        s_small.Open();
    }
    static void OnClassShutdown() {
        s_large.Close();
        s_small.Close();
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_SIGN,  // or the picture of a skill
    };

    void OnCreate(FrameParam param) override;
    void OnInsets(FrameMsgInsets & msg) override {
        constexpr f32 RIM = 4, DOWN = 1;
        const f32 by = m_isPressed ? DOWN : 0;
        msg.insets = {RIM + by, RIM - by, RIM - by, RIM + by};
    }
    void Place(GmDockLayout & place) override {
        constexpr f32 BETWEEN = 4;
        constexpr Coord2f SKILL = {32, 32};
        if (const FrameId sign = Child(CHILD_SIGN)) {
            m_isSkill ? place.Add(sign, GM_DOCK_LEFT, SKILL) : place.Add(sign, GM_DOCK_LEFT);
            place.AddSpace(BETWEEN, FRAME_MARGIN_LEFT);
        }
        place.Add(Child(CHILD_TEXT), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 LEAST = 16;
        GmDockPanel::OnMeasure(msg);
        msg.size.y = std::max(msg.size.y, LEAST);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.outer, m_isHovered ? SKIN_PANEL_WELL : SKIN_PANEL_RAISED,
                      FRAME_LAYER_BACKGROUND);
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        m_isHovered = focus.hasFocus;
        CtlCall(Child(CHILD_SIGN), &CTalkSign::SetHovered, m_isHovered);  // it is one of the two
        GmSkillImageSetHovered(Child(CHILD_SIGN), m_isHovered);
        FrameSetTextStyle(Child(CHILD_TEXT), m_isHovered ? CONST_STYLE_LABEL_HOVERED : CONST_STYLE_LABEL);
        FrameContentClear(Id());
    }
    void Press(bool isPressed) {
        m_isPressed = isPressed;
        FrameInvalidateLayout(Id());
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {  // the second click was for the last text
        if (mouse.button == FRAME_BUTTON_LEFT && !mouse.isDouble) Press(true);
    }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !m_isPressed) return;
        Press(false);
        if (mouse.isInside) Notify(m_choice);
    }

    DialogButtonAdded m_choice = {};  // without its text
    bool m_isSkill = false;
    bool m_isHovered = false;
    bool m_isPressed = false;
};

void CTalkChoice::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<DialogButtonAdded>())) return;
    const auto & choice = *param.As<DialogButtonAdded>();
    m_choice = {choice.kind, nullptr, choice.answer, choice.extra};
    m_isSkill = choice.kind == DIALOG_SKILL;
    if (m_isSkill) {
        const FrameId image = FrameCreate(Id(), 0, CHILD_SIGN, GmSkillImageProc);
        FrameIgnoreMouse(image);
        GmSkillImageSetSkill(image, choice.extra);
        const GmSkillTip tip = {.skill = choice.extra, .power = GmSkillTip::POWER_ALL_RANKS};
        FrameSetTip(Id(), 0, GmSkillTipProc, &tip, sizeof tip);
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT);
    } else if (const Sign sign = SignOf(choice.kind); sign.size) {
        FrameCreate(Id(), 0, CHILD_SIGN, UiCtlInstanceProc<CTalkSign>, &sign);
    }
    const FrameId text = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc, choice.text);
    FrameSetTextStyle(text, CONST_STYLE_LABEL);
    FrameIgnoreMouse(text);
}

// --- the text with the answers below it

struct TalkEnds {};  // he said good-bye

// createParam: a DialogOpened. It tells TalkEnds, and a DialogButtonAdded that belongs to the footer.
class CTalkBody final : public UiCtlInstance {
public:
    void Answer(u32 answer) {
        if (!m_isAnswered)
            m_isAnswered = m_isGadget ? CharCliSendGadgetAnswer(answer) : CharCliSendDialog(answer);
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_CHOICE,  // these two: any number
        CHILD_LINK,
    };
    static constexpr u32 LINK_MARK = 127, LINK_CLOSE = 128, LINK_GOLD = 130;  // the second of buttons too

    void OnCreate(FrameParam param) override;
    void OnLinks(const CtlTextMlLinks & links);
    void OnButton(const DialogButtonAdded & button) {
        constexpr u32 MOST = 500;  // whatever a server goes on saying
        if (m_buttons == MOST) return;
        ++m_buttons;
        if (button.kind == DIALOG_FOOTER) return Notify(button);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CHOICE, UiCtlInstanceProc<CTalkChoice>, &button);
    }
    void OnChoice(const DialogButtonAdded & choice);
    void OnPage() {  // of the web: it is open, or the player did not want it
        if (const auto pending = std::exchange(m_pending, {})) Answer(*pending);
    }
    void Place(GmDockLayout & place, f32 width);
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        Place(place, msg.size.x);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockLayout place(&msg);
        Place(place, msg.limit.x);
        if (msg.limit.x > 0) msg.size.x = msg.limit.x;  // answers stand where those of the last text did
    }

    u32 m_buttons = 0;
    bool m_isGadget = false;
    bool m_isAnswered = false;
    std::optional<u32> m_pending;  // an answer that waits for its page of the web
};

void CTalkBody::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<DialogOpened>())) return;
    const auto & opened = *param.As<DialogOpened>();
    m_isGadget = opened.isGadget;
    HandleChild(CHILD_TEXT, &CTalkBody::OnLinks);
    HandleChild(CHILD_CHOICE, &CTalkBody::OnChoice);
    HandleChild(CHILD_LINK, &CTalkBody::OnChoice);
    Listen<DialogButtonAdded>(&CTalkBody::OnButton);
    Listen<UrlOpened>(&CTalkBody::OnPage);
    Listen<UrlRefused>(&CTalkBody::OnPage);
    const FrameId text =
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXTML_STYLE_EXTRACT_LINKS, CHILD_TEXT, CtlTextMlProc);
    CtlTextMlSetColor(text, UI_OFF_WHITE);
    CtlTextMlSetCodedText(text, opened.text);
}

void CTalkBody::OnLinks(const CtlTextMlLinks & links) {
    for (const FrameId old : FrameGetChildren(Id()))  // of another language
        if (FrameGetChildId(old) == CHILD_LINK) FrameDestroy(old);
    FrameId before = Child(CHILD_CHOICE);
    for (u32 i = 0; i < links.count; ++i) {
        const CtlTextMlLink & link = links.links[i];
        const DialogKind kind = link.id == LINK_MARK    ? DIALOG_MARK
                                : link.id == LINK_CLOSE ? DIALOG_BYE
                                : link.id == LINK_GOLD  ? DIALOG_GOLD
                                                        : DIALOG_LINK;
        const DialogButtonAdded choice = {kind, TextEncode(TEXT_PLAIN, {{TEXT_STR1, link.text}}), link.id, 0};
        const FrameId made =
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LINK, UiCtlInstanceProc<CTalkChoice>, &choice);
        if (before) FrameSetSiblingOrder(made, FRAME_ORDER_AFTER, std::exchange(before, made));
    }
}

void CTalkBody::OnChoice(const DialogButtonAdded & choice) {
    if (choice.answer == LINK_CLOSE) return Notify(TalkEnds{});
    if (choice.kind != DIALOG_WEB_PAGE || !choice.extra || m_isAnswered) return Answer(choice.answer);
    m_pending = choice.answer;
    UiOpenUrlId(choice.extra);
}

void CTalkBody::Place(GmDockLayout & place, f32 width) {
    constexpr f32 WIDEST = 250, BETWEEN = 4;
    const f32 choiceWidth = width > 0 ? std::min(width, WIDEST) : WIDEST;
    place.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    f32 gap = FrameGetFontHeight(Id());
    for (const FrameId child : FrameGetChildren(Id())) {
        if (FrameGetChildId(child) == CHILD_TEXT) continue;
        place.AddSpace(std::exchange(gap, BETWEEN), FRAME_MARGIN_TOP);
        place.Add(child, GM_DOCK_TOP, GmDockLayout::Width(choiceWidth));
    }
}

// --- the window

class CTalk final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_FOOTER,  // any number
        CHILD_BODY,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<DialogOpened>())) return;
        const auto & opened = *param.As<DialogOpened>();
        const CodedChar * name =
            opened.isGadget ? GadgetCliGetName(opened.agent) : CharCliAgentGetName(opened.agent);
        if (TextCodedLen(name))
            FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc, name),
                              CONST_STYLE_HEADER_2);
        HandleChild<TalkEnds>(CHILD_BODY, &CTalk::Close);
        HandleChild(CHILD_BODY, &CTalk::OnFooter);
        const CtlViewPage page = {0, UiCtlInstanceProc<CTalkBody>, &opened};
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_BODY, UiCtlViewProc, &page);
    }
    void OnFooter(const DialogButtonAdded & button) {
        const FrameId made = FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_FOOTER,
                                         UiCtlBtnProc, button.text);
        FrameSetUserData(made, button.answer);
        FrameSetSiblingOrder(made, FRAME_ORDER_AFTER, FRAME_NONE);  // they are laid from the right
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode == CHILD_FOOTER && notify.Is<BtnClicked>())
            CtlCall(Child(CHILD_BODY), &CTalkBody::Answer, static_cast<u32>(FrameGetUserData(notify.frame)));
    }

    // The window is as high as its words, up to a height at which they scroll.
    void Place(GmDockLayout & place, f32 bodyHeight) {
        constexpr f32 LEAST = 100, BETWEEN = 4;
        const Coord2f footer = FooterSize(LEAST);
        const FrameMargins row = GM_DOCK_TOP_ROW;
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP);
        if (Child(CHILD_NAME)) place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        if (place.IsMeasuring()) {
            place.Add(Child(CHILD_BODY), row, GmDockLayout::MaxHeight(bodyHeight));
            if (footer.y > 0) place.AddSpace(footer.y + BETWEEN, FRAME_MARGIN_BOTTOM);
            return;
        }
        f32 right = place.Free().x1;
        for (const FrameId child : FrameGetChildren(Id())) {
            if (FrameGetChildId(child) != CHILD_FOOTER) continue;
            const f32 width = std::max(FrameCalcSize(child, {0, 0}).x, LEAST);
            FrameSetRect(child, {right -= width, 0}, {width, footer.y});
        }
        if (footer.y > 0) place.AddSpace(footer.y + BETWEEN, FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_BODY), GM_DOCK_FILL);
    }
    Coord2f FooterSize(f32 least) {
        Coord2f size = {0, 0};
        for (const FrameId child : FrameGetChildren(Id())) {
            if (FrameGetChildId(child) != CHILD_FOOTER) continue;
            const Coord2f one = FrameCalcSize(child, {0, 0});
            size = {size.x + std::max(one.x, least), std::max(size.y, one.y)};
        }
        return size;
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        Place(place, 0);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 LEAST = 272, WIDEST = 360, MOST = 350;
        const f32 width = std::max(std::clamp(msg.limit.x, LEAST, WIDEST), FooterSize(100).x);
        msg.limit.x = width;
        GmDockLayout place(&msg);
        Place(place, MOST);
        msg.size.x = width;
    }
};

}  // namespace

void TalkProc(const FrameMsg & msg) { UiCtlInstanceProc<CTalk>(msg); }
