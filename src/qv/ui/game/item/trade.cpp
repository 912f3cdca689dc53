// A trade with another player: the partner's offer above, the player's own below. A player who was invited first sees
// a prompt to view or decline the trade.
//
// The trade client (tdcli.h) sends one request at a time. Items that must leave the offer are queued until then.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/item/tradecart.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uitip.h"
#include <deque>
#include <string>

namespace {

class CTradeWindow final : public GmDockPanel {  // createParam: a TradeRequested
public:
    void OpenOffers() {
        if (m_isInvited) ViewTrade();
    }
    bool HasStarted() const { return !m_isInvited; }
    PlayerId GetPartner() const { return m_partner; }

private:
    enum ChildCode : u32 {
        CHILD_SUBMIT,  // or changes the submitted offer
        CHILD_CANCEL,
        CHILD_ACCEPT,
        CHILD_PARTNER_NAME,
        CHILD_PARTNER_STATUS,
        CHILD_WARNING,
        CHILD_OWN_NAME,
        CHILD_PARTNER_CART,
        CHILD_OWN_CART,
        CHILD_PARTNER_GOLD,
        CHILD_OWN_GOLD,
        CHILD_CONFIRM,
        CHILD_PROMPT,  // this and the following ones only during the invitation
        CHILD_DECLINE,
        CHILD_VIEW,
    };
    enum Exit {
        EXIT_NONE,
        EXIT_PENDING,  // after the answer to the current request
        EXIT_REQUESTED,
    };

public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    void OnCreate(FrameParam param) override;
    void CreateOffers();
    void Refresh();
    void RefreshPartner();

    // --- events of the trade client
    void OnPartnerActed() {  // any action of the partner means that they accepted the trade
        if (!m_isInvited) PostStartNotice();
        RefreshPartner(), Refresh();
    }
    void OnSubmitted() {  // a changed offer cannot be accepted immediately, so that the player notices it
        constexpr u32 TIMER_ENABLE_ACCEPT = 0;
        m_isAcceptDelayed = m_partnerHasChanged;
        if (m_isAcceptDelayed) FrameSetTimer(Id(), TIMER_ENABLE_ACCEPT, TRADE_ACCEPT_DELAY_MS / 1000.0f);
        OnPartnerActed();
    }
    void OnTimer(const FrameMsgTimer &) override {
        m_isAcceptDelayed = false;
        Refresh();
    }
    void OnPartnerWithdrew() {
        m_partnerHasChanged = true;
        DestroyChild(CHILD_CONFIRM);
        OnPartnerActed();
    }
    void OnPartnerCount(const TradePartnerItemCount & count) {
        m_partnerItemCount = count.count;
        OnPartnerActed();
    }
    void OnServerAnswer();
    void OnRequestRefused() {
        // A locked trade can no longer be cancelled.
        if (TradeCliGetStage() == TRADE_LOCKED) m_exitState = EXIT_NONE;
        m_pendingRemovals.clear();
        OnServerAnswer();
    }
    void PostStartNotice() {
        constexpr TextId TEXT_TRADE_STARTED{1103};
        if (!std::exchange(m_isStartPosted, true))
            CommPostCodedText(CHAT_NOTICE,
                              TextEncode(TEXT_TRADE_STARTED, {{TEXT_STR1, m_partnerName.c_str()}}));
    }
    void OnTradeEnded();
    void OnTradeCompleted();
    void PostOffer(TextId text, const TradeOffer & offer);
    void CloseTrade(u32 sound) {
        if (!m_isInvited) FrameBroadcast(GmTradeEnded{});
        if (IsDestroyed()) return;
        UiPlaySound(sound);
        FrameDestroy(Id());
    }

    // --- input
    void ViewTrade();
    void SubmitOrChange();
    void AcceptOrWarn();
    void AcceptTrade() {
        if (TradeCliGetStage() == TRADE_SUBMITTED && TradeCliHasPartnerOffer() && TradeCliAccept()) Refresh();
    }
    void OnCartAdd(const TradeCartAdd & added) {
        if (TradeCliAddItem(added.item, added.quantity)) Refresh();
    }
    void OnCartRemove(const TradeCartRemove & remove) {
        m_pendingRemovals.push_back({remove.item, remove.quantity});
        SendNextRequest();
    }
    void OnGoldTyped(const GoldTyped & gold) {  // also sent if the player now has less gold than offered
        if (gold.amount < TradeCliGetPlayerOffer().gold && TradeCliGetStage() != TRADE_EDIT) ReopenOffer();
    }
    void OnItemRemoved(const ItemRemoved & removed) {
        for (const TradeItem & offered : TradeCliGetPlayerOffer().items)
            if (offered.item == removed.item) return OnCartRemove({offered.item, offered.quantity});
    }
    void OnItemChanged(const ItemChanged & changed) {
        for (const TradeItem & offered : TradeCliGetPlayerOffer().items)
            if (offered.item == changed.item && offered.quantity > ItemCliGetQuantity(offered.item))
                return OnCartRemove({offered.item, offered.quantity});  // the player has used some of them
        if (!m_isInvited && TradeCliIsOffered(changed.item))
            TradeCartShow(Child(CHILD_OWN_CART), TradeCliGetPlayerOffer());
    }
    void SendNextRequest();
    bool ReopenOffer() {
        return TradeCliGetStage() == TRADE_ACCEPTED ? TradeCliCancelAccept() : TradeCliChangeOffer();
    }
    void OnClose(FrameMsgClose & close) override {  // the answer to the request closes the window
        close.isRefused = true;
        if (m_exitState == EXIT_NONE) m_exitState = EXIT_PENDING;
        SendNextRequest();
    }

    void OnLayout(GmDockLayout & layout) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 380, PROMPT_WIDTH = 300;
        msg.limit.x = m_isInvited ? PROMPT_WIDTH : WIDTH;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = msg.limit.x;
    }

    PlayerId m_partner = {};
    std::u16string m_partnerName;
    u32 m_partnerItemCount = 0;
    std::deque<TradeItem> m_pendingRemovals;  // to remove from the player's offer
    Exit m_exitState = EXIT_NONE;
    bool m_isInvited = false;
    bool m_isStartPosted = false;
    bool m_partnerHasChanged = false;  // withdrew an offer during this trade
    bool m_isAcceptDelayed = false;    // the partner has just submitted a changed offer
};

void CTradeWindow::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TITLE{1099}, TEXT_PROMPT{1108}, TEXT_DECLINE{19}, TEXT_VIEW{1109};
    if (!VERIFY(param.Is<TradeRequested>())) return;
    const auto & request = *param.As<TradeRequested>();
    const char16_t * name = CharCliPlayerGetCharName(request.player);
    m_partner = request.player;
    m_partnerName = name ? name : u"";
    m_isInvited = request.isInvited != 0;
    FrameSetTitle(Id(), TextEncode(TEXT_TITLE, {{TEXT_STR1, m_partnerName.c_str()}}));
    Listen<TradeEnded>(&CTradeWindow::OnTradeEnded);
    Listen<TradePartnerSubmitted>(&CTradeWindow::OnSubmitted);
    Listen<TradeDone>(&CTradeWindow::OnTradeCompleted);
    Listen<TradePartnerOfferWithdrawn>(&CTradeWindow::OnPartnerWithdrew);
    Listen<TradePartnerItemCount>(&CTradeWindow::OnPartnerCount);
    Listen<TradeLocked>(&CTradeWindow::OnPartnerActed);
    Listen<TradeRefused>(&CTradeWindow::OnRequestRefused);
    Listen<TradeAnswered>(&CTradeWindow::OnServerAnswer);
    Listen<ItemRemoved>(&CTradeWindow::OnItemRemoved);
    Listen<ItemChanged>(&CTradeWindow::OnItemChanged);
    Handle<FrameMsgActivate>(&CTradeWindow::SkipBaseProc);  // never takes the keyboard focus from the chat
    HandleChild(CHILD_CANCEL, &CTradeWindow::Close);
    HandleChild(CHILD_DECLINE, &CTradeWindow::Close);
    HandleChild(CHILD_VIEW, &CTradeWindow::ViewTrade);
    HandleChild(CHILD_SUBMIT, &CTradeWindow::SubmitOrChange);
    HandleChild(CHILD_ACCEPT, &CTradeWindow::AcceptOrWarn);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CTradeWindow::AcceptTrade);
    HandleChild(CHILD_OWN_CART, &CTradeWindow::OnCartAdd);
    HandleChild(CHILD_OWN_CART, &CTradeWindow::OnCartRemove);
    HandleChild(CHILD_OWN_GOLD, &CTradeWindow::OnGoldTyped);
    if (!m_isInvited) return CreateOffers();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PROMPT, CtlTextProc,
                TextEncode(TEXT_PROMPT, {{TEXT_STR1, m_partnerName.c_str()}}));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_DECLINE, UiCtlBtnProc, TextEncode(TEXT_DECLINE));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_VIEW, UiCtlBtnProc, TextEncode(TEXT_VIEW));
}

void CTradeWindow::CreateOffers() {
    constexpr TextId TEXT_ACCEPT{35}, TEXT_PARTNER_OFFER{1104}, TEXT_OWN_OFFER{1106},
        TEXT_OFFER_CHANGED{40466};
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_SUBMIT, u"BtnModify", UiCtlBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN},
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, TEXT_ACCEPT, CTLBTN_STYLE_PLAIN},
        {CHILD_PARTNER_NAME, u"TxtPartnerOffer", CtlTextProc},
        {CHILD_PARTNER_STATUS, u"TxtPartnerModifying", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_WARNING, u"TxtWarnModified", UiCtlTextShyProc, TEXT_OFFER_CHANGED,
         CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
        {CHILD_OWN_NAME, u"TxtPlayerOffer", CtlTextProc, TEXT_OWN_OFFER},
        {CHILD_PARTNER_CART, u"CartPartner", TradeCartProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_OWN_CART, u"CartPlayer", TradeCartProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_PARTNER_GOLD, u"GoldPartner", GmGoldProc, TEXT_EMPTY, GM_GOLD_ONE_NUMBER | GM_GOLD_NO_DRAG},
        {CHILD_OWN_GOLD, u"GoldEditPlayer", GmGoldEditProc, TEXT_EMPTY, GM_GOLD_EDIT_PURSE},
    };
    if (!CreateChildren(children)) return;
    CtlTextSetCodedText(Child(CHILD_PARTNER_NAME),
                        TextEncode(TEXT_PARTNER_OFFER, {{TEXT_STR1, m_partnerName.c_str()}}));
    CtlTextSetColor(Child(CHILD_WARNING), UI_RED);
    CtlTextSetTextFlags(Child(CHILD_WARNING), GR_FONT_OUTLINE);
    FrameSetDepth(Child(CHILD_WARNING), FRAME_DEPTH_ABOVE);
    FrameIgnoreMouse(Child(CHILD_WARNING));
    UiCtlTextShySetWatched(Child(CHILD_WARNING), CHILD_PARTNER_CART);
    TradeCartShow(Child(CHILD_OWN_CART), TradeCliGetPlayerOffer());
    RefreshPartner();
    Refresh();
    Notify(GmTradeBegan{});
}

// --- appearance

void CTradeWindow::RefreshPartner() {
    constexpr TextId TEXT_IS_CHANGING{1105}, TEXT_IS_SELECTING{73528};
    if (m_isInvited) return;
    const bool hasOffer = TradeCliHasPartnerOffer();
    CtlTextSetCodedText(Child(CHILD_PARTNER_STATUS),
                        TextEncode(m_partnerHasChanged ? TEXT_IS_CHANGING : TEXT_IS_SELECTING,
                                   {{TEXT_STR1, m_partnerName.c_str()}, {TEXT_NUM1, m_partnerItemCount}}));
    FrameShow(Child(CHILD_PARTNER_STATUS), !hasOffer);
    FrameShow(Child(CHILD_WARNING), hasOffer && m_partnerHasChanged);
    for (const u32 child : {CHILD_PARTNER_NAME, CHILD_PARTNER_GOLD, CHILD_PARTNER_CART})
        FrameShow(Child(child), hasOffer);
    const TradeOffer offer = TradeCliGetPartnerOffer();
    GmGoldSetAmount(Child(CHILD_PARTNER_GOLD), offer.gold);
    TradeCartShow(Child(CHILD_PARTNER_CART), offer);
    FrameRelayout(Id());
}

void CTradeWindow::Refresh() {
    constexpr TextId TEXT_SUBMIT{1107}, TEXT_CHANGE{1102}, TEXT_SUBMIT_FIRST{27361};
    if (m_isInvited) {
        for (const u32 child : {CHILD_DECLINE, CHILD_VIEW}) FrameEnable(Child(child), !TradeCliIsBusy());
        return;
    }
    const TradeStage stage = TradeCliGetStage();
    const bool canSendRequest = !TradeCliIsBusy() && stage != TRADE_LOCKED;
    CtlBtnSetCodedText(Child(CHILD_SUBMIT), TextEncode(stage == TRADE_EDIT ? TEXT_SUBMIT : TEXT_CHANGE));
    FrameEnable(Child(CHILD_SUBMIT), canSendRequest);
    FrameEnable(Child(CHILD_CANCEL), canSendRequest);
    FrameEnable(Child(CHILD_ACCEPT), canSendRequest && stage == TRADE_SUBMITTED &&
                                         TradeCliHasPartnerOffer() && !m_isAcceptDelayed);
    UiTipSet(Child(CHILD_ACCEPT), stage == TRADE_EDIT ? TextEncode(TEXT_SUBMIT_FIRST) : nullptr);
    FrameEnable(Child(CHILD_OWN_GOLD), canSendRequest && stage == TRADE_EDIT);
    GmGoldEditSetAutoMax(Child(CHILD_OWN_GOLD), stage != TRADE_LOCKED);
    TradeCartSetEditable(Child(CHILD_OWN_CART), canSendRequest && stage == TRADE_EDIT);
}

// --- events

void CTradeWindow::OnServerAnswer() {
    if (m_exitState == EXIT_REQUESTED) return OnTradeEnded();
    if (!m_isInvited) TradeCartShow(Child(CHILD_OWN_CART), TradeCliGetPlayerOffer());
    SendNextRequest();
    Refresh();
}

void CTradeWindow::OnTradeEnded() {
    constexpr u32 TRADE_ENDED_SOUND = 134907;
    constexpr TextId TEXT_ENDED{1113};
    if (!m_isInvited) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_ENDED));
    CloseTrade(TRADE_ENDED_SOUND);
}

void CTradeWindow::PostOffer(TextId text, const TradeOffer & offer) {
    const CodedChar * list = nullptr;
    const auto addToList = [&](const CodedChar * name) {
        list = list ? TextConcat(TextAppend(list, TEXT_LIST_SEPARATOR), name) : name;
    };
    for (const TradeItem & offered : offer.items)
        addToList(ItemCliFormatQuantity(ItemCliGetName(offered.item), offered.quantity));
    if (offer.gold) addToList(ItemCliFormatGold(offer.gold));
    if (list)
        CommPostCodedText(CHAT_NOTICE,
                          TextEncode(text, {{TEXT_STR1, m_partnerName.c_str()}, {TEXT_CODED2, list}}));
}

void CTradeWindow::OnTradeCompleted() {
    constexpr u32 TRADE_DONE_SOUND = 134909;
    constexpr TextId TEXT_PARTNER_GAVE{1100}, TEXT_PLAYER_GAVE{1101};
    PostOffer(TEXT_PARTNER_GAVE, TradeCliGetPartnerOffer());
    PostOffer(TEXT_PLAYER_GAVE, TradeCliGetPlayerOffer());
    CloseTrade(TRADE_DONE_SOUND);
}

// --- input

void CTradeWindow::ViewTrade() {
    if (!std::exchange(m_isInvited, false)) return;
    for (const u32 child : {CHILD_PROMPT, CHILD_DECLINE, CHILD_VIEW}) DestroyChild(child);
    PostStartNotice();
    CreateOffers();
}

void CTradeWindow::SubmitOrChange() {
    if (TradeCliGetStage() != TRADE_EDIT)
        ReopenOffer();
    else
        TradeCliSubmitOffer(GmGoldEditGetAmount(Child(CHILD_OWN_GOLD)));
    Refresh();
}

// Before the trade, warns about customized and unusual items, whose value can be misleading.
void CTradeWindow::AcceptOrWarn() {
    constexpr TextId TEXT_CUSTOMIZED{1110}, TEXT_UNUSUAL{77619}, TEXT_CONFIRM{77620};
    const CodedChar * lists[2] = {};  // [isUnusual]: customized items, unusual items
    for (const TradeItem & offered : TradeCliGetPartnerOffer().items) {
        const bool isUnusual = ItemCliGetData(offered.item).flags & ITEM_NEEDS_TRADE_WARNING;
        if (!isUnusual && !ItemCliIsCustomized(offered.item)) continue;
        const CodedChar *& list = lists[isUnusual];
        const CodedChar * name = ItemCliGetName(offered.item);
        list = list ? TextConcat(TextAppend(list, TEXT_LINE_BREAK), name) : name;
    }
    if (!lists[0] && !lists[1]) return AcceptTrade();
    const CodedChar * text = TextEncode(TEXT_EMPTY);
    for (const auto & [list, warning] :
         {std::pair{lists[0], TEXT_CUSTOMIZED}, std::pair{lists[1], TEXT_UNUSUAL}})
        if (list)
            text = TextAppend(TextAppend(TextAppend(text, warning, {{TEXT_CODED1, list}}), TEXT_LINE_BREAK),
                              TEXT_LINE_BREAK);
    UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_WARNING,
                    TextAppend(text, TEXT_CONFIRM));
}

void CTradeWindow::SendNextRequest() {
    if (m_exitState == EXIT_PENDING && TradeCliCancel()) {
        m_exitState = EXIT_REQUESTED;
        return Refresh();
    }
    if (TradeCliGetStage() == TRADE_LOCKED) m_pendingRemovals.clear();
    while (!m_pendingRemovals.empty() && !TradeCliIsOffered(m_pendingRemovals.front().item))
        m_pendingRemovals.pop_front();
    if (m_pendingRemovals.empty() || TradeCliIsBusy()) return;
    const TradeItem nextRemoval = m_pendingRemovals.front();
    if (TradeCliGetStage() == TRADE_EDIT ? TradeCliRemoveItem(nextRemoval.item, nextRemoval.quantity)
                                         : ReopenOffer())
        Refresh();
}

// --- layout

void CTradeWindow::OnLayout(GmDockLayout & layout) {
    constexpr Coord2f BTN_SIZE = {110, 28};
    const f32 spacing = FrameGetFontHeight(Id()) / 2;
    const auto addButtons = [&](std::initializer_list<ChildCode> codes) {
        if (layout.IsMeasuring()) return layout.AddSpace(BTN_SIZE.y, FRAME_MARGIN_TOP);
        f32 right = layout.FreeArea().x1;
        for (const u32 code : codes) {
            FrameSetRect(Child(code), {right - BTN_SIZE.x, 0}, BTN_SIZE);
            right -= BTN_SIZE.x + spacing;
        }
    };
    if (m_isInvited) {
        layout.Add(Child(CHILD_PROMPT), GM_DOCK_TOP_ROW);
        layout.AddSpace(spacing, FRAME_MARGIN_TOP);
        return addButtons({CHILD_DECLINE, CHILD_VIEW});
    }
    const auto addOfferRow = [&](u32 nameChild, u32 goldChild) {
        constexpr f32 GOLD_WIDTH = 212, ROW_HEIGHT = 26;
        if (!layout.IsMeasuring()) {
            const Rect2f freeArea = layout.FreeArea();
            const f32 height = FrameGetFontHeight(Id());
            FrameSetRect(Child(nameChild), {0, freeArea.y1 - (ROW_HEIGHT + height) / 2},
                         {freeArea.x1 - GOLD_WIDTH, height});
            FrameSetRect(Child(goldChild), {freeArea.x1 - GOLD_WIDTH, freeArea.y1 - ROW_HEIGHT},
                         {GOLD_WIDTH, ROW_HEIGHT});
        }
        layout.AddSpace(ROW_HEIGHT + spacing, FRAME_MARGIN_TOP);
    };
    addOfferRow(CHILD_PARTNER_NAME, CHILD_PARTNER_GOLD);
    layout.Add(Child(CHILD_PARTNER_STATUS), GM_DOCK_TOP_ROW);
    if (!FrameIsShown(Child(CHILD_PARTNER_STATUS)))
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);  // keeps the buttons in place
    const FrameId cart = Child(CHILD_PARTNER_CART);
    const f32 cartTop = layout.FreeArea().y1;
    layout.Add(cart, GM_DOCK_TOP_ROW);
    if (!FrameIsShown(cart)) layout.AddSpace(FrameCalcSize(cart).y, FRAME_MARGIN_TOP);
    if (!layout.IsMeasuring()) {
        const Rect2f belowCart = layout.FreeArea();
        FrameSetRect(Child(CHILD_WARNING), {belowCart.x0, belowCart.y1},
                     {belowCart.x1 - belowCart.x0, cartTop - belowCart.y1});
    }
    layout.AddSpace(spacing, FRAME_MARGIN_TOP);
    addOfferRow(CHILD_OWN_NAME, CHILD_OWN_GOLD);
    layout.Add(Child(CHILD_OWN_CART), GM_DOCK_TOP_ROW);
    layout.AddSpace(spacing, FRAME_MARGIN_TOP);
    addButtons({CHILD_CANCEL, CHILD_SUBMIT, CHILD_ACCEPT});
}

}  // namespace

void TradeProc(const FrameMsg & msg) { UiCtlInstanceProc<CTradeWindow>(msg); }
void GmTradeShow(FrameId trade) { CtlCall(trade, &CTradeWindow::OpenOffers); }
bool GmTradeIsBusy(FrameId trade) { return CtlCall(trade, &CTradeWindow::HasStarted); }
PlayerId GmTradeGetPartner(FrameId trade) { return CtlCall(trade, &CTradeWindow::GetPartner); }
