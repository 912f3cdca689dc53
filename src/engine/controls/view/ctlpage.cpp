#include "engine/controls/view/ctlpage.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlinstance.h"
#include <algorithm>
#include <vector>

namespace {

constexpr i32 NO_PAGE = -1;

// A page is the child with its own code, and its tab the child with the code's complement.
constexpr u32 PageCode(i32 page) { return static_cast<u32>(page); }
constexpr u32 TabCode(i32 page) { return static_cast<u32>(~page); }
constexpr bool IsTab(u32 childCode) { return static_cast<i32>(childCode) < 0; }

struct CtlPageSkin {  // the class that a skin put on a page or a tab
    u32 classIndex = 0;
    FrameProc proc = nullptr;
};

class CtlPage : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    void Add(const CodedChar * tab, u32 styles, i32 page, FrameProc proc, FrameParam param);
    i32 Current() const { return m_current; }
    void Select(i32 page, bool notifies);
    void Enable(i32 page, bool isEnabled);
    bool IsPageEnabled(i32 page) const { return VERIFY(Tab(page)) && FrameIsEnabled(Tab(page)); }

private:
    void OnChildNotify(const FrameNotifyMsg & notify);

    void Mark(i32 page, bool isCurrent);

    FrameId Page(i32 page) const { return FrameGetChild(Id(), PageCode(page)); }
    FrameId Tab(i32 page) const { return FrameGetChild(Id(), TabCode(page)); }
    std::vector<FrameId> Children(bool areTabs) const;
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    bool IsRowHidden() const { return Has(CTLPAGE_STYLE_HIDE_SINGLE) && Children(true).size() < 2; }
    CtlPageMsgMetrics QueryMetrics() const;
    void DressAll();

    void Lay(const Coord2f & size);
    f32 PlaceTabs(const Coord2f & size, const CtlPageMsgMetrics & metrics);
    Coord2f Measure(const Coord2f & limit) const;

    struct Entry {
        i32 page;
        CtlPageSkin pageSkin;
        CtlPageSkin tabSkin;
    };
    std::vector<Entry> m_entries;
    i32 m_current = NO_PAGE;
    f32 m_moreRows = 0;  // of tabs, beyond the first
};

}  // namespace

std::vector<FrameId> CtlPage::Children(bool areTabs) const {
    std::vector<FrameId> children;
    for (const FrameId child : FrameGetChildren(Id()))
        if (IsTab(FrameGetChildId(child)) == areTabs) children.push_back(child);
    return children;
}

CtlPageMsgMetrics CtlPage::QueryMetrics() const {
    return FrameQuery(Id(), CtlPageMsgMetrics{.isRowHidden = IsRowHidden()});
}

// --- pages --------------------------------------------------------------------------------------------

static void Dress(FrameId frame, CtlPageSkin * skin, FrameProc proc) {
    if (!skin->classIndex)
        skin->classIndex = FrameSubclass(frame, proc);
    else if (skin->proc != proc)
        FrameSetClassProc(frame, skin->classIndex, proc);
    skin->proc = proc;
}

// A single page without a tab may look different from several with theirs.
void CtlPage::DressAll() {
    const CtlPageMsgMetrics metrics = QueryMetrics();
    for (Entry & entry : m_entries) {
        Dress(Page(entry.page), &entry.pageSkin, metrics.pageClass);
        Dress(Tab(entry.page), &entry.tabSkin, metrics.tabClass);
        FrameShow(Tab(entry.page), !metrics.isRowHidden);
    }
}

void CtlPage::Add(const CodedChar * caption, u32 styles, i32 number, FrameProc proc, FrameParam param) {
    constexpr u32 TAB_STYLES = FRAME_STYLE_RELAYOUT_PARENT | CTLBTN_STYLE_ON_PRESS;
    if (!VERIFY(!IsTab(PageCode(number))) || !VERIFY(!Page(number))) return;
    const FrameId page = FrameCreate(Id(), styles | FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_HIDDEN,
                                     PageCode(number), proc, param);
    if (!page) return;
    const FrameId tab = FrameCreate(Id(), TAB_STYLES, TabCode(number), CtlBtnProc, caption);
    if (!tab) return;
    FrameSetDepth(tab, -1);
    m_entries.push_back({number, {}, {}});
    DressAll();
    if (m_current == NO_PAGE) Select(number, false);
    FrameContentClear(Id());
    FrameInvalidateLayout(Id());
}

void CtlPage::Mark(i32 page, bool isCurrent) {
    if (const FrameId frame = Page(page)) FrameShow(frame, isCurrent);
    if (const FrameId tab = Tab(page)) {
        CtlBtnSetChecked(tab, isCurrent);
        FrameSetDepth(tab, isCurrent ? 1 : -1);
    }
}

void CtlPage::Select(i32 page, bool notifies) {
    if (!VERIFY(!IsTab(PageCode(page))) || page == m_current || !VERIFY(Page(page))) return;
    if (m_current != NO_PAGE) Mark(m_current, false);
    m_current = page;
    Mark(page, true);
    if (IsDestroyed()) return;
    FrameContentClear(Id());
    FrameInvalidateLayout(Id());
    if (Has(CTLPAGE_STYLE_OWN_HEIGHT | CTLPAGE_STYLE_OWN_WIDTH)) FrameRecalcSize(Id());
    if (!IsDestroyed()) FrameActivate(Id());
    if (notifies && !IsDestroyed()) Notify(PageSelected{page});
}

void CtlPage::Enable(i32 page, bool isEnabled) {
    if (VERIFY(!IsTab(PageCode(page))) && VERIFY(Tab(page))) FrameEnable(Tab(page), isEnabled);
}

// --- layout -------------------------------------------------------------------------------------------

// The widest tabs give way first. Gives how wide a tab may be at most.
static f32 FitTabs(const std::vector<f32> & widths, f32 room, f32 gap) {
    constexpr f32 NO_CAP = 1e6f;
    const f32 share = std::max(0.0f, room / static_cast<f32>(widths.size()));
    const auto sum = [&](f32 cap) {
        f32 width = 0;
        for (const f32 each : widths) width += std::min(each, cap) + gap;
        return width;
    };
    f32 cap = NO_CAP;
    while (sum(cap) > room) {
        f32 next = 0;
        for (const f32 width : widths)
            if (width < cap) next = std::max(next, width);
        if (next <= share) return sum(share) <= room ? share : std::max(0.0f, share - gap);
        cap = next;
    }
    return cap;
}

f32 CtlPage::PlaceTabs(const Coord2f & size, const CtlPageMsgMetrics & metrics) {  // gives where they end
    const bool hasRows = Has(CTLPAGE_STYLE_MULTI_ROW);
    std::vector<FrameId> tabs = Children(true);
    std::erase_if(tabs, [](FrameId tab) { return !FrameIsShown(tab); });
    std::vector<f32> widths;
    for (const FrameId tab : tabs) widths.push_back(FrameCalcSize(tab, {0, 0}).x);
    const f32 most = hasRows || tabs.empty() ? size.x : FitTabs(widths, size.x - metrics.left, metrics.gap);

    Coord2f place = {metrics.left, size.y - metrics.height};
    for (usize i = 0; i < tabs.size(); ++i) {
        const f32 width = std::max(std::min(widths[i], most), metrics.minWidth);
        if (hasRows && place.x > metrics.left && place.x + width + metrics.gap > size.x)
            place = {metrics.left, place.y - metrics.height};
        FrameSetRect(tabs[i], place, {width, metrics.height});
        place.x += width + metrics.gap;
    }
    return place.y;
}

void CtlPage::Lay(const Coord2f & size) {
    const CtlPageMsgMetrics metrics = QueryMetrics();
    f32 height = size.y;
    if (!metrics.isRowHidden) {
        const f32 end = PlaceTabs(size, metrics);
        height = std::max(0.0f, end - metrics.gapBelow);
        const f32 moreRows = MathRound((size.y - metrics.height - end) / std::max(1.0f, metrics.height));
        if (CtlSetIfChanged(&m_moreRows, moreRows) && Has(CTLPAGE_STYLE_MULTI_ROW)) FrameRecalcSize(Id());
    }
    if (IsDestroyed()) return;
    for (const FrameId page : Children(false)) FrameSetRect(page, {0, 0}, {size.x, height});
}

Coord2f CtlPage::Measure(const Coord2f & limit) const {
    const CtlPageMsgMetrics metrics = QueryMetrics();
    const f32 rows = metrics.isRowHidden ? 0 : (1 + m_moreRows) * metrics.height + metrics.gapBelow;
    Coord2f size = {0, 0};
    for (const FrameId page : Children(false)) {
        const bool isCurrent = FrameGetChildId(page) == PageCode(m_current);
        const Coord2f own = FrameCalcSize(page, {limit.x, std::max(1.0f, limit.y - rows)});
        if (isCurrent || !Has(CTLPAGE_STYLE_OWN_WIDTH)) size.x = std::max(size.x, own.x);
        if (isCurrent || !Has(CTLPAGE_STYLE_OWN_HEIGHT)) size.y = std::max(size.y, own.y);
    }
    return {size.x, size.y + rows};
}

// --- messages -----------------------------------------------------------------------------------------

void CtlPage::OnChildNotify(const FrameNotifyMsg & notify) {
    if (notify.isFromSystem) return;
    const i32 code = static_cast<i32>(notify.childCode);
    if (!IsTab(notify.childCode))
        Notify(PageNotified{code, notify});
    else if (notify.Is<BtnClicked>())
        Select(~code, true);
}

void CtlPage::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgChildNotify::ID: OnChildNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: Lay(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case CtlPageMsgMetrics::ID: return;  // as it came
    }
    FrameCallBaseProc(msg);
}

void CtlPageProc(const FrameMsg & msg) { CtlInstanceProc<CtlPage>(msg); }

FrameId CtlPageAddPage(FrameId control, const CodedChar * tab, u32 styles, i32 page, FrameProc proc,
                       FrameParam param) {
    CtlCall(control, &CtlPage::Add, tab, styles, page, proc, param);
    return FrameIsValid(control) ? CtlPageGetPageFrame(control, page) : FRAME_NONE;
}
FrameId CtlPageGetPageFrame(FrameId control, i32 page) {
    return VERIFY(page >= 0) ? FrameGetChild(control, PageCode(page)) : FRAME_NONE;
}
void CtlPageSelectPage(FrameId control, i32 page) { CtlCall(control, &CtlPage::Select, page, false); }
i32 CtlPageGetCurrent(FrameId control) { return CtlCallOr(NO_PAGE, control, &CtlPage::Current); }
void CtlPageEnablePage(FrameId control, i32 page) { CtlCall(control, &CtlPage::Enable, page, true); }
void CtlPageDisablePage(FrameId control, i32 page) { CtlCall(control, &CtlPage::Enable, page, false); }
bool CtlPageIsPageEnabled(FrameId control, i32 page) {
    return CtlCall(control, &CtlPage::IsPageEnabled, page);
}
