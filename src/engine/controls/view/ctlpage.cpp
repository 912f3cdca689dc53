#include "engine/controls/view/ctlpage.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlinstance.h"
#include <algorithm>
#include <vector>

namespace {

struct NewPage {
    const CodedChar * tab;
    u32 styles;
    i32 page;
    FrameProc proc;
    FrameParam param;
};
struct PageState {
    i32 page;
    bool isEnabled;
};

class CtlPage;
using AddPage = CtlMsg<CtlPage, 70, NewPage>;
using DisablePage = CtlMsg<CtlPage, 71, i32>;
using EnablePage = CtlMsg<CtlPage, 72, i32>;
using GetCurrent = CtlMsg<CtlPage, 73, i32>;
using IsPageEnabled = CtlMsg<CtlPage, 76, PageState>;
using SelectPage = CtlMsg<CtlPage, 77, i32>;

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

private:
    bool OnControlMessage(const FrameMsg & msg);  // false: it is none
    void OnChildNotify(const FrameNotifyMsg & notify);

    void Add(const NewPage & page);
    void Select(i32 page, bool notifies);
    void Enable(i32 page, bool isEnabled);
    void Mark(i32 page, bool isCurrent);

    FrameId Page(i32 page) const { return FrameGetChild(Id(), PageCode(page)); }
    FrameId Tab(i32 page) const { return FrameGetChild(Id(), TabCode(page)); }
    std::vector<FrameId> Children(bool areTabs) const;
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    bool IsRowHidden() const { return Has(CTLPAGE_STYLE_HIDE_SINGLE) && Children(true).size() < 2; }
    CtlPageMsgMetrics AskMetrics() const;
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

CtlPageMsgMetrics CtlPage::AskMetrics() const {
    return FrameAsk(Id(), CtlPageMsgMetrics{.isRowHidden = IsRowHidden()});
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
    const CtlPageMsgMetrics metrics = AskMetrics();
    for (Entry & entry : m_entries) {
        Dress(Page(entry.page), &entry.pageSkin, metrics.pageClass);
        Dress(Tab(entry.page), &entry.tabSkin, metrics.tabClass);
        FrameShow(Tab(entry.page), !metrics.isRowHidden);
    }
}

void CtlPage::Add(const NewPage & given) {
    constexpr u32 TAB_STYLES = FRAME_STYLE_RELAYOUT_PARENT | CTLBTN_STYLE_ON_PRESS;
    if (!VERIFY(!IsTab(PageCode(given.page))) || !VERIFY(!Page(given.page))) return;
    const FrameId page = FrameCreate(Id(), given.styles | FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_HIDDEN,
                                     PageCode(given.page), given.proc, given.param);
    if (!page) return;
    const FrameId tab = FrameCreate(Id(), TAB_STYLES, TabCode(given.page), CtlBtnProc, given.tab);
    if (!tab) return;
    FrameSetDepth(tab, -1);
    m_entries.push_back({given.page, {}, {}});
    DressAll();
    if (m_current == NO_PAGE) Select(given.page, false);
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
    if (IsGone()) return;
    FrameContentClear(Id());
    FrameInvalidateLayout(Id());
    if (Has(CTLPAGE_STYLE_OWN_HEIGHT | CTLPAGE_STYLE_OWN_WIDTH)) FrameRecalcSize(Id());
    if (!IsGone()) FrameActivate(Id());
    if (notifies && !IsGone()) Notify(PageSelected{page});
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
    const bool hasRows = Has(CTLPAGE_STYLE_ROWS);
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
    const CtlPageMsgMetrics metrics = AskMetrics();
    f32 height = size.y;
    if (!metrics.isRowHidden) {
        const f32 end = PlaceTabs(size, metrics);
        height = std::max(0.0f, end - metrics.gapBelow);
        const f32 moreRows = MathRound((size.y - metrics.height - end) / std::max(1.0f, metrics.height));
        if (CtlChange(&m_moreRows, moreRows) && Has(CTLPAGE_STYLE_ROWS)) FrameRecalcSize(Id());
    }
    if (IsGone()) return;
    for (const FrameId page : Children(false)) FrameSetRect(page, {0, 0}, {size.x, height});
}

Coord2f CtlPage::Measure(const Coord2f & limit) const {
    const CtlPageMsgMetrics metrics = AskMetrics();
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
    if (notify.isOfFrame) return;
    const i32 code = static_cast<i32>(notify.childCode);
    if (!IsTab(notify.childCode))
        Notify(PageNotified{code, notify});
    else if (notify.Is<BtnClicked>())
        Select(~code, true);
}

bool CtlPage::OnControlMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case AddPage::ID: Add(msg.Data<AddPage>().value); return true;
    case DisablePage::ID: Enable(msg.Data<DisablePage>().value, false); return true;
    case EnablePage::ID: Enable(msg.Data<EnablePage>().value, true); return true;
    case GetCurrent::ID: msg.Data<GetCurrent>().value = m_current; return true;
    case IsPageEnabled::ID: {
        PageState & state = msg.Data<IsPageEnabled>().value;
        const FrameId tab = Tab(state.page);
        state.isEnabled = VERIFY(tab) && FrameIsEnabled(tab);
        return true;
    }
    case SelectPage::ID: Select(msg.Data<SelectPage>().value, false); return true;
    case CtlPageMsgMetrics::ID: return true;  // as it came
    }
    return false;
}

void CtlPage::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgChildNotify::ID: OnChildNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: Lay(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    default:
        if (OnControlMessage(msg)) return;
    }
    FrameCallBaseProc(msg);
}

void CtlPageProc(const FrameMsg & msg) { CtlInstanceProc<CtlPage>(msg); }

FrameId CtlPageAddPage(FrameId control, const CodedChar * tab, u32 styles, i32 page, FrameProc proc,
                       FrameParam param) {
    FrameSend(control, AddPage{{tab, styles, page, proc, param}});
    return FrameIsValid(control) ? CtlPageGetPageFrame(control, page) : FRAME_NONE;
}
FrameId CtlPageGetPageFrame(FrameId control, i32 page) {
    return VERIFY(page >= 0) ? FrameGetChild(control, PageCode(page)) : FRAME_NONE;
}
void CtlPageSelectPage(FrameId control, i32 page) { FrameSend(control, SelectPage{page}); }
i32 CtlPageGetCurrent(FrameId control) { return FrameAsk(control, GetCurrent{NO_PAGE}).value; }
void CtlPageEnablePage(FrameId control, i32 page) { FrameSend(control, EnablePage{page}); }
void CtlPageDisablePage(FrameId control, i32 page) { FrameSend(control, DisablePage{page}); }
bool CtlPageIsPageEnabled(FrameId control, i32 page) {
    return FrameAsk(control, IsPageEnabled{{page, false}}).value.isEnabled;
}
