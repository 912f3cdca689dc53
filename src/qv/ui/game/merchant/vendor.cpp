// The merchant's window: a tab per service.
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/game/view/gmwindows.h"

namespace {

struct TabRow {
    FrameProc proc;
    TextId name;
};
// Indexed by service number, so the order of the rows must match the numbering of the services. A
// row without a procedure keeps its place in the table, but AddService() makes no tab for it.
constexpr TabRow TABS[CHAR_SERVICES] = {
    {VnAccountNameProc, TextId{58765}},  {VnBuyProc, TextId{964}},
    {VnCollectProc, TextId{968}},        {VnCraftProc, TextId{972}},
    {VnCustomizeProc, TextId{977}},      {VnGuildServicesProc, TextId{980}},
    {VnGuildFactionProc, TextId{1008}},  {nullptr, TEXT_NONE},
    {VnGuildRegisterProc, TextId{1023}}, {VnGuildTabardProc, TextId{1036}},
    {VnLearnSkillProc, TextId{1038}},    {VnSellProc, TextId{1045}},
    {VnTradeBuyProc, TextId{1049}},      {VnTradeSellProc, TextId{1056}},
    {VnUnlockHeroProc, TextId{36206}},   {VnUnlockItemProc, TextId{1071}},
    {VnUnlockSkillProc, TextId{1077}},
};

class CVendor final : public UiCtlInstance {
public:
    // Ignores offers with an unknown service, offers beyond the page limit and services without a
    // tab. The range check has to come before the table is indexed.
    void AddService(const ServiceOffer & offer) {
        constexpr i32 MAX_PAGES = CHAR_SERVICES;
        if (offer.service >= CHAR_SERVICES || m_pageCount >= MAX_PAGES) return;
        const TabRow & tab = TABS[offer.service];
        if (!tab.proc) return;
        // The offer becomes the creation parameter of the tab, which reads its goods and prices
        // from it, as CBuy::OnCreate() does. The page count before the increment is the new page's
        // code.
        CtlPageAddPage(Child(CHILD_PAGES), TextEncode(tab.name), FRAME_STYLE_NONE, m_pageCount++, tab.proc,
                       &offer);
        FrameRecalcSize(Id());
    }

private:
    static constexpr u32 CHILD_PAGES = 0;

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT | CTLPAGE_STYLE_HIDE_SINGLE,
                    CHILD_PAGES, UiCtlPageProc);
        HandleChild<PageSelected>(CHILD_PAGES, &CVendor::OnTabSwitched);
        HandleChild(CHILD_PAGES, &CVendor::OnTabNotified);
    }
    // Calls OnTabLeft() on every page, the newly opened one included, rather than keeping track of
    // which page was open before.
    void OnTabSwitched() {
        for (i32 page = 0; page < m_pageCount; ++page)
            CtlCall(CtlPageGetPageFrame(Child(CHILD_PAGES), page), &VnTab::OnTabLeft);
    }
    // A tab can't destroy the window directly; its request arrives wrapped in the page control's
    // notification.
    void OnTabNotified(const PageNotified & notify) {
        if (notify.notification.Is<VnCloseVendor>()) FrameDestroy(Id());
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = FrameCalcSize(Child(CHILD_PAGES), msg.limit);
    }

    // Also the code of the next page. Pages are only added, so the codes 0 to m_pageCount - 1 have
    // no gaps, which OnTabSwitched() relies on.
    i32 m_pageCount = 0;
};

}  // namespace

void VendorProc(const FrameMsg & msg) { UiCtlInstanceProc<CVendor>(msg); }
void GmVendorAddService(FrameId vendor, const ServiceOffer & offer) {
    CtlCall(vendor, &CVendor::AddService, offer);
}
