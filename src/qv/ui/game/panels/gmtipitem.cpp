#include "qv/ui/game/panels/gmtipitem.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcliunlock.h"
#include "qv/const/consttext.h"
#include "qv/item/itcli.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include <algorithm>

namespace {

// --- what all have: a title with a text below it, twice at most

class CItemTip : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

protected:
    static constexpr f32 GAP = 5;  // between a title and its text

    // Place n has the title with the code 2n + 1 and the text 2n.
    void Show(u32 place, const CodedChar * title, const CodedChar * text) {
        ShowLine(2 * place + 1, title);
        ShowLine(2 * place, text);
        if (title) FrameSetTextStyle(Child(2 * place + 1), CONST_STYLE_HEADER_1);
    }
    void ShowLine(u32 code, const CodedChar * text) {
        FrameId child = Child(code);
        if (!child) child = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc);
        FrameShow(child, text != nullptr);
        CtlTextMlSetCodedText(child, text);
    }
    void ShowItem(u32 place, u32 item, u32 value = 0) {
        const CodedChar *title = nullptr, *text = nullptr;
        ItemCliGetDescription(item, &title, &text, value);
        Show(place, title, text);
    }
    void PlacePart(GmDockLayout & place, u32 part) {
        place.Add(Child(2 * part + 1), GM_DOCK_TOP_LEFT);
        if (FrameIsShown(Child(2 * part))) place.AddSpace(GAP, FRAME_MARGIN_TOP);
        place.Add(Child(2 * part), GM_DOCK_TOP_LEFT);
    }

private:
    void OnLayout(GmDockLayout & place) override { PlacePart(place, 0); }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDEST = 400;
        msg.limit.x = msg.limit.x > 0 ? std::min(msg.limit.x, WIDEST) : WIDEST;
        msg.size = {0, 0};
        GmDockPanel::OnMeasure(msg);
        msg.size.x = std::min(msg.size.x, msg.limit.x);
        if (msg.limit.y > 0) msg.size.y = std::min(msg.size.y, msg.limit.y);
    }
};

// --- a material

class CElementTip final : public CItemTip {
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_COMMON{2457}, TEXT_RARE{2458};
        if (!VERIFY(param.Is<u32>())) return;
        const u32 element = *param.As<u32>();
        if (!VERIFY(element < ITEM_ELEMENTS)) return;
        const bool isRare = ConstItemGetElement(element).flags & ELEMENT_IS_RARE;
        Show(0, ItemCliGetElementName(element), TextEncode(isRare ? TEXT_RARE : TEXT_COMMON));
    }
};

// --- what follows the client's items

template <class T>
class CChangingTip : public CItemTip {
protected:
    T m_tip = {};

private:
    virtual void Refresh() = 0;
    virtual bool Shows(u32 item) const = 0;

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<T>())) return;
        m_tip = *param.As<T>();
        Refresh();
        Listen<ItemChanged>(&CChangingTip::OnItem);
    }
    void OnItem(const ItemChanged & changed) {
        if (Shows(changed.item)) Refresh();
    }
};

class CThingTip final : public CChangingTip<GmTipItem> {
    bool Shows(u32 item) const override { return item == m_tip.id; }
    void Refresh() override { ShowItem(0, m_tip.id); }
};

class CValueTip final : public CChangingTip<GmTipItemValue> {
    bool Shows(u32 item) const override { return item == m_tip.item; }
    void Refresh() override { ShowItem(0, m_tip.item, m_tip.value); }
};

class CStackTip final : public CChangingTip<GmTipItemValue> {
    static constexpr u32 CHILD_STACKS = 2;

    bool Shows(u32 item) const override { return item == m_tip.item; }
    void Refresh() override {
        constexpr TextId TEXT_STACKS{1060}, TEXT_NO_STACK{1061};
        if (!VERIFY(m_tip.value)) return;
        ShowItem(0, m_tip.item);
        const u32 size = m_tip.value, stacks = ItemCliGetQuantity(m_tip.item) / size;
        const CodedChar * const name = ItemCliGetName(m_tip.item);
        if (!name) return;
        const CodedChar * const line =
            stacks ? TextEncode(TEXT_STACKS, {{TEXT_CODED1, name}, {TEXT_NUM1, stacks}, {TEXT_NUM2, size}})
                   : TextEncode(TEXT_NO_STACK, {{TEXT_CODED1, name}, {TEXT_NUM1, size}});
        ShowLine(CHILD_STACKS, line);
    }
    void OnLayout(GmDockLayout & place) override {
        PlacePart(place, 0);
        place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_STACKS), GM_DOCK_TOP_LEFT);
    }
};

class CPairTip final : public CChangingTip<GmTipItemPair> {
    bool Shows(u32 item) const override { return item == m_tip.items[0] || item == m_tip.items[1]; }
    void Refresh() override {
        for (u32 place = 0; place < 2; ++place) ShowItem(place, m_tip.items[place]);
    }
    void OnLayout(GmDockLayout & place) override {
        PlacePart(place, 0);
        place.AddSpace(FrameGetFontHeight(Id()) / 2, FRAME_MARGIN_TOP);
        PlacePart(place, 1);
    }
};

// --- rows of the program's tables, which never change

template <bool (*DESCRIBE)(u32 id, const CodedChar ** title, const CodedChar ** text)>
class CRowTip final : public CItemTip {
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<GmTipItem>())) return;
        const auto & tip = *param.As<GmTipItem>();
        const CodedChar *title = nullptr, *text = nullptr;
        DESCRIBE(tip.id, &title, &text);
        Show(0, title, text);
    }
};

}  // namespace

void GmTipItemElementProc(const FrameMsg & msg) { UiCtlInstanceProc<CElementTip>(msg); }
void GmTipItemProc(const FrameMsg & msg) { UiCtlInstanceProc<CThingTip>(msg); }
void GmTipItemValueProc(const FrameMsg & msg) { UiCtlInstanceProc<CValueTip>(msg); }
void GmTipItemStackProc(const FrameMsg & msg) { UiCtlInstanceProc<CStackTip>(msg); }
void GmTipItemPairProc(const FrameMsg & msg) { UiCtlInstanceProc<CPairTip>(msg); }
void GmTipItemPvpProc(const FrameMsg & msg) { UiCtlInstanceProc<CRowTip<ItemCliGetPvpDescription>>(msg); }
void GmTipItemUnlockProc(const FrameMsg & msg) {
    UiCtlInstanceProc<CRowTip<AcctCliGetUnlockDescription>>(msg);
}
