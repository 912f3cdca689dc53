// Who made the game: in a window, with a list of chapters; or rolling over the world, and gone at the end.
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
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string>

namespace {

// --- one entry: a heading, and names below it, in the middle or in two columns

class CCreditsEntry final : public GmDockPanel {  // createParam: a ConstCredits
    enum ChildCode : u32 {
        CHILD_HEADING,
        CHILD_SUBHEADING,
        CHILD_CENTRED,
        CHILD_PAIRED = 0x10000,  // the even ones at the left
    };
    static constexpr u32 MOST = 1000;  // names of a kind
    static constexpr f32 AROUND = 4;   // each name

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param)) return;
        m_row = param.As<ConstCredits>();
        FrameIgnoreMouse(Id());
        AddHeading(CHILD_HEADING, m_row->headingText, CONST_STYLE_BANNER_SUB);
        AddHeading(CHILD_SUBHEADING, m_row->subheadingText, CONST_STYLE_HEADER_2);
        FrameSubscribe<FrameMsgLanguage>(Id());
        Decode();
    }
    void AddHeading(u32 code, TextId text, u32 style) {
        if (text == TEXT_NONE) return;
        const FrameId heading = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextProc, TextEncode(text));
        FrameSetTextStyle(heading, style);
        CtlTextSetTextFlags(heading, GR_FONT_GLOW);
    }
    void OnLanguage(const FrameMsgLanguage &) override { Decode(); }
    void Decode() {
        if (m_row->centredText != TEXT_NONE)
            FrameDecodeText(Id(), TextEncode(m_row->centredText), CHILD_CENTRED);
        if (m_row->pairedText != TEXT_NONE)
            FrameDecodeText(Id(), TextEncode(m_row->pairedText), CHILD_PAIRED);
    }

    // Names stand between semicolons. A single one has no other beside it, and stands in the middle.
    void OnText(const FrameMsgDecodedText & msg) override {
        std::u16string_view text = msg.text;
        u32 code = static_cast<u32>(msg.param);
        const bool isSingle = text.find(u';') == text.npos && m_row->centredText == TEXT_NONE;
        if (isSingle) code = CHILD_CENTRED;
        if (m_row->centredText == TEXT_NONE)  // another language may have had another count
            Clear(isSingle ? CHILD_PAIRED : CHILD_CENTRED);
        for (const u32 end = code + MOST; !text.empty() && code < end;) {
            const std::u16string line(text.substr(0, text.find(u';')));
            text.remove_prefix(std::min(text.size(), line.size() + 1));
            if (!line.empty()) SetLine(code++, line.c_str());
        }
        Clear(code);
        FrameRelayout(Id());
    }
    void Clear(u32 from) {
        while (const FrameId line = Child(from++)) FrameDestroy(line);
    }
    void SetLine(u32 code, const char16_t * text) {
        FrameId line = Child(code);
        if (!line) line = FrameCreate(Id(), 0, code, CtlTextProc);
        CtlTextSetTextFlags(line, GR_FONT_GLOW);
        CtlTextSetText(line, text);
    }

    void Place(GmDockLayout & place) override {
        const auto add = [&](u32 code, f32 above, f32 below) {
            if (!Child(code)) return;
            place.AddSpace(above, FRAME_MARGIN_TOP);
            place.Add(Child(code), GM_DOCK_TOP);
            place.AddSpace(below, FRAME_MARGIN_TOP);
        };
        add(CHILD_HEADING, 64, 16);
        add(CHILD_SUBHEADING, 32, 8);
        for (u32 code = CHILD_CENTRED; Child(code); ++code) add(code, AROUND, AROUND);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        Place(place);
        const f32 middle = msg.size.x / 2;
        f32 top = place.Free().y1;
        for (u32 code = CHILD_PAIRED; const FrameId left = Child(code); code += 2) {
            const FrameId right = Child(code + 1);
            const Coord2f size = FrameCalcSize(left, {middle - AROUND, 0});
            const Coord2f other = right ? FrameCalcSize(right, {middle - AROUND, 0}) : Coord2f{0, 0};
            top -= std::max(size.y, other.y) + 2 * AROUND;
            FrameSetRect(left, {middle - AROUND - size.x, top + AROUND}, size);
            if (right) FrameSetRect(right, {middle + AROUND, top + AROUND}, other);
        }
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanel::OnMeasure(msg);
        f32 widest = 0;
        for (u32 code = CHILD_PAIRED; const FrameId left = Child(code); code += 2) {
            const f32 limit = msg.limit.x > 0 ? msg.limit.x / 2 - AROUND : 0;
            const Coord2f size = FrameCalcSize(left, {limit, 0});
            const Coord2f other =
                Child(code + 1) ? FrameCalcSize(Child(code + 1), {limit, 0}) : Coord2f{0, 0};
            msg.size.y += std::max(size.y, other.y) + 2 * AROUND;
            widest = std::max({widest, size.x, other.x});
        }
        msg.size.x = std::max(msg.size.x, 2 * (widest + AROUND));
    }

    const ConstCredits * m_row = nullptr;
};

// --- a chapter

constexpr u32 CREDITS_IN_WINDOW = FRAME_STYLE_EX;
constexpr u32 CHAPTERS = 5;

class CCredits final : public UiCtlInstance {
public:
    void ShowChapter(u32 chapter) {
        if (const FrameId chapters = Child(CHILD_CHAPTERS); chapters && chapter - 1 < CHAPTERS)
            CtlDropListSetSelection(chapters, chapter - 1);
        Show(chapter);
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
            m_lastMs = TimeGetMs();
            FrameSubscribe<FrameMsgTime>(Id());
            return;
        }
        static const CtlViewPage PAGE = {0, CtlFrameListProc};
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ENTRIES, UiCtlViewProc, &PAGE);
        const FrameId chapters =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_CHAPTERS, UiCtlDropListProc);
        for (u32 chapter = 1; chapter <= CHAPTERS; ++chapter)
            CtlDropListAddItem(chapters, TextEncode(ConstChapterGetName(chapter)), chapter);
        HandleChild(CHILD_CHAPTERS, &CCredits::OnChosen);
    }
    void OnChosen(const ListSelected & selected) {
        Show(static_cast<u32>(CtlDropListGetItemData(Child(CHILD_CHAPTERS), selected.item)));
    }
    void Show(u32 chapter) {
        u32 cursor = 0;
        CtlFrameListClear(Child(CHILD_ENTRIES));
        while (const ConstCredits * row = ConstCreditsNext(chapter, &cursor))
            CtlFrameListAddItem(Child(CHILD_ENTRIES), 0, cursor, UiCtlInstanceProc<CCreditsEntry>, row);
    }

    void OnSize(const FrameMsgSize & msg) override {
        if (!m_isInWindow) {  // from below the lower edge
            const Coord2f size = FrameCalcSize(Child(CHILD_ENTRIES), {msg.size.x, 0});
            FrameSetRect(Child(CHILD_ENTRIES), {0, -size.y}, {msg.size.x, size.y});
            m_end = msg.size.y + size.y;
            return;
        }
        GmDockLayout place(msg);
        place.Add(Child(CHILD_CHAPTERS), GM_DOCK_TOP_ROW);
        place.AddSpace(4, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_ENTRIES), GM_DOCK_FILL);
    }
    void OnTime(const FrameMsgTime &) override {
        constexpr f32 A_SECOND = 16, SECOND_MS = 1000;
        const u32 now = TimeGetMs();
        m_position += static_cast<f32>(now - std::exchange(m_lastMs, now)) * A_SECOND / SECOND_MS;
        if (m_end > 0 && m_position > m_end) return FrameDestroy(Id());
        FrameSetScrollOffset(Id(), {0, m_position});
    }

    bool m_isInWindow = false;
    u32 m_lastMs = 0;
    f32 m_position = 0;
    f32 m_end = 0;  // 0: not laid out yet
};

}  // namespace

void CreditsProc(const FrameMsg & msg) { UiCtlInstanceProc<CCredits>(msg); }
void GmCreditsShow(FrameId credits, u32 chapter) { CtlCall(credits, &CCredits::ShowChapter, chapter); }
