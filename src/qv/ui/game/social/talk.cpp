// The dialogue with an NPC or a gadget: its text, and the answers that the player can select from.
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/game/social/socialart.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <optional>

namespace {

// --- answer with icon and text

struct Icon {
    enum Size : u8 {
        NONE,
        LARGE,
        SMALL,
    };
    Size size = NONE;
    u32 icon = 0;
};

constexpr Icon GetIcon(u32 kind) {
    constexpr Icon ICONS[DIALOG_KINDS] = {
        {Icon::LARGE, TALK_ASK},
        {Icon::LARGE, TALK_QUEST},
        {Icon::LARGE, TALK_QUEST_DONE},
        {Icon::LARGE, TALK_SHOP},
        {Icon::LARGE, TALK_TRAVEL},
        {Icon::LARGE, TALK_SKILLS},
        {Icon::LARGE, TALK_GUILD},
        {Icon::LARGE, TALK_STORAGE},
        {Icon::LARGE, TALK_FIGHT},
        {Icon::LARGE, TALK_YES},
        {Icon::LARGE, TALK_NO},
        {Icon::SMALL, TALK_LINK},
        {},
        {Icon::SMALL, TALK_STAR},
        {Icon::SMALL, TALK_HEART},
        {Icon::SMALL, TALK_BYE},
        {Icon::LARGE, TALK_CRAFT},
        {Icon::LARGE, TALK_SHOP},
        {Icon::SMALL, TALK_BACK},
        {Icon::SMALL, TALK_CLOCK},
        {Icon::SMALL, TALK_LOCK},
        {Icon::SMALL, TALK_GOLD},
        {Icon::SMALL, TALK_GIFT},
        {Icon::LARGE, TALK_HERO},
        {Icon::SMALL, TALK_STAR},
        {Icon::SMALL, TALK_HEART},
        {Icon::SMALL, TALK_FLAG},
        {},
        {Icon::SMALL, TALK_PAGE},
    };
    return kind < DIALOG_KINDS ? ICONS[kind] : Icon();
}

UiArtList s_largeIcons{SOCIAL_ART_LARGE}, s_smallIcons{SOCIAL_ART_SMALL};

class CTalkIcon final : public UiCtlInstance {  // createParam: an Icon
public:
    void SetHovered(bool isHovered) {
        if (CtlSetIfChanged(&m_isHovered, isHovered)) FrameContentClear(Id());
    }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<Icon>())) return;
        m_icon = *param.As<Icon>();
        FrameIgnoreMouse(Id());
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 size =
            static_cast<f32>((m_icon.size == Icon::LARGE ? SOCIAL_ART_LARGE : SOCIAL_ART_SMALL).partDims.x);
        msg.size = {size, size};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        (m_icon.size == Icon::LARGE ? s_largeIcons : s_smallIcons)
            .Draw(Id(), draw.clientRect, 2 * m_icon.icon + m_isHovered, FRAME_LAYER_IMAGE);
    }

    Icon m_icon;
    bool m_isHovered = false;
};

class CTalkChoice final : public GmDockPanel {  // createParam: a DialogButtonAdded
public:
    static void OnClassInit() {
        s_largeIcons.Open();
        s_smallIcons.Open();
    }
    static void OnClassShutdown() {
        s_largeIcons.Close();
        s_smallIcons.Close();
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_ICON,  // CTalkIcon, or a skill icon
    };

    void OnCreate(FrameParam param) override;
    void OnInsets(FrameMsgInsets & msg) override {
        constexpr f32 PADDING = 4, PRESSED_OFFSET = 1;
        const f32 offset = m_isPressed ? PRESSED_OFFSET : 0;
        msg.insets = {PADDING + offset, PADDING - offset, PADDING - offset, PADDING + offset};
    }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 SPACING = 4;
        constexpr Coord2f SKILL_ICON_SIZE = {32, 32};
        if (const FrameId icon = Child(CHILD_ICON)) {
            m_isSkill ? layout.Add(icon, GM_DOCK_LEFT, SKILL_ICON_SIZE) : layout.Add(icon, GM_DOCK_LEFT);
            layout.AddSpace(SPACING, FRAME_MARGIN_LEFT);
        }
        layout.Add(Child(CHILD_TEXT), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MIN_HEIGHT = 16;
        GmDockPanel::OnMeasure(msg);
        msg.size.y = std::max(msg.size.y, MIN_HEIGHT);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.outerRect, m_isHovered ? SKIN_PANEL_SUNKEN : SKIN_PANEL_RAISED,
                      FRAME_LAYER_BACKGROUND);
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        m_isHovered = focus.hasFocus;
        // Only one of these calls has an effect, depending on the type of the icon.
        CtlCall(Child(CHILD_ICON), &CTalkIcon::SetHovered, m_isHovered);
        GmSkillImageSetHovered(Child(CHILD_ICON), m_isHovered);
        FrameSetTextStyle(Child(CHILD_TEXT), m_isHovered ? CONST_STYLE_LABEL_HOVERED : CONST_STYLE_LABEL);
        FrameContentClear(Id());
    }
    void SetPressed(bool isPressed) {
        m_isPressed = isPressed;
        FrameInvalidateLayout(Id());
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {  // a double click was for the previous text
        if (mouse.button == FRAME_BUTTON_LEFT && !mouse.isDoubleClick) SetPressed(true);
    }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !m_isPressed) return;
        SetPressed(false);
        if (mouse.isInside) Notify(m_choice);
    }

    DialogButtonAdded m_choice = {};  // without text
    bool m_isSkill = false;
    bool m_isHovered = false;
    bool m_isPressed = false;
};

void CTalkChoice::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<DialogButtonAdded>())) return;
    const auto & choice = *param.As<DialogButtonAdded>();
    m_choice = {
        .kind = choice.kind, .text = nullptr, .answer = choice.answer, .skillOrUrlId = choice.skillOrUrlId};
    m_isSkill = choice.kind == DIALOG_SKILL;
    if (m_isSkill) {
        const FrameId image = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, GmSkillImageProc);
        FrameIgnoreMouse(image);
        GmSkillImageSetSkill(image, choice.skillOrUrlId);
        const GmSkillTip tip = {.skill = choice.skillOrUrlId, .rankMode = GmSkillTip::ALL_RANKS};
        FrameSetTip(Id(), FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof tip);
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT);
    } else if (const Icon icon = GetIcon(choice.kind); icon.size) {
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, UiCtlInstanceProc<CTalkIcon>, &icon);
    }
    const FrameId text = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc, choice.text);
    FrameSetTextStyle(text, CONST_STYLE_LABEL);
    FrameIgnoreMouse(text);
}

// --- text with the answers below it

struct TalkEnded {};  // the player has selected "goodbye"

// createParam: a DialogOpened. Notifies with TalkEnded, and with DialogButtonAdded for buttons in the footer.
class CTalkBody final : public UiCtlInstance {
public:
    void SendAnswer(u32 answer) {
        if (!m_isAnswered)
            m_isAnswered = m_isGadget ? CharCliSendGadgetAnswer(answer) : CharCliSendDialog(answer);
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_CHOICE,  // any number
        CHILD_LINK,    // any number
    };
    static constexpr u32 LINK_MARK = 127, LINK_GOLD = 130;
    static constexpr u32 LINK_CLOSE = 128;  // also the answer of a button that closes the dialogue

    void OnCreate(FrameParam param) override;
    void OnLinksExtracted(const CtlTextMlLinks & links);
    void OnButtonAdded(const DialogButtonAdded & button) {
        constexpr u32 MAX_BUTTONS = 500;  // limits the memory that a server can use
        if (m_buttonCount == MAX_BUTTONS) return;
        ++m_buttonCount;
        if (button.kind == DIALOG_FOOTER) return Notify(button);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CHOICE, UiCtlInstanceProc<CTalkChoice>, &button);
    }
    void OnChoiceSelected(const DialogButtonAdded & choice);
    void OnUrlClosed() {  // the web page was opened, or the player declined
        if (const auto answer = std::exchange(m_pendingAnswer, {})) SendAnswer(*answer);
    }
    void OnLayout(GmDockLayout & layout, f32 width);
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        OnLayout(layout, msg.size.x);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockLayout layout(&msg);
        OnLayout(layout, msg.limit.x);
        // Keeps the answers in the same position for each text.
        if (msg.limit.x > 0) msg.size.x = msg.limit.x;
    }

    u32 m_buttonCount = 0;
    bool m_isGadget = false;
    bool m_isAnswered = false;
    std::optional<u32> m_pendingAnswer;  // sent after its web page was opened
};

void CTalkBody::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<DialogOpened>())) return;
    const auto & opened = *param.As<DialogOpened>();
    m_isGadget = opened.isGadget;
    HandleChild(CHILD_TEXT, &CTalkBody::OnLinksExtracted);
    HandleChild(CHILD_CHOICE, &CTalkBody::OnChoiceSelected);
    HandleChild(CHILD_LINK, &CTalkBody::OnChoiceSelected);
    Listen<DialogButtonAdded>(&CTalkBody::OnButtonAdded);
    Listen<UrlOpened>(&CTalkBody::OnUrlClosed);
    Listen<UrlRefused>(&CTalkBody::OnUrlClosed);
    const FrameId text =
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXTML_STYLE_EXTRACT_LINKS, CHILD_TEXT, CtlTextMlProc);
    CtlTextMlSetColor(text, UI_OFF_WHITE);
    CtlTextMlSetCodedText(text, opened.text);
}

void CTalkBody::OnLinksExtracted(const CtlTextMlLinks & links) {
    for (const FrameId previousLink : FrameGetChildren(Id()))  // links of the previous language
        if (FrameGetChildId(previousLink) == CHILD_LINK) FrameDestroy(previousLink);
    FrameId previousSibling = Child(CHILD_CHOICE);
    for (u32 i = 0; i < links.count; ++i) {
        const CtlTextMlLink & link = links.links[i];
        const DialogKind kind = link.id == LINK_MARK    ? DIALOG_MARK
                                : link.id == LINK_CLOSE ? DIALOG_BYE
                                : link.id == LINK_GOLD  ? DIALOG_GOLD
                                                        : DIALOG_LINK;
        const DialogButtonAdded choice = {.kind = kind,
                                          .text = TextEncode(TEXT_PLAIN, {{TEXT_STR1, link.text}}),
                                          .answer = link.id,
                                          .skillOrUrlId = 0};
        const FrameId choiceFrame =
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LINK, UiCtlInstanceProc<CTalkChoice>, &choice);
        if (previousSibling)
            FrameSetSiblingOrder(choiceFrame, FRAME_ORDER_AFTER, std::exchange(previousSibling, choiceFrame));
    }
}

void CTalkBody::OnChoiceSelected(const DialogButtonAdded & choice) {
    if (choice.answer == LINK_CLOSE) return Notify(TalkEnded{});
    if (choice.kind != DIALOG_WEB_PAGE || !choice.skillOrUrlId || m_isAnswered)
        return SendAnswer(choice.answer);
    m_pendingAnswer = choice.answer;
    UiOpenUrlId(choice.skillOrUrlId);
}

void CTalkBody::OnLayout(GmDockLayout & layout, f32 width) {
    constexpr f32 MAX_WIDTH = 250, SPACING = 4;
    const f32 choiceWidth = width > 0 ? std::min(width, MAX_WIDTH) : MAX_WIDTH;
    layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    f32 gap = FrameGetFontHeight(Id());
    for (const FrameId child : FrameGetChildren(Id())) {
        if (FrameGetChildId(child) == CHILD_TEXT) continue;
        layout.AddSpace(std::exchange(gap, SPACING), FRAME_MARGIN_TOP);
        layout.Add(child, GM_DOCK_TOP, GmDockLayout::Width(choiceWidth));
    }
}

// --- window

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
        HandleChild<TalkEnded>(CHILD_BODY, &CTalk::Close);
        HandleChild(CHILD_BODY, &CTalk::OnFooterButton);
        const CtlViewPage page = {FRAME_STYLE_NONE, UiCtlInstanceProc<CTalkBody>, &opened};
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_BODY, UiCtlViewProc, &page);
    }
    void OnFooterButton(const DialogButtonAdded & button) {
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_FOOTER,
                                          UiCtlBtnProc, button.text);
        FrameSetUserData(frame, button.answer);
        FrameSetSiblingOrder(frame, FRAME_ORDER_AFTER, FRAME_NONE);  // the layout starts at the right
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode == CHILD_FOOTER && notify.Is<BtnClicked>())
            CtlCall(Child(CHILD_BODY), &CTalkBody::SendAnswer,
                    static_cast<u32>(FrameGetUserData(notify.frame)));
    }

    // The height fits the text, up to a maximum. A longer text scrolls.
    void OnLayout(GmDockLayout & layout, f32 bodyHeight) {
        constexpr f32 MIN_BTN_WIDTH = 100, SPACING = 4;
        const Coord2f footerSize = GetFooterSize(MIN_BTN_WIDTH);
        const FrameMargins row = GM_DOCK_TOP_ROW;
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP);
        if (Child(CHILD_NAME)) layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        if (layout.IsMeasuring()) {
            layout.Add(Child(CHILD_BODY), row, GmDockLayout::MaxHeight(bodyHeight));
            if (footerSize.y > 0) layout.AddSpace(footerSize.y + SPACING, FRAME_MARGIN_BOTTOM);
            return;
        }
        f32 right = layout.FreeArea().x1;
        for (const FrameId child : FrameGetChildren(Id())) {
            if (FrameGetChildId(child) != CHILD_FOOTER) continue;
            const f32 width = std::max(FrameCalcSize(child).x, MIN_BTN_WIDTH);
            FrameSetRect(child, {right -= width, 0}, {width, footerSize.y});
        }
        if (footerSize.y > 0) layout.AddSpace(footerSize.y + SPACING, FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_BODY), GM_DOCK_FILL);
    }
    Coord2f GetFooterSize(f32 minButtonWidth) {
        Coord2f size = {0, 0};
        for (const FrameId child : FrameGetChildren(Id())) {
            if (FrameGetChildId(child) != CHILD_FOOTER) continue;
            const Coord2f buttonSize = FrameCalcSize(child);
            size = {size.x + std::max(buttonSize.x, minButtonWidth), std::max(size.y, buttonSize.y)};
        }
        return size;
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        OnLayout(layout, 0);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MIN_WIDTH = 272, MAX_WIDTH = 360, MAX_BODY_HEIGHT = 350, MIN_BTN_WIDTH = 100;
        const f32 width =
            std::max(std::clamp(msg.limit.x, MIN_WIDTH, MAX_WIDTH), GetFooterSize(MIN_BTN_WIDTH).x);
        msg.limit.x = width;
        GmDockLayout layout(&msg);
        OnLayout(layout, MAX_BODY_HEIGHT);
        msg.size.x = width;
    }
};

}  // namespace

void TalkProc(const FrameMsg & msg) { UiCtlInstanceProc<CTalk>(msg); }
