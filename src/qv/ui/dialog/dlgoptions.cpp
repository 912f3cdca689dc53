#include "qv/ui/dialog/dlgoptions.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/constkey.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictlplace.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/uiapi.h"
#include <utility>

namespace {

enum Page : i32 {
    PAGE_GENERAL,
    PAGE_GRAPHICS,
    PAGE_AUDIO,
    PAGE_KEYS,
    PAGE_CUSTOMIZE,
};
i32 s_lastPage = PAGE_GENERAL;

void EmptyPageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }  // for disabled pages

class COptions : public UiCtlLayoutPanel {
public:
    void OnCreate(FrameParam) override;
    void OnKeyRemap() override { UiDlgShowActionKey(Id(), CONST_KEY_OPEN_OPTIONS); }

private:
    enum ChildCode : u32 {
        CHILD_VERSION,
        CHILD_PAGES,
    };

    bool IsPregame() const { return FrameTestStyles(Id(), DLG_OPTIONS_PREGAME) != 0; }
    PrefWindow GetPlacementPref() const {
        return IsPregame() ? PREF_WINDOW_OPTIONS_PREGAME : PREF_WINDOW_OPTIONS;
    }

    void AddPages();
    void AddScrolledPage(Page page, TextId tab, FrameProc proc, FrameParam param = nullptr);
    void SelectInitialPage();
    void OnPageSelected(const PageSelected & selected);
    void RestorePlacement();
    void SavePlacement();
};

void COptions::OnCreate(FrameParam) {
    constexpr TextId TEXT_VERSION{1346};
    char16_t buildText[16];  // as a text, because numbers get thousands separators
    StrPrintf(buildText, ArrayLength(buildText), u"%u", ProductGetBuild());
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_VERSION, CtlTextProc,
                TextEncode(TEXT_VERSION, {{TEXT_STR1, ProductGetShortName()}, {TEXT_STR2, buildText}}));
    CtlTextSetTextFlags(Child(CHILD_VERSION), GR_FONT_SHADOW);
    FrameCreate(Id(), CTLPAGE_STYLE_MULTI_ROW, CHILD_PAGES, UiCtlPageProc);
    HandleChild(CHILD_PAGES, &COptions::OnPageSelected);
    Handle<FrameMsgMoveEnd>(&COptions::SavePlacement);
    Handle<FrameMsgResizeEnd>(&COptions::SavePlacement);
    m_layout.BeginColumn();
    m_layout.AddFrame(CHILD_VERSION, CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM);
    m_layout.AddFrame(CHILD_PAGES, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_FILL_HEIGHT);
    m_layout.End();
    AddPages();
    SelectInitialPage();
    RestorePlacement();
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    OnKeyRemap();
}

void COptions::AddScrolledPage(Page page, TextId tab, FrameProc proc, FrameParam param) {
    const CtlViewPage content = {.styles = FRAME_STYLE_NONE, .proc = proc, .param = param};
    CtlPageAddPage(Child(CHILD_PAGES), TextEncode(tab), CTLVIEW_STYLE_SCROLL_RIGHT, page, UiCtlViewProc,
                   &content);
}

// The pages for key bindings and window layout are disabled in the pre-game, where they have no effect.
void COptions::AddPages() {
    constexpr TextId TEXT_GENERAL{38697}, TEXT_GRAPHICS{38700}, TEXT_AUDIO{38701}, TEXT_KEYS{38699},
        TEXT_CUSTOMIZE{38698};
    const FrameId pageControl = Child(CHILD_PAGES);
    const bool isPregame = IsPregame();
    AddScrolledPage(PAGE_GENERAL, TEXT_GENERAL, DlgOptGeneralProc, &isPregame);
    AddScrolledPage(PAGE_GRAPHICS, TEXT_GRAPHICS, DlgOptGraphicsProc);
    AddScrolledPage(PAGE_AUDIO, TEXT_AUDIO, DlgOptAudioProc);
    CtlPageAddPage(pageControl, TextEncode(TEXT_KEYS), FRAME_STYLE_NONE, PAGE_KEYS,
                   isPregame ? EmptyPageProc : DlgKeyProc);
    CtlPageAddPage(pageControl, TextEncode(TEXT_CUSTOMIZE), FRAME_STYLE_NONE, PAGE_CUSTOMIZE,
                   isPregame ? EmptyPageProc : DlgCustomizeProc);
    if (!isPregame) return;
    CtlPageDisablePage(pageControl, PAGE_KEYS);
    CtlPageDisablePage(pageControl, PAGE_CUSTOMIZE);
}

void COptions::SelectInitialPage() {
    const FrameId pageControl = Child(CHILD_PAGES);
    const i32 page = FrameTestStyles(Id(), DLG_OPTIONS_CUSTOMIZE) ? PAGE_CUSTOMIZE : s_lastPage;
    if (!CtlPageIsPageEnabled(pageControl, page)) return;
    CtlPageSelectPage(pageControl, page);
    FrameBroadcast(UiPlacementShowHandles{page == PAGE_CUSTOMIZE});
}

void COptions::OnPageSelected(const PageSelected & selected) {
    const i32 page = selected.page;
    if (!FrameTestStyles(Id(), DLG_OPTIONS_CUSTOMIZE)) s_lastPage = page;
    FrameBroadcast(UiPlacementShowHandles{page == PAGE_CUSTOMIZE});
}

// --- placement

void COptions::RestorePlacement() {
    PrefPlacement placement;
    PrefGetWindow(GetPlacementPref(), &placement);
    // Other anchors: never saved by SavePlacement.
    if ((placement.flags & ~PREF_PLACEMENT_SHOWN) != (PREF_PLACEMENT_LEFT | PREF_PLACEMENT_TOP)) return;
    UiApplyPlacement(Id(), GetPlacementPref());
}

void COptions::SavePlacement() {
    const FrameGeometry geometry = FrameGetGeometry(Id());
    // Preferences measure from the upper edge.
    const f32 bottom = geometry.parentSize.y - geometry.position.y;
    PrefSetWindow(GetPlacementPref(),
                  {.flags = PREF_PLACEMENT_LEFT | PREF_PLACEMENT_TOP |
                            (PrefGetWindowVisible(GetPlacementPref()) ? PREF_PLACEMENT_SHOWN : 0),
                   .x1 = geometry.position.x,
                   .y1 = bottom - geometry.size.y,
                   .x2 = geometry.position.x + geometry.size.x,
                   .y2 = bottom});
}

}  // namespace

FrameId DlgOptionsCreate(FrameId root, u32 childCode, u32 styles) {
    constexpr TextId TEXT_OPTIONS{1345};
    const FrameId dialog = FrameCreate(root, FRAME_STYLE_POPUP | styles, childCode,
                                       UiCtlInstanceProc<COptions>, nullptr, u"Options");
    if (!dialog) return FRAME_NONE;
    FrameSubclass(dialog, UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_RESIZE);
    if (styles & DLG_OPTIONS_PREGAME)  // else Escape would reach the screen's button that logs out
        FrameRegisterKey(dialog, OS_KEY_ESCAPE, FRAME_KEY_PRIORITY);
    FrameSetTitle(dialog, TextEncode(TEXT_OPTIONS));
    FrameSetForm(root, u"UiOptions");
    return dialog;
}
