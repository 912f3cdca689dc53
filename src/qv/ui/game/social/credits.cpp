// The credits: in a window with a list of chapters, or scrolling over the world.
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/constcredits.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string>

namespace {

// --- entry: a heading, and names below it, centred or in two columns

class CCreditsEntry final : public GmDockPanel {  // createParam: a ConstCredits
    enum ChildCode : u32 {
        CHILD_HEADING,
        CHILD_SUBHEADING,
        CHILD_CENTRED,
        CHILD_PAIRED = 0x10000,  // even codes: left column
    };
    static constexpr u32 MAX_NAMES = 1000;
    static constexpr f32 MARGIN = 4;

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param)) return;
        m_credits = param.As<ConstCredits>();
        FrameIgnoreMouse(Id());
        AddHeading(CHILD_HEADING, m_credits->headingText, CONST_STYLE_BANNER_SUB);
        AddHeading(CHILD_SUBHEADING, m_credits->subheadingText, CONST_STYLE_HEADER_2);
        FrameSubscribe<FrameMsgLanguage>(Id());
        DecodeNames();
    }
    void AddHeading(u32 childCode, TextId text, u32 textStyle) {
        if (text == TEXT_NONE) return;
        const FrameId heading =
            FrameCreate(Id(), FRAME_STYLE_SIZED, childCode, CtlTextProc, TextEncode(text));
        FrameSetTextStyle(heading, textStyle);
        CtlTextSetTextFlags(heading, GR_FONT_GLOW);
    }
    void OnLanguage(const FrameMsgLanguage &) override { DecodeNames(); }
    void DecodeNames() {
        if (m_credits->centredText != TEXT_NONE)
            FrameDecodeText(Id(), TextEncode(m_credits->centredText), CHILD_CENTRED);
        if (m_credits->pairedText != TEXT_NONE)
            FrameDecodeText(Id(), TextEncode(m_credits->pairedText), CHILD_PAIRED);
    }

    // Names are separated by semicolons. A single name is centred.
    void OnDecodedText(const FrameMsgDecodedText & msg) override {
        std::u16string_view text = msg.text;
        u32 childCode = static_cast<u32>(msg.param);
        const bool isSingle = text.find(u';') == text.npos && m_credits->centredText == TEXT_NONE;
        if (isSingle) childCode = CHILD_CENTRED;
        // The previous language may have had another number of names.
        if (m_credits->centredText == TEXT_NONE) RemoveLines(isSingle ? CHILD_PAIRED : CHILD_CENTRED);
        for (const u32 end = childCode + MAX_NAMES; !text.empty() && childCode < end;) {
            const std::u16string name(text.substr(0, text.find(u';')));
            text.remove_prefix(std::min(text.size(), name.size() + 1));
            if (!name.empty()) SetLine(childCode++, name.c_str());
        }
        RemoveLines(childCode);
        FrameRelayout(Id());
    }
    void RemoveLines(u32 firstCode) {
        while (const FrameId name = Child(firstCode++)) FrameDestroy(name);
    }
    void SetLine(u32 childCode, const char16_t * text) {
        FrameId name = Child(childCode);
        if (!name) name = FrameCreate(Id(), FRAME_STYLE_NONE, childCode, CtlTextProc);
        CtlTextSetTextFlags(name, GR_FONT_GLOW);
        CtlTextSetText(name, text);
    }

    void OnLayout(GmDockLayout & layout) override {
        const auto addChild = [&](u32 childCode, f32 spaceAbove, f32 spaceBelow) {
            if (!Child(childCode)) return;
            layout.AddSpace(spaceAbove, FRAME_MARGIN_TOP);
            layout.Add(Child(childCode), GM_DOCK_TOP);
            layout.AddSpace(spaceBelow, FRAME_MARGIN_TOP);
        };
        constexpr f32 HEADING_SPACE_ABOVE = 64, HEADING_SPACE_BELOW = 16;
        constexpr f32 SUBHEADING_SPACE_ABOVE = 32, SUBHEADING_SPACE_BELOW = 8;
        addChild(CHILD_HEADING, HEADING_SPACE_ABOVE, HEADING_SPACE_BELOW);
        addChild(CHILD_SUBHEADING, SUBHEADING_SPACE_ABOVE, SUBHEADING_SPACE_BELOW);
        for (u32 childCode = CHILD_CENTRED; Child(childCode); ++childCode)
            addChild(childCode, MARGIN, MARGIN);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        OnLayout(layout);
        const f32 centreX = msg.size.x / 2;
        f32 top = layout.FreeArea().y1;
        for (u32 childCode = CHILD_PAIRED; const FrameId left = Child(childCode); childCode += 2) {
            const FrameId right = Child(childCode + 1);
            const Coord2f leftSize = FrameCalcSize(left, {centreX - MARGIN, 0});
            const Coord2f rightSize = right ? FrameCalcSize(right, {centreX - MARGIN, 0}) : Coord2f{0, 0};
            top -= std::max(leftSize.y, rightSize.y) + 2 * MARGIN;
            FrameSetRect(left, {centreX - MARGIN - leftSize.x, top + MARGIN}, leftSize);
            if (right) FrameSetRect(right, {centreX + MARGIN, top + MARGIN}, rightSize);
        }
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanel::OnMeasure(msg);
        f32 maxWidth = 0;
        for (u32 childCode = CHILD_PAIRED; const FrameId left = Child(childCode); childCode += 2) {
            const f32 limit = msg.limit.x > 0 ? msg.limit.x / 2 - MARGIN : 0;
            const Coord2f leftSize = FrameCalcSize(left, {limit, 0});
            const Coord2f rightSize =
                Child(childCode + 1) ? FrameCalcSize(Child(childCode + 1), {limit, 0}) : Coord2f{0, 0};
            msg.size.y += std::max(leftSize.y, rightSize.y) + 2 * MARGIN;
            maxWidth = std::max({maxWidth, leftSize.x, rightSize.x});
        }
        msg.size.x = std::max(msg.size.x, 2 * (maxWidth + MARGIN));
    }

    const ConstCredits * m_credits = nullptr;
};

// --- chapter

constexpr u32 CHAPTERS = 5;

class CCredits final : public UiCtlInstance {
public:
    void ShowChapter(u32 chapter) {
        if (const FrameId chapters = Child(CHILD_CHAPTERS); chapters && chapter - 1 < CHAPTERS)
            CtlDropListSetSelection(chapters, chapter - 1);
        ShowEntries(chapter);
    }

private:
    enum ChildCode : u32 {
        CHILD_ENTRIES,
        CHILD_CHAPTERS,
    };

    void OnCreate(FrameParam) override {
        m_isInWindow = FrameTestStyles(Id(), CREDITS_IN_WINDOW) != 0;
        if (!m_isInWindow) {
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_ENTRIES, CtlFrameListProc);
            for (const FrameId frame : {Id(), Child(CHILD_ENTRIES)}) FrameIgnoreMouse(frame);
            m_lastTickMs = TimeGetMs();
            FrameSubscribe<FrameMsgTime>(Id());
            return;
        }
        static const CtlViewPage PAGE = {FRAME_STYLE_NONE, CtlFrameListProc};
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ENTRIES, UiCtlViewProc, &PAGE);
        const FrameId chapters =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_CHAPTERS, UiCtlDropListProc);
        for (u32 chapter = 1; chapter <= CHAPTERS; ++chapter)
            CtlDropListAddItem(chapters, TextEncode(ConstChapterGetName(chapter)), chapter);
        HandleChild(CHILD_CHAPTERS, &CCredits::OnChapterSelected);
    }
    void OnChapterSelected(const ListSelected & selected) {
        ShowEntries(static_cast<u32>(CtlDropListGetItemData(Child(CHILD_CHAPTERS), selected.item)));
    }
    void ShowEntries(u32 chapter) {
        u32 cursor = 0;
        CtlFrameListClear(Child(CHILD_ENTRIES));
        while (const ConstCredits * credits = ConstCreditsNext(chapter, &cursor))
            CtlFrameListAddItem(Child(CHILD_ENTRIES), FRAME_STYLE_NONE, cursor,
                                UiCtlInstanceProc<CCreditsEntry>, credits);
    }

    void OnSize(const FrameMsgSize & msg) override {
        if (!m_isInWindow) {  // starts below the lower edge of the screen
            const f32 height = FrameCalcSize(Child(CHILD_ENTRIES), {msg.size.x, 0}).y;
            FrameSetRect(Child(CHILD_ENTRIES), {0, -height}, {msg.size.x, height});
            m_endY = msg.size.y + height;
            return;
        }
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_CHAPTERS), GM_DOCK_TOP_ROW);
        constexpr f32 GAP = 4;
        layout.AddSpace(GAP, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_ENTRIES), GM_DOCK_FILL);
    }
    void OnTime(const FrameMsgTime &) override {
        constexpr f32 UNITS_PER_SECOND = 16, MS_PER_SECOND = 1000;
        const u32 nowMs = TimeGetMs();
        m_scrollY +=
            static_cast<f32>(nowMs - std::exchange(m_lastTickMs, nowMs)) * UNITS_PER_SECOND / MS_PER_SECOND;
        if (m_endY > 0 && m_scrollY > m_endY) return FrameDestroy(Id());
        FrameSetScrollOffset(Id(), {0, m_scrollY});
    }

    bool m_isInWindow = false;
    u32 m_lastTickMs = 0;
    f32 m_scrollY = 0;
    f32 m_endY = 0;  // 0: before the first layout
};

}  // namespace

void CreditsProc(const FrameMsg & msg) { UiCtlInstanceProc<CCredits>(msg); }
void GmCreditsShow(FrameId credits, u32 chapter) { CtlCall(credits, &CCredits::ShowChapter, chapter); }
