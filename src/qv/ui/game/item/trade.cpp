// A trade with another player: his offer above, the own one below. First he may have to be let in.
//
// The window shows what the trade client knows, and asks it for the rest. One request is under way at a time: what he
// no longer has leaves the offer when that is open again.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmplace.h"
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

class CTrade final : public GmDockPanel {  // createParam: a TradeRequested
public:
    void ShowAgain() {
        if (m_isInvited) OnView();
    }
    bool IsBusy() const { return !m_isInvited; }
    PlayerId Partner() const { return m_player; }

private:
    enum ChildCode : u32 {
        CHILD_SUBMIT,  // or takes the offer back
        CHILD_CANCEL,
        CHILD_ACCEPT,
        CHILD_PARTNER_NAME,
        CHILD_PARTNER_WAITS,
        CHILD_WARNING,
        CHILD_OWN_NAME,
        CHILD_PARTNER_CART,
        CHILD_OWN_CART,
        CHILD_PARTNER_GOLD,
        CHILD_OWN_GOLD,
        CHILD_QUESTION,
        CHILD_PROMPT,  // these three while he waits to be let in
        CHILD_DECLINE,
        CHILD_VIEW,
    };
    enum Exit {
        EXIT_NONE,
        EXIT_WANTED,  // when his last request has been answered
        EXIT_ASKED,
    };

public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    void OnCreate(FrameParam param) override;
    void CreateOffers();
    void Refresh();
    void RefreshPartner();

    // --- what the trade client tells
    void OnPartner() {  // whatever he does: he has agreed
        if (!m_isInvited) TellStart();
        RefreshPartner(), Refresh();
    }
    void OnSubmitted() {  // a changed offer is looked at before it can be taken
        m_isNew = m_hasChanged;
        if (m_isNew) FrameSetTimer(Id(), 0, TRADE_ACCEPT_DELAY_MS / 1000.0f);
        OnPartner();
    }
    void OnTimer(const FrameMsgTimer &) override {
        m_isNew = false;
        Refresh();
    }
    void OnPartnerChanges() {
        m_hasChanged = true;
        DestroyChild(CHILD_QUESTION);  // about what is no longer offered
        OnPartner();
    }
    void OnPartnerCount(const TradePartnerItemCount & count) {
        m_partnerItems = count.count;
        OnPartner();
    }
    void OnAnswer();
    void OnRefused() {
        // What is locked comes about. Else there is nothing left that he could leave: the other one was faster.
        if (TradeCliGetStage() == TRADE_LOCKED) m_exit = EXIT_NONE;
        m_leaving.clear();  // it stays on offer, and is seen there
        OnAnswer();
    }
    void TellStart() {
        constexpr TextId TEXT_TRADES{1103};
        if (!std::exchange(m_isStartTold, true))
            CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_TRADES, {{TEXT_STR1, m_name.c_str()}}));
    }
    void OnEnded();
    void OnDone();
    void TellOffer(TextId text, const TradeOffer & offer);
    void End(u32 sound) {
        if (!m_isInvited) FrameBroadcast(GmTradeEnded{});
        if (IsDestroyed()) return;
        UiPlaySound(sound);
        FrameDestroy(Id());
    }

    // --- what the player does
    void OnView();
    void OnSubmit();
    void OnAccept();
    void Accept() {
        if (TradeCliGetStage() == TRADE_SUBMITTED && TradeCliHasPartnerOffer() && TradeCliAccept()) Refresh();
    }
    void OnAdd(const TradeCartAdd & add) {
        if (TradeCliAddItem(add.item, add.quantity)) Refresh();
    }
    void OnRemove(const TradeCartRemove & remove) {
        m_leaving.push_back({remove.item, remove.quantity});
        GoOn();
    }
    void OnGold(const GoldTyped & gold) {  // there is less now than was offered
        if (gold.amount < TradeCliGetPlayerOffer().gold && TradeCliGetStage() != TRADE_EDIT) Reopen();
    }
    void OnItemGone(const ItemRemoved & gone) {  // from its bag
        for (const TradeItem & one : TradeCliGetPlayerOffer().items)
            if (one.item == gone.item) return OnRemove({one.item, one.quantity});
    }
    void OnItemChanged(const ItemChanged & changed) {
        for (const TradeItem & one : TradeCliGetPlayerOffer().items)
            if (one.item == changed.item && one.quantity > ItemCliGetQuantity(one.item))
                return OnRemove({one.item, one.quantity});  // he has used some of them
        if (!m_isInvited && TradeCliIsOffered(changed.item))
            TradeCartShow(Child(CHILD_OWN_CART), TradeCliGetPlayerOffer());
    }
    void GoOn();
    bool Reopen() {
        return TradeCliGetStage() == TRADE_ACCEPTED ? TradeCliCancelAccept() : TradeCliChangeOffer();
    }
    void OnClose(FrameMsgClose & close) override {  // the window goes with the answer
        close.isRefused = true;
        if (m_exit == EXIT_NONE) m_exit = EXIT_WANTED;
        GoOn();
    }

    void Place(GmDockLayout & place) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 380, PROMPT = 300;
        msg.limit.x = m_isInvited ? PROMPT : WIDTH;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = msg.limit.x;
    }

    PlayerId m_player = {};
    std::u16string m_name;
    u32 m_partnerItems = 0;
    std::deque<TradeItem> m_leaving;  // out of the offer, one after the other
    Exit m_exit = EXIT_NONE;
    bool m_isInvited = false;
    bool m_isStartTold = false;
    bool m_hasChanged = false;  // the partner, since the trade began
    bool m_isNew = false;       // his changed offer
};

void CTrade::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TITLE{1099}, TEXT_PROMPT{1108}, TEXT_DECLINE{19}, TEXT_VIEW{1109};
    if (!VERIFY(param.Is<TradeRequested>())) return;
    const auto & asked = *param.As<TradeRequested>();
    const char16_t * name = CharCliPlayerGetCharName(asked.player);
    m_player = asked.player;
    m_name = name ? name : u"";
    m_isInvited = asked.prompt != 0;
    FrameSetTitle(Id(), TextEncode(TEXT_TITLE, {{TEXT_STR1, m_name.c_str()}}));
    Listen<TradeEnded>(&CTrade::OnEnded);
    Listen<TradePartnerSubmitted>(&CTrade::OnSubmitted);
    Listen<TradeDone>(&CTrade::OnDone);
    Listen<TradePartnerOfferWithdrawn>(&CTrade::OnPartnerChanges);
    Listen<TradePartnerItemCount>(&CTrade::OnPartnerCount);
    Listen<TradeLocked>(&CTrade::OnPartner);
    Listen<TradeRefused>(&CTrade::OnRefused);
    Listen<TradeAnswered>(&CTrade::OnAnswer);
    Listen<ItemRemoved>(&CTrade::OnItemGone);
    Listen<ItemChanged>(&CTrade::OnItemChanged);
    Handle<FrameMsgActivate>(&CTrade::SkipBase);  // who writes in the chat goes on when a tip has gone
    HandleChild(CHILD_CANCEL, &CTrade::Close);
    HandleChild(CHILD_DECLINE, &CTrade::Close);
    HandleChild(CHILD_VIEW, &CTrade::OnView);
    HandleChild(CHILD_SUBMIT, &CTrade::OnSubmit);
    HandleChild(CHILD_ACCEPT, &CTrade::OnAccept);
    HandleChild<DlgYes>(CHILD_QUESTION, &CTrade::Accept);
    HandleChild(CHILD_OWN_CART, &CTrade::OnAdd);
    HandleChild(CHILD_OWN_CART, &CTrade::OnRemove);
    HandleChild(CHILD_OWN_GOLD, &CTrade::OnGold);
    if (!m_isInvited) return CreateOffers();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PROMPT, CtlTextProc,
                TextEncode(TEXT_PROMPT, {{TEXT_STR1, m_name.c_str()}}));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_DECLINE, UiCtlBtnProc, TextEncode(TEXT_DECLINE));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_VIEW, UiCtlBtnProc, TextEncode(TEXT_VIEW));
}

void CTrade::CreateOffers() {
    constexpr TextId TEXT_ACCEPT{35}, TEXT_HIS{1104}, TEXT_OWN{1106}, TEXT_CHANGED{40466};
    const UiChild children[] = {
        {CHILD_SUBMIT, u"BtnModify", UiCtlBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN},
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, TEXT_ACCEPT, CTLBTN_STYLE_PLAIN},
        {CHILD_PARTNER_NAME, u"TxtPartnerOffer", CtlTextProc},
        {CHILD_PARTNER_WAITS, u"TxtPartnerModifying", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_WARNING, u"TxtWarnModified", CtlTextProc, TEXT_CHANGED, FRAME_STYLE_SIZED},
        {CHILD_OWN_NAME, u"TxtPlayerOffer", CtlTextProc, TEXT_OWN},
        {CHILD_PARTNER_CART, u"CartPartner", TradeCartProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_OWN_CART, u"CartPlayer", TradeCartProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_PARTNER_GOLD, u"GoldPartner", GmGoldProc, TEXT_EMPTY, GM_GOLD_ONE_NUMBER | GM_GOLD_NO_DRAG},
        {CHILD_OWN_GOLD, u"GoldEditPlayer", GmGoldEditProc, TEXT_EMPTY, GM_GOLD_EDIT_PURSE},
    };
    if (!CreateChildren(children)) return;
    CtlTextSetCodedText(Child(CHILD_PARTNER_NAME), TextEncode(TEXT_HIS, {{TEXT_STR1, m_name.c_str()}}));
    CtlTextSetColor(Child(CHILD_WARNING), UI_RED);
    TradeCartShow(Child(CHILD_OWN_CART), TradeCliGetPlayerOffer());
    RefreshPartner();
    Refresh();
    Notify(GmTradeBegan{});
}

// --- what it shows

void CTrade::RefreshPartner() {
    constexpr TextId TEXT_CHANGES{1105}, TEXT_CHOOSES{73528};
    if (m_isInvited) return;
    const bool hasOffer = TradeCliHasPartnerOffer();
    CtlTextSetCodedText(Child(CHILD_PARTNER_WAITS),
                        TextEncode(m_hasChanged ? TEXT_CHANGES : TEXT_CHOOSES,
                                   {{TEXT_STR1, m_name.c_str()}, {TEXT_NUM1, m_partnerItems}}));
    FrameShow(Child(CHILD_PARTNER_WAITS), !hasOffer);
    FrameShow(Child(CHILD_WARNING), hasOffer && m_hasChanged);
    for (const u32 child : {CHILD_PARTNER_NAME, CHILD_PARTNER_GOLD, CHILD_PARTNER_CART})
        FrameShow(Child(child), hasOffer);
    const TradeOffer offer = TradeCliGetPartnerOffer();
    GmGoldSetAmount(Child(CHILD_PARTNER_GOLD), offer.gold);
    TradeCartShow(Child(CHILD_PARTNER_CART), offer);
    FrameRelayout(Id());
}

void CTrade::Refresh() {
    constexpr TextId TEXT_SUBMIT{1107}, TEXT_CHANGE{1102}, TEXT_SUBMIT_FIRST{27361};
    if (m_isInvited) {
        for (const u32 child : {CHILD_DECLINE, CHILD_VIEW}) FrameEnable(Child(child), !TradeCliIsBusy());
        return;
    }
    const TradeStage stage = TradeCliGetStage();
    const bool isFree = !TradeCliIsBusy() && stage != TRADE_LOCKED;
    CtlBtnSetCodedText(Child(CHILD_SUBMIT), TextEncode(stage == TRADE_EDIT ? TEXT_SUBMIT : TEXT_CHANGE));
    FrameEnable(Child(CHILD_SUBMIT), isFree);
    FrameEnable(Child(CHILD_CANCEL), isFree);
    FrameEnable(Child(CHILD_ACCEPT),
                isFree && stage == TRADE_SUBMITTED && TradeCliHasPartnerOffer() && !m_isNew);
    UiTipSet(Child(CHILD_ACCEPT), stage == TRADE_EDIT ? TextEncode(TEXT_SUBMIT_FIRST) : nullptr);
    FrameEnable(Child(CHILD_OWN_GOLD), isFree && stage == TRADE_EDIT);
    GmGoldEditSetAutoMax(Child(CHILD_OWN_GOLD), stage != TRADE_LOCKED);
    TradeCartSetOpen(Child(CHILD_OWN_CART), isFree && stage == TRADE_EDIT);
}

// --- what happens

void CTrade::OnAnswer() {
    if (m_exit == EXIT_ASKED) return OnEnded();
    if (!m_isInvited) TradeCartShow(Child(CHILD_OWN_CART), TradeCliGetPlayerOffer());
    GoOn();
    Refresh();
}

void CTrade::OnEnded() {
    constexpr u32 SOUND = 134907;
    constexpr TextId TEXT_ENDED{1113};
    if (!m_isInvited) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_ENDED));
    End(SOUND);
}

void CTrade::TellOffer(TextId text, const TradeOffer & offer) {
    const CodedChar * all = nullptr;
    const auto add = [&](const CodedChar * one) {
        all = all ? TextConcat(TextAppend(all, TEXT_LIST_SEPARATOR), one) : one;
    };
    for (const TradeItem & one : offer.items)
        add(ItemCliFormatQuantity(ItemCliGetName(one.item), one.quantity));
    if (offer.gold) add(ItemCliFormatGold(offer.gold));
    if (all)
        CommPostCodedText(CHAT_NOTICE, TextEncode(text, {{TEXT_STR1, m_name.c_str()}, {TEXT_CODED2, all}}));
}

void CTrade::OnDone() {
    constexpr u32 SOUND = 134909;
    constexpr TextId TEXT_GAVE{1100}, TEXT_GOT{1101};
    TellOffer(TEXT_GAVE, TradeCliGetPartnerOffer());
    TellOffer(TEXT_GOT, TradeCliGetPlayerOffer());
    End(SOUND);
}

// --- what the player does

void CTrade::OnView() {
    if (!std::exchange(m_isInvited, false)) return;
    for (const u32 child : {CHILD_PROMPT, CHILD_DECLINE, CHILD_VIEW}) DestroyChild(child);
    TellStart();
    CreateOffers();
}

void CTrade::OnSubmit() {
    if (TradeCliGetStage() != TRADE_EDIT)
        Reopen();
    else
        TradeCliSubmitOffer(GmGoldEditGetAmount(Child(CHILD_OWN_GOLD)));
    Refresh();
}

// What is not worth what it seems is named first.
void CTrade::OnAccept() {
    constexpr TextId TEXT_OWNED{1110}, TEXT_UNUSUAL{77619}, TEXT_ACCEPT_ALL{77620};
    const CodedChar * lists[2] = {};  // of things that are somebody's own, and unusual ones
    for (const TradeItem & one : TradeCliGetPartnerOffer().items) {
        const bool isUnusual = ItemCliGetData(one.item).flags & ITEM_NEEDS_TRADE_WARNING;
        if (!isUnusual && !ItemCliHasDetailText(one.item)) continue;
        const CodedChar *& list = lists[isUnusual];
        const CodedChar * name = ItemCliGetName(one.item);
        list = list ? TextConcat(TextAppend(list, TEXT_LINE_BREAK), name) : name;
    }
    if (!lists[0] && !lists[1]) return Accept();
    const CodedChar * text = TextEncode(TEXT_EMPTY);
    for (const auto & [list, about] : {std::pair{lists[0], TEXT_OWNED}, std::pair{lists[1], TEXT_UNUSUAL}})
        if (list)
            text = TextAppend(TextAppend(TextAppend(text, about, {{TEXT_CODED1, list}}), TEXT_LINE_BREAK),
                              TEXT_LINE_BREAK);
    UiMessageCreate(Id(), CHILD_QUESTION, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_WARNING,
                    TextAppend(text, TEXT_ACCEPT_ALL));
}

void CTrade::GoOn() {
    if (m_exit == EXIT_WANTED && TradeCliCancel()) {
        m_exit = EXIT_ASKED;
        return Refresh();
    }
    if (TradeCliGetStage() == TRADE_LOCKED) m_leaving.clear();
    while (!m_leaving.empty() && !TradeCliIsOffered(m_leaving.front().item)) m_leaving.pop_front();
    if (m_leaving.empty() || TradeCliIsBusy()) return;
    const TradeItem next = m_leaving.front();
    if (TradeCliGetStage() == TRADE_EDIT ? TradeCliRemoveItem(next.item, next.quantity) : Reopen()) Refresh();
}

// --- layout

void CTrade::Place(GmDockLayout & place) {
    constexpr Coord2f BTN = {110, 28};
    const f32 half = FrameGetFontHeight(Id()) / 2;
    const auto buttons = [&](std::initializer_list<ChildCode> codes) {
        if (place.IsMeasuring()) return place.AddSpace(BTN.y, FRAME_MARGIN_TOP);
        f32 right = place.Free().x1;
        for (const u32 code : codes) {
            FrameSetRect(Child(code), {right - BTN.x, 0}, BTN);
            right -= BTN.x + half;
        }
    };
    if (m_isInvited) {
        place.Add(Child(CHILD_PROMPT), GM_DOCK_TOP_ROW);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        return buttons({CHILD_DECLINE, CHILD_VIEW});
    }
    const auto row = [&](u32 name, u32 gold) {
        constexpr f32 GOLD = 212, HEIGHT = 26;
        if (!place.IsMeasuring()) {
            const Rect2f free = place.Free();
            const f32 height = FrameGetFontHeight(Id());
            FrameSetRect(Child(name), {0, free.y1 - (HEIGHT + height) / 2}, {free.x1 - GOLD, height});
            FrameSetRect(Child(gold), {free.x1 - GOLD, free.y1 - HEIGHT}, {GOLD, HEIGHT});
        }
        place.AddSpace(HEIGHT + half, FRAME_MARGIN_TOP);
    };
    row(CHILD_PARTNER_NAME, CHILD_PARTNER_GOLD);
    place.Add(Child(CHILD_PARTNER_WAITS), GM_DOCK_TOP_ROW);
    place.Add(Child(CHILD_WARNING), GM_DOCK_TOP_ROW);
    if (!FrameIsShown(Child(CHILD_PARTNER_WAITS)) && !FrameIsShown(Child(CHILD_WARNING)))
        place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);  // the buttons stay under the pointer
    const FrameId cart = Child(CHILD_PARTNER_CART);
    place.Add(cart, GM_DOCK_TOP_ROW);
    if (!FrameIsShown(cart)) place.AddSpace(FrameCalcSize(cart, {0, 0}).y, FRAME_MARGIN_TOP);
    place.AddSpace(half, FRAME_MARGIN_TOP);
    row(CHILD_OWN_NAME, CHILD_OWN_GOLD);
    place.Add(Child(CHILD_OWN_CART), GM_DOCK_TOP_ROW);
    place.AddSpace(half, FRAME_MARGIN_TOP);
    buttons({CHILD_CANCEL, CHILD_SUBMIT, CHILD_ACCEPT});
}

}  // namespace

void TradeProc(const FrameMsg & msg) { UiCtlInstanceProc<CTrade>(msg); }
void GmTradeShow(FrameId trade) { CtlCall(trade, &CTrade::ShowAgain); }
bool GmTradeIsBusy(FrameId trade) { return CtlCall(trade, &CTrade::IsBusy); }
PlayerId GmTradeGetPartner(FrameId trade) { return CtlCall(trade, &CTrade::Partner); }
