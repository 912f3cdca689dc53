#include "base/rtl/str.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/dialog/dlgdev.h"
#include <string>

namespace {

constexpr const char16_t * STYLE_NAMES[] = {u"BODY",       u"BODY_EMPHASIS",    u"BODY_DEEMPHASIS",
                                            u"CONTROL",    u"CONTROL_DISABLED", u"CONTROL_HIGHLIGHT",
                                            u"TITLEBAR",   u"HEADER_1",         u"HEADER_2",
                                            u"BANNER_SUB", u"BANNER",           u"CINECAPTION"};
constexpr const char16_t * FONT_NAMES[] = {u"BODY",     u"BODY_EMPHASIS", u"TITLEBAR",   u"HEADER_1",
                                           u"HEADER_2", u"CINECAPTION",   u"BANNER_SUB", u"BANNER"};
constexpr const char16_t * EFFECT_NAMES[] = {u"Bold",        u"Hotkey",    u"Inverse",
                                             u"Outline",     u"Shadow",    u"Shadow Inverse",
                                             u"Shadow Soft", u"Strikeout", u"Underline"};
constexpr const char16_t * COLORS[] = {u"@CinName",   u"@ItemCommon", u"@ItemEnhance", u"@ItemUncommon",
                                       u"@ItemRare",  u"@ItemUnique", u"@ItemDull",    u"@ItemBasic",
                                       u"@ItemBonus", u"@ItemAssign", u"@ItemCustom",  u"@ItemRestrict",
                                       u"@Label",     u"@Quest",      u"@Warning"};

template <usize N>
const char16_t * GetName(const char16_t * const (&names)[N], u32 index) {
    return index < N ? names[index] : u"?";
}

std::u16string FormatEffectNames(u32 flags) {
    std::u16string text;
    if (!flags) return text;
    for (u32 i = 0; i < std::size(EFFECT_NAMES); ++i)
        if (flags & 1u << i) text += (text.empty() ? u"" : u", ") + std::u16string(EFFECT_NAMES[i]);
    if (flags >> std::size(EFFECT_NAMES)) text += text.empty() ? u"?" : u", ?";
    return u" (" + text + u")";
}

std::u16string FormatStyle(u32 styleIndex) {
    const ConstTextStyle & style = *ConstTextStyleGet(styleIndex);
    char16_t text[512];
    const u32 red = style.red, green = style.green, blue = style.blue;
    StrPrintf(text, ArrayLength(text), u"    * Style: %s (%d)\n    * Font: %s (%d)\n    * Effects: %#x",
              GetName(STYLE_NAMES, styleIndex), styleIndex, GetName(FONT_NAMES, style.font), style.font,
              style.flags);
    std::u16string description = text + FormatEffectNames(style.flags);
    StrPrintf(text, ArrayLength(text), u"\n    * Color (RGB): 0x%X%X%X (%u, %u, %u)\n    * Height: %.1f\n\n",
              red, green, blue, red, green, blue, static_cast<f64>(FrameTextStyleGetFontHeight(styleIndex)));
    return description + text;
}

class CDevText : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_RESIZE;
        *query.styles |= FRAME_STYLE_POPUP;
    }
    void OnCreate(FrameParam) override {
        constexpr u32 CHILD_VIEW = 0;
        constexpr CtlViewPage LIST_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        const FrameId view =
            FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT,
                        CHILD_VIEW, UiCtlViewProc, &LIST_PAGE);
        FrameSetTitle(Id(), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"DlgDevText"}}));
        const FrameId list = CtlViewGetPage(view);
        for (u32 style = 0; style < CONST_STYLES; ++style) AddStyle(list, style);
        for (const char16_t * color : COLORS) AddColor(list, color);
    }

private:
    static constexpr u32 ITEMS_PER_STYLE = 2;  // a sample and a description

    void AddStyle(FrameId list, u32 style) {
        constexpr TextId TEXT_SAMPLE{41};
        constexpr u32 DESCRIPTION_COLOR = 0xFFC7F0FE;
        FrameSetTextStyle(CtlFrameListAddItem(list, FRAME_STYLE_NONE, ITEMS_PER_STYLE * style, CtlTextProc,
                                              TextEncode(TEXT_SAMPLE)),
                          style);
        const FrameId text =
            CtlFrameListAddItem(list, FRAME_STYLE_NONE, ITEMS_PER_STYLE * style + 1, CtlTextProc);
        CtlTextSetText(text, FormatStyle(style).c_str());
        CtlTextSetColor(text, DESCRIPTION_COLOR);
    }
    void AddColor(FrameId list, const char16_t * color) {
        const std::u16string name = color, text = u"<c=" + name + u">" + name + u"</c>";
        const FrameId item = CtlFrameListAddItem(list, FRAME_STYLE_NONE, m_nextItemCode++, CtlTextMlProc,
                                                 TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}}));
        FrameSetTextStyle(item, CONST_STYLE_BANNER_SUB);
    }

    u32 m_nextItemCode = ITEMS_PER_STYLE * CONST_STYLES;
};

}  // namespace

void DlgDevTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CDevText>(msg); }
