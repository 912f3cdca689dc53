// NPCs with services for the guild hall, such as a merchant or storage. The guild buys each of them once.
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcliservice.h"
#include "qv/comm/comm.h"
#include "qv/const/constguild.h"
#include "qv/const/consttext.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

// An all-ones value cannot be mistaken for a cell of the icon art, because 0 is a real cell, the
// one of service 1.
constexpr u32 NO_ICON = ~0u;
struct Service {
    TextId name = TEXT_NONE;
    TextId description = TEXT_NONE;
    u32 icon = NO_ICON;
};
// The index is the service number, which is also the bit number in the offer's masks, so the order
// of the entries must not change. Entry 0 keeps the defaults; its missing name keeps it out of the
// list. The icon cells do not simply follow the index: service 11 uses cell 10, but service 12
// uses cell 13 and services 13 and 14 use cells 11 and 12.
constexpr Service SERVICES[GUILD_SERVICES] = {
    {},
    {TextId{986}, TextId{987}, 0},
    {TextId{988}, TextId{989}, 1},
    {TextId{990}, TextId{991}, 2},
    {TextId{992}, TextId{993}, 3},
    {TextId{994}, TextId{995}, 4},
    {TextId{996}, TextId{997}, 5},
    {TextId{998}, TextId{999}, 6},
    {TextId{1000}, TextId{1001}, 7},
    {TextId{1002}, TextId{1003}, 8},
    {TextId{1004}, TextId{1005}, 9},
    {TextId{1006}, TextId{1007}, 10},
    {TextId{79112}, TextId{79113}, 13},
    {TextId{79114}, TextId{79115}, 11},
    {TextId{79116}, TextId{79117}, 12},
};

constexpr TextId TEXT_OWNED{981};

// One list serves each frame that uses ServiceIconProc, both the rows and the large icon of the
// tab. It is opened and closed with the frame class, not with a single frame.
UiArtList s_icons(VN_ART_GUILD_SERVICES);

void ServiceIconProc(const FrameMsg & msg) {  // user data of the frame: the service
    switch (msg.id) {
    case FrameMsgClassInit::ID: s_icons.Open(); return;
    case FrameMsgClassShutdown::ID: s_icons.Close(); return;
    case FrameMsgDraw::ID: {
        // The remainder keeps the index inside the table whatever the user data holds. A frame set
        // to service 0 finds NO_ICON and draws nothing.
        const u32 icon = SERVICES[FrameGetUserData(msg.frame) % GUILD_SERVICES].icon;
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE) && icon != NO_ICON)
            s_icons.Draw(msg.frame, msg.Data<FrameMsgDraw>().clientRect, icon, FRAME_LAYER_IMAGE);
        return;
    }
    }
    FrameCallBaseProc(msg);
}

class CServiceRow final : public GmRow {
public:
    // CGuildServices::Refresh calls this for each row, since a new row has neither a name nor a
    // price. The price and the owned label occupy the same column, so exactly one of them is
    // shown.
    void ShowService(u32 service, bool isOwned) {
        FrameSetUserData(Child(CHILD_ICON), service);
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(SERVICES[service].name));
        GmGoldSetAmount(Child(CHILD_PRICE), ConstGuildGetServiceCost(service));
        FrameShow(Child(CHILD_OWNED), isOwned);
        FrameShow(Child(CHILD_PRICE), !isOwned);
    }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_OWNED,
        CHILD_NAME,
        CHILD_PRICE,
    };

    void OnCreate(FrameParam param) override {
        constexpr u32 STYLES = CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE;
        GmRow::OnCreate(param);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, ServiceIconProc);
        FrameCreate(Id(), STYLES, CHILD_NAME, CtlTextProc);
        FrameSetTextStyle(
            FrameCreate(Id(), STYLES | CTLTEXT_STYLE_RIGHT, CHILD_OWNED, CtlTextProc, TextEncode(TEXT_OWNED)),
            CONST_STYLE_LABEL_DISABLED);
        FrameCreate(Id(), GM_GOLD_NO_DRAG | GM_GOLD_AFFORDABLE, CHILD_PRICE, GmGoldProc);
        // The icon and the coins let the mouse through, so that pointing at them or clicking them
        // counts for the row underneath. The coins are child frames of the price and have to be
        // set one by one.
        FrameIgnoreMouse(Child(CHILD_ICON));
        for (const FrameId coin : FrameGetChildren(Child(CHILD_PRICE))) FrameIgnoreMouse(coin);
    }
    void OnSelected(bool isSelected) override {
        CtlTextSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // The row takes the offered width. Its height is two lines of text or the 24 units of the
        // icon, whichever is larger, plus 4: a font height of 15 gives 34, one of 10 gives 28.
        msg.size = {msg.limit.x, std::max(2 * FrameGetFontHeight(Id()), 24.0f) + 4};
    }
    // The price column sticks to the right edge and the name gets what is left. In a row 376 wide
    // the price starts at 262 and the name runs from 36 to 258, which leaves a gap of 4. In a very
    // narrow row the name keeps a width of 1 instead of a negative one.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 ICON_SIZE = 24, PRICE_WIDTH = 110, PADDING = 4;
        const f32 height = msg.size.y, right = msg.size.x - PRICE_WIDTH - PADDING;
        FrameSetRect(Child(CHILD_ICON), {PADDING, (height - ICON_SIZE) / 2}, {ICON_SIZE, ICON_SIZE});
        FrameSetRect(Child(CHILD_NAME), {ICON_SIZE + 3 * PADDING, 0},
                     {std::max(right - ICON_SIZE - 4 * PADDING, 1.0f), height});
        FrameSetRect(Child(CHILD_PRICE), {right, (height - ICON_SIZE) / 2}, {PRICE_WIDTH, ICON_SIZE});
        FrameSetRect(Child(CHILD_OWNED), {right, 0}, {PRICE_WIDTH, height});
    }
};

class CGuildServices final : public VnTab {
    enum : u32 {
        CHILD_HELP,
        CHILD_BUY,
        CHILD_EXIT,
        CHILD_SERVICES,
        CHILD_ICON,
        CHILD_NAME,
        CHILD_DESCRIPTION,
        CHILD_PRICE,  // either this or CHILD_OWNED is visible
        CHILD_OWNED,
    };

public:
    CGuildServices() : VnTab(SERVICE_GUILD_SERVICES) {}

private:
    void OnCreate(FrameParam param) override;
    void AddServices(u32 offeredServices);
    void Refresh();
    void UpdateBuyButton(u32 service);
    void OnBuyClicked();
    void OnSuccess() override;
    void OnRequestAnswered() override {
        // The request has to be forgotten before Refresh, because UpdateBuyButton keeps the button
        // disabled for as long as a service is requested.
        m_requestedService = GUILD_SERVICES;
        Refresh();
    }
    void OnNotify(const FrameNotifyMsg & notify) override;

    // Without a selection the result is GUILD_SERVICES, one past the last valid index. Callers
    // must compare with it before they use the result as an index or a bit number.
    u32 GetSelectedService() const {
        u32 service = GUILD_SERVICES;
        return CtlFrameListGetSelection(Child(CHILD_SERVICES), &service) ? service : GUILD_SERVICES;
    }
    // The shift binds tighter than the &, so this tests a single bit: with a mask of 6, services 1
    // and 2 are owned and service 3 is not.
    bool IsOwned(u32 service) const { return m_ownedServices >> service & 1; }

    u32 m_ownedServices = 0;  // bit n: service n
    // GUILD_SERVICES means that no purchase is under way. Any smaller value blocks further
    // purchases until the answer arrives.
    u32 m_requestedService = GUILD_SERVICES;
};

// The owned mask is stored first because Refresh reads it, and the rows are added before Refresh
// because it fills in their texts. Without a ServiceOffer the tab stays empty.
void CGuildServices::OnCreate(FrameParam param) {
    constexpr FrameFormBits TOP_FULL_WIDTH = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT;
    constexpr FrameFormBits BOTTOM_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM,
                            BOTTOM_FULL_WIDTH = BOTTOM_RIGHT | FRAME_FORM_LEFT;
    constexpr FrameFormBits BOTTOM_LEFT = FRAME_FORM_LEFT | FRAME_FORM_BOTTOM;
    constexpr Coord2u FORM_SIZE = {376, 456};
    // The list is anchored to all four edges and takes up any extra height, while the controls
    // below it keep their distance from the bottom. CHILD_PRICE and CHILD_OWNED overlap on
    // purpose, as only one of them is visible at a time.
    static constexpr FrameFormControl FORM[] = {
        // child, x, y, width, height, anchored edges
        {CHILD_HELP, 4, 2, 368, 34, TOP_FULL_WIDTH},
        {CHILD_SERVICES, 0, 40, 376, 236, TOP_FULL_WIDTH | FRAME_FORM_BOTTOM},
        {CHILD_ICON, 4, 284, 64, 64, BOTTOM_LEFT},
        {CHILD_NAME, 76, 284, 184, 22, BOTTOM_FULL_WIDTH},
        {CHILD_DESCRIPTION, 76, 310, 298, 110, BOTTOM_FULL_WIDTH},
        {CHILD_BUY, 170, 426, 104, 28, BOTTOM_RIGHT},
        {CHILD_EXIT, 280, 426, 94, 28, BOTTOM_RIGHT},
        {CHILD_PRICE, 262, 283, 110, 24, BOTTOM_RIGHT},
        {CHILD_OWNED, 262, 284, 110, 22, BOTTOM_RIGHT}};
    // Both pages are static because the constexpr table CHILDREN stores their addresses, and only
    // objects with static storage have an address that is a constant expression.
    static constexpr CtlViewPage ROWS = {CTLFRAMELIST_STYLE_KEEP_SELECTION | CTLFRAMELIST_STYLE_AUTO_SELECT,
                                         CtlFrameListSelProc};
    static constexpr CtlViewPage DESCRIPTION = {FRAME_STYLE_NONE, CtlTextMlProc};
    static constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_HELP, nullptr, CtlTextProc, TextId{985}},
        {CHILD_BUY, nullptr, UiCtlBtnProc, TextId{982}, CTLBTN_STYLE_PLAIN},
        {CHILD_EXIT, nullptr, UiCtlBtnProc, TextId{967}, CTLBTN_STYLE_PLAIN},
        {CHILD_ICON, nullptr, ServiceIconProc},
        {CHILD_NAME, nullptr, CtlTextProc},
        {CHILD_PRICE, nullptr, GmGoldProc, TEXT_EMPTY, GM_GOLD_NO_DRAG | GM_GOLD_AFFORDABLE},
        {CHILD_OWNED, nullptr, CtlTextProc, TEXT_OWNED, CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {.code = CHILD_DESCRIPTION,
         .name = nullptr,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &DESCRIPTION},
        {.code = CHILD_SERVICES,
         .name = nullptr,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &ROWS}};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    const auto & offer = *param.As<ServiceOffer>();
    m_ownedServices = offer.ownedGuildServices;
    VnTab::OnCreate(param);
    if (!CreateChildren(CHILDREN)) return;
    FrameSetFormFromTable(Id(), u"VnGuildServices", FORM_SIZE, static_cast<u32>(std::size(FORM)), FORM);
    FrameSubclass(Child(CHILD_SERVICES), UiCtlPanelSkinProc);
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_1);
    FrameSetTextStyle(Child(CHILD_OWNED), CONST_STYLE_LABEL_DISABLED);
    AddServices(offer.offeredGuildServices);
    // A change of the player's gold can alter the reason shown for not being able to buy, so the
    // tab is refreshed then too.
    Listen<GoldChanged>(&CGuildServices::Refresh);
    Refresh();
}

// Each set bit of the mask that has a named service adds a row: 18 (binary 10010) gives rows for
// services 1 and 4. The service number becomes the code of the row, which Refresh and
// GetSelectedService rely on to get from a row back to its service.
void CGuildServices::AddServices(u32 offeredServices) {
    for (u32 service = 0; service < GUILD_SERVICES; ++service)
        if (offeredServices >> service & 1 && SERVICES[service].name != TEXT_NONE)
            CtlFrameListAddItem(Child(CHILD_SERVICES), FRAME_STYLE_NONE, service,
                                UiCtlInstanceProc<CServiceRow>);
}

// Brings the whole tab in line with the owned mask, the selection and the pending request. It
// rebuilds nothing, so it can be called after any change; with no selection it hides the details
// and disables the button.
void CGuildServices::Refresh() {
    const FrameId list = Child(CHILD_SERVICES);
    // The walk asks for the item after the code of the current row and ends when no frame comes
    // back, so an empty list skips the loop.
    for (CtlFrameListItem row = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); row.frame;
         row = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, row.code))
        CtlCall(row.frame, &CServiceRow::ShowService, row.code, IsOwned(row.code));
    const u32 service = GetSelectedService();
    for (const u32 child : {CHILD_ICON, CHILD_NAME, CHILD_DESCRIPTION})
        FrameShow(Child(child), service < GUILD_SERVICES);
    // The range test has to come before IsOwned, which would otherwise look at a bit that belongs
    // to no service.
    FrameShow(Child(CHILD_PRICE), service < GUILD_SERVICES && !IsOwned(service));
    FrameShow(Child(CHILD_OWNED), service < GUILD_SERVICES && IsOwned(service));
    if (service < GUILD_SERVICES) {
        GmGoldSetAmount(Child(CHILD_PRICE), ConstGuildGetServiceCost(service));
        FrameSetUserData(Child(CHILD_ICON), service);
        // New user data alone does not replace what the icon frame has already drawn. Clearing its
        // content makes ServiceIconProc draw the newly selected service.
        FrameContentClear(Child(CHILD_ICON));
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(SERVICES[service].name));
        UiCtlViewSetText(Child(CHILD_DESCRIPTION), TextEncode(SERVICES[service].description));
    }
    UpdateBuyButton(service);
}

void CGuildServices::UpdateBuyButton(u32 service) {
    constexpr TextId TEXT_ALREADY_OWNED{984};
    const bool isReady = m_requestedService >= GUILD_SERVICES && service < GUILD_SERVICES;
    // Returning here also protects the lookups below: GUILD_SERVICES would read past the end of
    // SERVICES.
    if (!isReady) return SetButtonState(CHILD_BUY, isReady, nullptr);
    const CodedChar * name = TextEncode(SERVICES[service].name);
    // An owned service is refused through the text, which takes precedence over a lack of gold;
    // isReady itself does not depend on ownership.
    SetButtonState(CHILD_BUY, isReady,
                   IsOwned(service) ? TextEncode(TEXT_ALREADY_OWNED, {{TEXT_CODED1, name}})
                                    : GetTooExpensiveText(name, ConstGuildGetServiceCost(service)));
}

void CGuildServices::OnBuyClicked() {
    const u32 service = GetSelectedService();
    // The conditions of the button are tested again, so that a second click cannot replace
    // m_requestedService while the first purchase is still unanswered.
    if (service >= GUILD_SERVICES || m_requestedService < GUILD_SERVICES) return;
    const bool wasSent = CharCliGuildBuyService(service, ConstGuildGetServiceCost(service));
    TrackRequestIfSent(wasSent);
    // The service is recorded only if the request went out. Otherwise no answer would come to
    // clear it and the button would stay disabled.
    if (wasSent) m_requestedService = service;
    Refresh();
}

// Adds the bought service to the local mask, so no new offer is needed to see it as owned. It
// needs m_requestedService, so it has to run before OnRequestAnswered resets it; the Refresh there
// shows the new state.
void CGuildServices::OnSuccess() {
    constexpr TextId TEXT_BOUGHT{1834};
    // Without a pending service the shift would set a bit that stands for no service and the name
    // lookup would leave the table.
    if (m_requestedService >= GUILD_SERVICES) return;
    m_ownedServices |= 1u << m_requestedService;
    CommPostCodedText(
        CHAT_NOTICE, TextEncode(TEXT_BOUGHT, {{TEXT_CODED1, TextEncode(SERVICES[m_requestedService].name)}}));
}

void CGuildServices::OnNotify(const FrameNotifyMsg & notify) {
    // While the tab is being destroyed its children may already be gone, so late notifications
    // must not reach Refresh.
    if (FrameIsDestroying(Id())) return;
    if (notify.childCode == CHILD_BUY && notify.Is<BtnClicked>()) return OnBuyClicked();
    if (notify.childCode == CHILD_EXIT && notify.Is<BtnClicked>()) return CloseVendor();
    if (notify.childCode != CHILD_SERVICES) return;
    if (notify.Is<ListSelected>()) return Refresh();
    // Activating a row presses the buy button instead of sending the request directly, so both
    // ways of buying end in OnBuyClicked.
    if (notify.Is<ListActivated>()) CtlBtnClick(Child(CHILD_BUY));
}

}  // namespace

void VnGuildServicesProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildServices>(msg); }
