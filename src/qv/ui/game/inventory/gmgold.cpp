/*
 * Shows money as numbers with coins, lets the player drag those coins, and offers two number
 * fields for typing an amount. A single total in gold is the state behind both displays, and
 * platinum is derived from it by division. Messages about changed gold update the total, its
 * colour or the permitted maximum, and then the child controls. Accepted typing and arrow steps
 * pass through one clamping function, which corrects the fields before the parent is notified. The
 * free functions reach the class methods through a FrameId.
 */
#include "qv/ui/game/inventory/gmgold.h"
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclistorage.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <utility>

// The comparison guards the unsigned subtraction, which would wrap to a huge number if stored
// exceeded capacity. With 5000 available, 98000 stored and a capacity of 100000, the result is
// 2000.
static u32 GetTransferableGold(u32 available, u32 stored, u32 capacity) {
    return stored < capacity ? std::min(available, capacity - stored) : 0;
}
u32 GmGoldGetMaxDeposit() {
    return GetTransferableGold(ItemCliGetGold(), ItemCliGetStorageGold(), GOLD_STORAGE);
}
u32 GmGoldGetMaxWithdraw() {
    return GetTransferableGold(ItemCliGetStorageGold(), ItemCliGetGold(), GOLD_PURSE);
}

// --- coin

namespace {

constexpr f32 COIN_SIZE = 32;
constexpr TextId TEXT_GOLD{765}, TEXT_PLATINUM{766}, TEXT_GOLD_SUFFIX{31685};

struct Coin {
    bool isGold;
    u32 dragType = 0;  // GM_DRAG_GOLD or GM_DRAG_STORAGE_GOLD; 0: cannot be dragged
};
// Both leave dragType at 0, so the coins that CGoldEdit creates from them cannot be dragged.
constexpr Coin PLATINUM = {false}, GOLD = {true};

// A coin picture that can be dragged while the source named by its dragType holds gold. The
// dragged picture is a second CCoin, while the drag messages are handled by the coin that was
// pressed, which then informs its parent.
class CCoin final : public UiCtlInstance {
public:
    // The image list is static, so it is opened for the class and not per coin; OnDraw relies on
    // it being open.
    static void OnClassInit() { s_coins.Open(); }
    static void OnClassShutdown() { s_coins.Close(); }

private:
    static inline UiArtList s_coins{INV_ART_COINS};

    void OnCreate(FrameParam param) override {
        // Without a Coin parameter the control remains a gold coin with no tip, no drag handlers
        // and dragType 0.
        if (!VERIFY(param.Is<Coin>())) return;
        m_coin = *param.As<Coin>();
        UiTipSet(Id(), TextEncode(m_coin.isGold ? TEXT_GOLD : TEXT_PLATINUM), UI_TIP_NARROW);
        Handle<FrameMsgDragMove>(&CCoin::OnDragMove);
        Handle<FrameMsgDragEnd>(&CCoin::OnDragEnd);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {COIN_SIZE, COIN_SIZE}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_coins.Draw(Id(), draw.clientRect, m_coin.isGold, FRAME_LAYER_IMAGE);
    }
    // Reads the current gold on each call. Both coins of a pair test the whole amount, not their
    // own share of it, so 500 gold is enough to drag a platinum coin that is shown.
    bool CanDrag() const {
        return m_coin.dragType == GM_DRAG_GOLD           ? ItemCliGetGold() > 0
               : m_coin.dragType == GM_DRAG_STORAGE_GOLD ? ItemCliGetStorageGold() > 0
                                                         : false;
    }
    void UpdateCursor() {
        if (CanDrag() && FrameHasMouseFocus(Id()))
            UiDragSetHoverCursor(Id());
        else
            FrameClearCursor(Id());
    }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { UpdateCursor(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !CanDrag()) return;
        // Copies only isGold. The dragType of the picture stays 0, so it cannot start a drag of
        // its own.
        const Coin image = {m_coin.isGold};
        GmDragStart(Id(), {.type = m_coin.dragType}, {COIN_SIZE, COIN_SIZE}, UiCtlInstanceProc<CCoin>,
                    &image);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & end) {
        GmDragEnd(Id());
        // The drag may have emptied the source or left the mouse elsewhere, so the cursor is
        // decided anew.
        UpdateCursor();
        // Sent last, so that the parent's handler runs after the drag has been ended and the
        // cursor updated.
        Notify(DragEnded{end});
    }

    Coin m_coin = GOLD;
};

// --- amount

class CGold final : public UiCtlInstance {
public:
    void SetAmount(u32 amount);

private:
    // The order matters: OnNotify takes codes from CHILD_GOLD_TEXT upwards to be texts, so coins
    // must stay before it.
    enum ChildCode : u32 {
        CHILD_GOLD,
        CHILD_PLATINUM,
        CHILD_GOLD_TEXT,
        CHILD_PLATINUM_TEXT,
        CHILD_LABEL,
    };
    static constexpr f32 GAP = 4;

    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.Is<DragEnded>()) Forward(notify);
        // Decoding can change the width of a text, which shifts its neighbours and the total size.
        if (notify.childCode >= CHILD_GOLD_TEXT && notify.Is<TextDecoded>()) Relayout();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // A limit of 0 means that the height is free. A limit of 20 gives a row of 20 with coins
        // of 20 x 20; a limit of 50 still gives 32.
        msg.size = MeasureOrLayOut(msg.limit.y > 0 ? std::min(msg.limit.y, COIN_SIZE) : COIN_SIZE, nullptr);
    }
    // Measures first because right alignment needs the total width: content 90 wide in a control
    // 200 wide starts at x = 110. The second call places the children.
    void OnSize(const FrameMsgSize & msg) override {
        const f32 rowHeight = std::min(msg.size.y, COIN_SIZE);
        const Coord2f size = MeasureOrLayOut(rowHeight, nullptr);
        const Coord2f start = {HasStyle(GM_GOLD_LEFT) ? 0 : msg.size.x - size.x, 0};
        MeasureOrLayOut(rowHeight, &start);
    }
    Coord2f MeasureOrLayOut(f32 rowHeight, const Coord2f * start);  // start null: only measures

    void Relayout() { FrameRelayout(Id()); }

    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    // Without the style, setting the same amount again is not redundant: SetAmount compares it
    // with the new gold and updates the colour.
    void OnGoldChanged() { SetAmount(HasStyle(GM_GOLD_OF_CHARACTER) ? ItemCliGetGold() : m_amount); }
    void OnStorageGoldChanged() {
        SetAmount(HasStyle(GM_GOLD_OF_STORAGE) ? ItemCliGetStorageGold() : m_amount);
    }
    void ShowNumber(u32 textChild, u32 coinChild, u32 number, bool isShown = true);

    u32 m_amount = 0;
};

void CGold::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    // GM_GOLD_NO_DRAG overrides the others, and the character takes precedence over the storage.
    // An amount that belongs to neither has no source to drag from.
    const u32 dragType = HasStyle(GM_GOLD_NO_DRAG)        ? 0
                         : HasStyle(GM_GOLD_OF_CHARACTER) ? GM_DRAG_GOLD
                         : HasStyle(GM_GOLD_OF_STORAGE)   ? GM_DRAG_STORAGE_GOLD
                                                          : 0;
    for (const u32 code : {CHILD_GOLD_TEXT, CHILD_PLATINUM_TEXT, CHILD_LABEL}) {
        // The label exists only with this style, so SetAmount and MeasureOrLayOut check that a
        // child exists before using it.
        if (code == CHILD_LABEL && !HasStyle(GM_GOLD_ONE_NUMBER)) continue;
        const FrameId text = FrameCreate(Id(), FRAME_STYLE_NONE, code, CtlTextProc,
                                         code == CHILD_LABEL ? TextEncode(TEXT_GOLD_SUFFIX) : nullptr);
        CtlTextSetTextFlags(text, GR_FONT_SHADOW);
    }
    for (const u32 code : {CHILD_PLATINUM, CHILD_GOLD}) {
        const Coin coin = {code == CHILD_GOLD, dragType};
        FrameCreate(Id(), FRAME_STYLE_NONE, code, UiCtlInstanceProc<CCoin>, &coin);
    }
    // The affordable styles need these messages for the colour, even though their amount does not
    // follow the gold.
    if (HasStyle(GM_GOLD_OF_CHARACTER | GM_GOLD_AFFORDABLE | GM_GOLD_AFFORDABLE_ALL))
        Listen<GoldChanged>(&CGold::OnGoldChanged);
    if (HasStyle(GM_GOLD_OF_STORAGE | GM_GOLD_AFFORDABLE_ALL))
        Listen<StorageGoldChanged>(&CGold::OnStorageGoldChanged);
    // Must come after the children are created, because SetAmount writes into them.
    SetAmount(HasStyle(GM_GOLD_OF_CHARACTER) ? ItemCliGetGold()
              : HasStyle(GM_GOLD_OF_STORAGE) ? ItemCliGetStorageGold()
                                             : 0);
}

void CGold::ShowNumber(u32 textChild, u32 coinChild, u32 number, bool isShown) {
    FrameShow(Child(textChild), isShown);
    FrameShow(Child(coinChild), isShown);
    // A hidden text keeps its old number, which is replaced when the text is shown again.
    if (isShown) CtlTextSetCodedText(Child(textChild), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, number}}));
}

void CGold::SetAmount(u32 amount) {
    const bool isOneNumber = HasStyle(GM_GOLD_ONE_NUMBER);
    m_amount = amount;
    // Without an affordable style this stays equal to amount, so the text is never red. With
    // GM_GOLD_AFFORDABLE_ALL, 3000 carried and 1500 stored make 4500, and an amount of 5000 turns
    // red.
    u32 affordableAmount = amount;
    if (HasStyle(GM_GOLD_AFFORDABLE | GM_GOLD_AFFORDABLE_ALL)) affordableAmount = ItemCliGetGold();
    if (HasStyle(GM_GOLD_AFFORDABLE_ALL)) affordableAmount += ItemCliGetStorageGold();
    for (const u32 code : {CHILD_GOLD_TEXT, CHILD_PLATINUM_TEXT, CHILD_LABEL})
        if (Child(code)) CtlTextSetColor(Child(code), affordableAmount < amount ? UI_RED : UI_CREAM);
    // 12345 becomes 12 platinum and 345 gold, or a single 12345 with GM_GOLD_ONE_NUMBER. The gold
    // number is shown even if it is 0, so 3000 reads 3 and 0.
    const u32 platinum = amount / GOLD_PER_PLATINUM;
    ShowNumber(CHILD_PLATINUM_TEXT, CHILD_PLATINUM, platinum,
               !isOneNumber && (platinum || HasStyle(GM_GOLD_PLATINUM)));
    ShowNumber(CHILD_GOLD_TEXT, CHILD_GOLD, isOneNumber ? amount : amount % GOLD_PER_PLATINUM);
    Relayout();
}

// Measuring and placing share this code so that the two cannot disagree. Children are added from
// left to right, and missing or hidden ones take no space.
Coord2f CGold::MeasureOrLayOut(f32 rowHeight, const Coord2f * start) {
    Coord2f usedSize = {0, rowHeight};
    const auto addChild = [&](u32 code) {
        const bool isCoin = code == CHILD_PLATINUM || code == CHILD_GOLD;
        const FrameId child = Child(code);
        if (!child || !FrameIsShown(child)) return;
        const Coord2f size = isCoin ? Coord2f{rowHeight, rowHeight} : FrameCalcSize(child);
        // Centres the child in the row: a text 20 high in a row of 32 starts 6 lower.
        if (start) FrameSetRect(child, {start->x + usedSize.x, start->y + (rowHeight - size.y) / 2}, size);
        usedSize.x += size.x;
        usedSize.y = std::max(usedSize.y, size.y);
    };
    addChild(CHILD_PLATINUM_TEXT);
    addChild(CHILD_PLATINUM);
    // The width is still 0 if no platinum is shown, so the gold then starts without a gap.
    if (usedSize.x > 0) usedSize.x += GAP;
    addChild(CHILD_GOLD_TEXT);
    addChild(CHILD_GOLD);
    addChild(CHILD_LABEL);
    return usedSize;
}

}  // namespace

void GmGoldProc(const FrameMsg & msg) { UiCtlInstanceProc<CGold>(msg); }
void GmGoldSetAmount(FrameId gold, u32 amount) { CtlCall(gold, &CGold::SetAmount, amount); }

// --- text fields for an amount

namespace {

// Two fields, each with a coin and arrows, that edit one amount. m_amount is authoritative; the
// fields are only views of it. Changes made through the public setters are silent, while typing,
// arrow steps and a maximum that follows the gold can notify the parent.
class CGoldEdit final : public UiCtlInstance {
public:
    void Focus() { FrameSetFocus(Child(CHILD_GOLD)); }
    void SetAutoMax(bool isEnabled);
    u32 GetAmount() const { return m_amount; }
    u32 GetMax() const { return m_maxAmount; }
    void SetAmount(u32 amount) { ChangeAmount(amount, SILENT); }
    // While automatic updates are on, the next change of gold can replace this maximum.
    void SetMax(u32 maxAmount) {
        m_maxAmount = maxAmount;
        ChangeAmount(m_amount, SILENT);
    }
    void SetMin(u32 minAmount) {
        m_minAmount = minAmount;
        ChangeAmount(m_amount, SILENT);
    }

private:
    enum ChildCode : u32 {
        // The first two codes, 0 and 1, also index m_shownNumbers, so the fields must stay first.
        CHILD_GOLD,
        CHILD_PLATINUM,
        CHILD_GOLD_COIN,
        CHILD_PLATINUM_COIN,
        CHILD_GOLD_ARROWS,
        CHILD_PLATINUM_ARROWS,
    };
    static constexpr UiChild CHILDREN[] = {
        {CHILD_GOLD, u"EditGold", GmEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_NUMERIC,
         GM_EDIT_KEEP_FOCUS_ON_TAB},
        {CHILD_PLATINUM, u"EditPlat", GmEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_NUMERIC,
         GM_EDIT_KEEP_FOCUS_ON_TAB},
        {.code = CHILD_GOLD_COIN, .name = u"IconGold", .proc = UiCtlInstanceProc<CCoin>, .param = &GOLD},
        {.code = CHILD_PLATINUM_COIN,
         .name = u"IconPlat",
         .proc = UiCtlInstanceProc<CCoin>,
         .param = &PLATINUM},
        {CHILD_GOLD_ARROWS, u"SpinGold", UiCtlScrollProc, TEXT_EMPTY, CTLSCROLL_STYLE_ARROWS_ONLY},
        {CHILD_PLATINUM_ARROWS, u"SpinPlat", UiCtlScrollProc, TEXT_EMPTY, CTLSCROLL_STYLE_ARROWS_ONLY},
    };

    void OnCreate(FrameParam) override;
    void OnEnable(const FrameMsgEnable & msg) override {
        // Gives up the keyboard focus so that a disabled control does not keep receiving input.
        if (!msg.isEnabled && (FrameHasFocus(Child(CHILD_GOLD)) || FrameHasFocus(Child(CHILD_PLATINUM))))
            FrameSetFocus(FRAME_NONE);
    }
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnTyped(u32 field);
    void StepAmount(u32 step, bool isUp);

    // The minimum is applied last and therefore wins: with a minimum of 500 and a maximum of 200,
    // the result is 500. std::clamp would not allow such crossed limits.
    u32 Clamp(u32 amount) const { return std::max(m_minAmount, std::min(m_maxAmount, amount)); }
    enum Notification : bool {
        SILENT,
        NOTIFY_PARENT,
    };
    void ChangeAmount(u32 amount, Notification notification);
    enum WriteMode : bool {
        WRITE_IF_CHANGED,
        WRITE_ALWAYS,
    };
    void ShowNumberInField(u32 field, WriteMode mode);
    void UpdateMaxAmount();

    u32 m_amount = 0;
    u32 m_minAmount = 0;
    // Starts at 0, so with no minimum an amount set before the maximum is clamped to 0.
    u32 m_maxAmount = 0;
    // What each field is taken to display, which lets ShowNumberInField skip needless writes.
    u32 m_shownNumbers[2] = {};
};

void CGoldEdit::OnCreate(FrameParam) {
    // The gold field accepts four digits although it displays at most 999, so that a typed 1500
    // can carry over into platinum.
    constexpr u32 GOLD_CHARS = 4, PLATINUM_CHARS = 5;
    if (!CreateChildren(CHILDREN, u"GmGoldEdit")) return;
    CtlEditSetMaxChars(Child(CHILD_GOLD), GOLD_CHARS);
    CtlEditSetMaxChars(Child(CHILD_PLATINUM), PLATINUM_CHARS);
    for (const u32 arrows : {CHILD_GOLD_ARROWS, CHILD_PLATINUM_ARROWS})
        CtlScrollSetRange(Child(arrows), {0, 1});  // any range: only the arrows are used
    Handle<GoldChanged>(&CGoldEdit::UpdateMaxAmount);
    Handle<StorageGoldChanged>(&CGoldEdit::UpdateMaxAmount);
    // The remembered numbers already equal the initial 0, so WRITE_IF_CHANGED would leave both
    // fields empty.
    for (const u32 field : {CHILD_GOLD, CHILD_PLATINUM}) ShowNumberInField(field, WRITE_ALWAYS);
    SetAutoMax(true);
    UpdateMaxAmount();
}

// Only switches the messages on or off, and does nothing without one of the three styles.
// Switching on does not recalculate the maximum, which is why OnCreate calls UpdateMaxAmount
// itself.
void CGoldEdit::SetAutoMax(bool isEnabled) {
    if (!FrameTestStyles(Id(), GM_GOLD_EDIT_DEPOSIT | GM_GOLD_EDIT_WITHDRAW | GM_GOLD_EDIT_PURSE)) return;
    if (isEnabled) {
        FrameSubscribe<GoldChanged>(Id());
        FrameSubscribe<StorageGoldChanged>(Id());
    } else {
        FrameUnsubscribe<GoldChanged>(Id());
        FrameUnsubscribe<StorageGoldChanged>(Id());
    }
}

void CGoldEdit::UpdateMaxAmount() {
    const u32 styles =
        FrameTestStyles(Id(), GM_GOLD_EDIT_DEPOSIT | GM_GOLD_EDIT_WITHDRAW | GM_GOLD_EDIT_PURSE);
    if (!styles) return;
    const u32 maxAmount = styles & GM_GOLD_EDIT_DEPOSIT    ? GmGoldGetMaxDeposit()
                          : styles & GM_GOLD_EDIT_WITHDRAW ? GmGoldGetMaxWithdraw()
                                                           : ItemCliGetGold();
    if (maxAmount == m_maxAmount) return;
    // Stored before notifying, so that a handler asking for the maximum gets the new one.
    m_maxAmount = maxAmount;
    ChangeAmount(m_amount, NOTIFY_PARENT);
    // A handler of the preceding notification may have destroyed this control, so that is checked
    // before each further use of it.
    if (!IsDestroyed()) Notify(GoldMaxChanged{});
    if (!IsDestroyed() && maxAmount < m_minAmount) Notify(GoldBelowMin{});
}

// The amount and both fields are up to date before the parent hears of it. The clamped result is
// compared, so a step up at the maximum sends nothing.
void CGoldEdit::ChangeAmount(u32 amount, Notification notification) {
    const u32 previousAmount = std::exchange(m_amount, Clamp(amount));
    for (const u32 field : {CHILD_GOLD, CHILD_PLATINUM}) ShowNumberInField(field, WRITE_IF_CHANGED);
    if (notification == NOTIFY_PARENT && m_amount != previousAmount) Notify(GoldTyped{m_amount});
}

// Does not touch a field that already shows the right number, because the player may be typing there.
void CGoldEdit::ShowNumberInField(u32 field, WriteMode mode) {
    const u32 number = field == CHILD_GOLD ? m_amount % GOLD_PER_PLATINUM : m_amount / GOLD_PER_PLATINUM;
    if (mode == WRITE_IF_CHANGED && m_shownNumbers[field] == number) return;
    m_shownNumbers[field] = number;
    char16_t text[16];
    StrPrintf(text, ArrayLength(text), u"%u", number);
    CtlEditSetText(Child(field), text);
}

void CGoldEdit::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<EditChanged>()) OnTyped(notify.childCode);
    if (notify.Is<EditEnter>() || notify.Is<EditEscape>()) Forward(notify);
    // Negative lines mean the up arrow. The gold arrows step by 1, the platinum arrows by 1000.
    if (const auto * arrows = notify.As<ScrollStepped>())
        StepAmount(notify.childCode == CHILD_GOLD_ARROWS ? 1 : GOLD_PER_PLATINUM, arrows->lines < 0);
}

void CGoldEdit::OnTyped(u32 field) {
    char16_t text[8];
    CtlEditGetText(Child(field), text, ArrayLength(text));
    const u32 typedNumber = StrToUnsigned(text);
    // Replaces one field's share and keeps the other. With 2345, typing 3 as platinum gives 3345,
    // and typing 1500 as gold gives 3500. Five platinum digits make at most 99999999, which fits
    // in u32.
    const u32 amount = field == CHILD_GOLD ? typedNumber + m_amount / GOLD_PER_PLATINUM * GOLD_PER_PLATINUM
                                           : typedNumber * GOLD_PER_PLATINUM + m_amount % GOLD_PER_PLATINUM;
    // Out-of-range input is undone, not clamped: with a maximum of 5000 and an amount of 2345,
    // typing 6 as platinum restores the 2.
    if (amount != Clamp(amount)) return ShowNumberInField(field, WRITE_ALWAYS);
    // Recording what was typed keeps ChangeAmount from rewriting a field that is already right. A
    // typed 1500 differs from the resulting 500 and is rewritten; ~0u matches no possible number
    // and forces a rewrite.
    m_shownNumbers[field] = text[0] == '0' && text[1] ? ~0u : typedNumber;  // replaces "05" by "5"
    ChangeAmount(amount, NOTIFY_PARENT);
}

// A step up that would wrap around u32 goes to the maximum, and one that merely passes the maximum
// is clamped. A step down larger than the amount does nothing: 500 stays 500 on the platinum
// arrow.
void CGoldEdit::StepAmount(u32 step, bool isUp) {
    if (isUp)
        ChangeAmount(m_amount + step < m_amount ? m_maxAmount : m_amount + step, NOTIFY_PARENT);
    else if (m_amount >= step)
        ChangeAmount(m_amount - step, NOTIFY_PARENT);
}

}  // namespace

void GmGoldEditProc(const FrameMsg & msg) { UiCtlInstanceProc<CGoldEdit>(msg); }
void GmGoldEditFocus(FrameId edit) { CtlCall(edit, &CGoldEdit::Focus); }
void GmGoldEditSetAutoMax(FrameId edit, bool isEnabled) { CtlCall(edit, &CGoldEdit::SetAutoMax, isEnabled); }
u32 GmGoldEditGetAmount(FrameId edit) { return CtlCall(edit, &CGoldEdit::GetAmount); }
u32 GmGoldEditGetMax(FrameId edit) { return CtlCall(edit, &CGoldEdit::GetMax); }
void GmGoldEditSetAmount(FrameId edit, u32 amount) { CtlCall(edit, &CGoldEdit::SetAmount, amount); }
// The value is clamped again, so a minimum above the maximum wins here too. The parent gets no
// GoldTyped.
void GmGoldEditSetToMax(FrameId edit) { GmGoldEditSetAmount(edit, GmGoldEditGetMax(edit)); }
void GmGoldEditSetMax(FrameId edit, u32 maxAmount) { CtlCall(edit, &CGoldEdit::SetMax, maxAmount); }
void GmGoldEditSetMin(FrameId edit, u32 minAmount) { CtlCall(edit, &CGoldEdit::SetMin, minAmount); }
