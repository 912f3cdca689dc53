#include "engine/controls/view/ctlpage.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlinstance.h"
#include <algorithm>
#include <vector>

namespace {

constexpr i32 NO_PAGE = -1;

// The child code of a page is its own code. The child code of its tab is the bitwise complement.
constexpr u32 ToPageCode(i32 page) { return static_cast<u32>(page); }
constexpr u32 ToTabCode(i32 page) { return static_cast<u32>(~page); }
constexpr bool IsTab(u32 childCode) { return static_cast<i32>(childCode) < 0; }

struct CtlPageSkin {  // class that a skin has added to a page or a tab
    u32 classIndex = 0;
    FrameProc proc = nullptr;
};

class CtlPage : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    void AddPage(const CodedChar * tab, u32 styles, i32 page, FrameProc proc, FrameParam param);
    i32 Current() const { return m_currentPage; }
    void Select(i32 page, CtlNotification notification);
    void EnablePage(i32 page, bool isEnabled);
    bool IsPageEnabled(i32 page) const { return VERIFY(TabFrame(page)) && FrameIsEnabled(TabFrame(page)); }

private:
    void OnChildNotify(const FrameNotifyMsg & notify);

    void SetPageCurrent(i32 page, bool isCurrent);

    FrameId PageFrame(i32 page) const { return FrameGetChild(Id(), ToPageCode(page)); }
    FrameId TabFrame(i32 page) const { return FrameGetChild(Id(), ToTabCode(page)); }
    enum ChildKind : bool {
        PAGES,
        TABS,
    };
    std::vector<FrameId> Children(ChildKind kind) const;
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    bool IsTabRowHidden() const { return Has(CTLPAGE_STYLE_HIDE_SINGLE) && Children(TABS).size() < 2; }
    CtlPageMsgMetrics QueryMetrics() const;
    void ApplySkin();

    void LayOut(const Coord2f & size);
    f32 LayOutTabs(const Coord2f & size, const CtlPageMsgMetrics & metrics);
    Coord2f Measure(const Coord2f & limit) const;

    struct Entry {
        i32 page;
        CtlPageSkin pageSkin;
        CtlPageSkin tabSkin;
    };
    std::vector<Entry> m_entries;
    i32 m_currentPage = NO_PAGE;
    f32 m_additionalRows = 0;  // rows of tabs after the first one
};

}  // namespace

std::vector<FrameId> CtlPage::Children(ChildKind kind) const {
    std::vector<FrameId> children;
    for (const FrameId child : FrameGetChildren(Id()))
        if (IsTab(FrameGetChildId(child)) == (kind == TABS)) children.push_back(child);
    return children;
}

CtlPageMsgMetrics CtlPage::QueryMetrics() const {
    return FrameQuery(Id(), CtlPageMsgMetrics{.isTabRowHidden = IsTabRowHidden()});
}

// --- pages --------------------------------------------------------------------------------------------

static void SetSkinClass(FrameId frame, CtlPageSkin * skin, FrameProc proc) {
    if (!skin->classIndex)
        skin->classIndex = FrameSubclass(frame, proc);
    else if (skin->proc != proc)
        FrameSetClassProc(frame, skin->classIndex, proc);
    skin->proc = proc;
}

// The skin may use other classes for a single page without tabs.
void CtlPage::ApplySkin() {
    const CtlPageMsgMetrics metrics = QueryMetrics();
    for (Entry & entry : m_entries) {
        SetSkinClass(PageFrame(entry.page), &entry.pageSkin, metrics.pageClass);
        SetSkinClass(TabFrame(entry.page), &entry.tabSkin, metrics.tabClass);
        FrameShow(TabFrame(entry.page), !metrics.isTabRowHidden);
    }
}

void CtlPage::AddPage(const CodedChar * caption, u32 styles, i32 code, FrameProc proc, FrameParam param) {
    constexpr u32 TAB_STYLES = FRAME_STYLE_RELAYOUT_PARENT | CTLBTN_STYLE_ON_PRESS;
    if (!VERIFY(!IsTab(ToPageCode(code))) || !VERIFY(!PageFrame(code))) return;
    const FrameId pageFrame = FrameCreate(Id(), styles | FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_HIDDEN,
                                          ToPageCode(code), proc, param);
    if (!pageFrame) return;
    const FrameId tab = FrameCreate(Id(), TAB_STYLES, ToTabCode(code), CtlBtnProc, caption);
    if (!tab) return;
    FrameSetDepth(tab, FRAME_DEPTH_BELOW);  // below the page
    m_entries.push_back({.page = code, .pageSkin = {}, .tabSkin = {}});
    ApplySkin();
    if (m_currentPage == NO_PAGE) Select(code, CTL_SILENT);
    FrameContentClear(Id());
    FrameInvalidateLayout(Id());
}

void CtlPage::SetPageCurrent(i32 page, bool isCurrent) {
    if (const FrameId frame = PageFrame(page)) FrameShow(frame, isCurrent);
    if (const FrameId tab = TabFrame(page)) {
        CtlBtnSetChecked(tab, isCurrent);
        // Only the current tab is drawn over the page.
        FrameSetDepth(tab, isCurrent ? FRAME_DEPTH_ABOVE : FRAME_DEPTH_BELOW);
    }
}

void CtlPage::Select(i32 page, CtlNotification notification) {
    if (!VERIFY(!IsTab(ToPageCode(page))) || page == m_currentPage || !VERIFY(PageFrame(page))) return;
    if (m_currentPage != NO_PAGE) SetPageCurrent(m_currentPage, false);
    m_currentPage = page;
    SetPageCurrent(page, true);
    if (IsDestroyed()) return;
    FrameContentClear(Id());  // causes a redraw
    FrameInvalidateLayout(Id());
    if (Has(CTLPAGE_STYLE_OWN_HEIGHT | CTLPAGE_STYLE_OWN_WIDTH)) FrameRecalcSize(Id());
    if (!IsDestroyed()) FrameActivate(Id());
    if (notification == CTL_NOTIFY && !IsDestroyed()) Notify(PageSelected{page});
}

void CtlPage::EnablePage(i32 page, bool isEnabled) {
    if (VERIFY(!IsTab(ToPageCode(page))) && VERIFY(TabFrame(page))) FrameEnable(TabFrame(page), isEnabled);
}

// --- layout -------------------------------------------------------------------------------------------

// Reduces the width of the widest tabs until all fit. Returns the maximum width of a tab.
static f32 CalcMaxTabWidth(const std::vector<f32> & widths, f32 available, f32 gap) {
    constexpr f32 UNLIMITED = 1e6f;
    const f32 equalWidth = std::max(0.0f, available / static_cast<f32>(widths.size()));
    const auto sumWidths = [&](f32 maxWidth) {
        f32 total = 0;
        for (const f32 width : widths) total += std::min(width, maxWidth) + gap;
        return total;
    };
    f32 maxWidth = UNLIMITED;
    while (sumWidths(maxWidth) > available) {
        f32 nextWidth = 0;
        for (const f32 width : widths)
            if (width < maxWidth) nextWidth = std::max(nextWidth, width);
        if (nextWidth <= equalWidth)
            return sumWidths(equalWidth) <= available ? equalWidth : std::max(0.0f, equalWidth - gap);
        maxWidth = nextWidth;
    }
    return maxWidth;
}

// Returns the lower end of the tabs.
f32 CtlPage::LayOutTabs(const Coord2f & size, const CtlPageMsgMetrics & metrics) {
    const bool hasMultipleRows = Has(CTLPAGE_STYLE_MULTI_ROW);
    std::vector<FrameId> tabs = Children(TABS);
    std::erase_if(tabs, [](FrameId tab) { return !FrameIsShown(tab); });
    std::vector<f32> widths;
    for (const FrameId tab : tabs) widths.push_back(FrameCalcSize(tab, {}).x);
    const f32 maxWidth = hasMultipleRows || tabs.empty()
                             ? size.x
                             : CalcMaxTabWidth(widths, size.x - metrics.left, metrics.gap);

    Coord2f position = {metrics.left, size.y - metrics.height};
    for (usize i = 0; i < tabs.size(); ++i) {
        const f32 width = std::max(std::min(widths[i], maxWidth), metrics.minWidth);
        if (hasMultipleRows && position.x > metrics.left && position.x + width + metrics.gap > size.x)
            position = {metrics.left, position.y - metrics.height};
        FrameSetRect(tabs[i], position, {width, metrics.height});
        position.x += width + metrics.gap;
    }
    return position.y;
}

void CtlPage::LayOut(const Coord2f & size) {
    const CtlPageMsgMetrics metrics = QueryMetrics();
    f32 height = size.y;
    if (!metrics.isTabRowHidden) {
        const f32 tabsBottom = LayOutTabs(size, metrics);
        height = std::max(0.0f, tabsBottom - metrics.gapBelow);
        const f32 additionalRows =
            MathRound((size.y - metrics.height - tabsBottom) / std::max(1.0f, metrics.height));
        if (CtlSetIfChanged(&m_additionalRows, additionalRows) && Has(CTLPAGE_STYLE_MULTI_ROW))
            FrameRecalcSize(Id());
    }
    if (IsDestroyed()) return;
    for (const FrameId page : Children(PAGES)) FrameSetRect(page, {0, 0}, {size.x, height});
}

Coord2f CtlPage::Measure(const Coord2f & limit) const {
    const CtlPageMsgMetrics metrics = QueryMetrics();
    const f32 rowsHeight =
        metrics.isTabRowHidden ? 0 : (1 + m_additionalRows) * metrics.height + metrics.gapBelow;
    Coord2f size = {0, 0};
    for (const FrameId page : Children(PAGES)) {
        const bool isCurrent = FrameGetChildId(page) == ToPageCode(m_currentPage);
        const Coord2f pageSize = FrameCalcSize(page, {limit.x, std::max(1.0f, limit.y - rowsHeight)});
        if (isCurrent || !Has(CTLPAGE_STYLE_OWN_WIDTH)) size.x = std::max(size.x, pageSize.x);
        if (isCurrent || !Has(CTLPAGE_STYLE_OWN_HEIGHT)) size.y = std::max(size.y, pageSize.y);
    }
    return {size.x, size.y + rowsHeight};
}

// --- messages -----------------------------------------------------------------------------------------

void CtlPage::OnChildNotify(const FrameNotifyMsg & notify) {
    if (notify.isFromSystem) return;
    const i32 code = static_cast<i32>(notify.childCode);
    if (!IsTab(notify.childCode))
        Notify(PageNotified{code, notify});
    else if (notify.Is<BtnClicked>())
        Select(~code, CTL_NOTIFY);  // a tab's code is the complement of its page's
}

void CtlPage::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgChildNotify::ID: OnChildNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: LayOut(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case CtlPageMsgMetrics::ID: return;  // the default values apply
    }
    FrameCallBaseProc(msg);
}

void CtlPageProc(const FrameMsg & msg) { CtlInstanceProc<CtlPage>(msg); }

FrameId CtlPageAddPage(FrameId control, const CodedChar * caption, u32 styles, i32 page, FrameProc proc,
                       FrameParam param) {
    CtlCall(control, &CtlPage::AddPage, caption, styles, page, proc, param);
    return FrameIsValid(control) ? CtlPageGetPageFrame(control, page) : FRAME_NONE;
}
FrameId CtlPageGetPageFrame(FrameId control, i32 page) {
    return VERIFY(page >= 0) ? FrameGetChild(control, ToPageCode(page)) : FRAME_NONE;
}
void CtlPageSelectPage(FrameId control, i32 page) { CtlCall(control, &CtlPage::Select, page, CTL_SILENT); }
i32 CtlPageGetCurrent(FrameId control) { return CtlCallOr(NO_PAGE, control, &CtlPage::Current); }
void CtlPageEnablePage(FrameId control, i32 page) { CtlCall(control, &CtlPage::EnablePage, page, true); }
void CtlPageDisablePage(FrameId control, i32 page) { CtlCall(control, &CtlPage::EnablePage, page, false); }
bool CtlPageIsPageEnabled(FrameId control, i32 page) {
    return CtlCall(control, &CtlPage::IsPageEnabled, page);
}
