/*
 * Fills and sizes tooltips about items. Each exported proc runs one panel class, whose OnCreate
 * checks the type of the creation parameter, fetches a title and a text, and hands them to
 * ShowSection, which creates or reuses the text children. Tips built on CUpdatedTip keep a copy of
 * the parameter and fetch their strings again on ItemChanged, while crafting material and table
 * row tips are filled once. Measuring is shared by the base class, and tips that show more than
 * one title and text replace only the layout.
 */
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

// --- common base: one or two sections, each with a title and a text

class CItemTip : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

protected:
    static constexpr f32 TITLE_SPACING = 5;
    enum Section : u32 {
        FIRST_SECTION,
        SECOND_SECTION,
    };

    // Section n owns the child codes 2n (text) and 2n + 1 (title): 0 and 1 for the first section,
    // 2 and 3 for the second. A subclass that adds its own child must pick a code outside the
    // sections it shows.
    static constexpr u32 GetTitleCode(u32 section) { return 2 * section + 1; }
    static constexpr u32 GetTextCode(u32 section) { return 2 * section; }
    void ShowSection(u32 section, const CodedChar * title, const CodedChar * text) {
        ShowLine(GetTitleCode(section), title);
        ShowLine(GetTextCode(section), text);
        // ShowLine has created the title child by now, so Child() finds it. A null title only
        // hides the line, and its style does not matter.
        if (title) FrameSetTextStyle(Child(GetTitleCode(section)), CONST_STYLE_HEADER_1);
    }
    // Creates the child on first use and reuses it afterwards, so a refresh can call this
    // repeatedly without adding frames. Null text hides the line but keeps its frame.
    void ShowLine(u32 childCode, const CodedChar * text) {
        FrameId child = Child(childCode);
        if (!child) child = FrameCreate(Id(), FRAME_STYLE_SIZED, childCode, CtlTextMlProc);
        FrameShow(child, text != nullptr);
        CtlTextMlSetCodedText(child, text);
    }
    void SetItem(u32 section, u32 item, u32 value = 0) {
        // Both pointers start as null, so a string that the lookup does not provide leads to a
        // hidden line.
        const CodedChar *title = nullptr, *text = nullptr;
        ItemCliGetDescription(item, &title, &text, value);
        ShowSection(section, title, text);
    }
    void LayOutSection(GmDockLayout & layout, u32 section) {
        layout.Add(Child(GetTitleCode(section)), GM_DOCK_TOP_LEFT);
        // The gap belongs to the text: a section with only a title gets no empty space below it.
        if (FrameIsShown(Child(GetTextCode(section)))) layout.AddSpace(TITLE_SPACING, FRAME_MARGIN_TOP);
        layout.Add(Child(GetTextCode(section)), GM_DOCK_TOP_LEFT);
    }

private:
    void OnLayout(GmDockLayout & layout) override { LayOutSection(layout, FIRST_SECTION); }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MAX_WIDTH = 400;
        // A width limit of 0 or less means no limit and becomes 400; 250 stays 250, and 600
        // becomes 400. This has to happen before the base class measures, because it gets the
        // limit through msg.
        msg.limit.x = msg.limit.x > 0 ? std::min(msg.limit.x, MAX_WIDTH) : MAX_WIDTH;
        msg.size = {0, 0};
        GmDockPanel::OnMeasure(msg);
        msg.size.x = std::min(msg.size.x, msg.limit.x);
        // Height is cut only if the caller gave a positive limit; otherwise the tip grows with its
        // text.
        if (msg.limit.y > 0) msg.size.y = std::min(msg.size.y, msg.limit.y);
    }
};

// --- crafting material

class CElementTip final : public CItemTip {
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_COMMON{2457}, TEXT_RARE{2458};
        if (!VERIFY(param.Is<u32>())) return;
        const u32 element = *param.As<u32>();
        // The element is used as a table index below, so the range is checked first.
        if (!VERIFY(element < ITEM_ELEMENTS)) return;
        const bool isRare = ConstItemGetElement(element).flags & ELEMENT_IS_RARE;
        ShowSection(FIRST_SECTION, ItemCliGetElementName(element),
                    TextEncode(isRare ? TEXT_RARE : TEXT_COMMON));
    }
};

// --- items of the player, updated when they change

template <class T>
class CUpdatedTip : public CItemTip {
protected:
    // Copy of the creation parameter, because refreshes after OnCreate still need it.
    T m_tip = {};

private:
    virtual void Refresh() = 0;
    virtual bool IsShowing(u32 item) const = 0;

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<T>())) return;
        m_tip = *param.As<T>();
        // Refresh and IsShowing read m_tip, so it is set before the first fill and before
        // listening starts. With a parameter of the wrong type, the tip stays empty and does not
        // listen.
        Refresh();
        Listen<ItemChanged>(&CUpdatedTip::OnItemChanged);
    }
    void OnItemChanged(const ItemChanged & changed) {
        if (IsShowing(changed.item)) Refresh();
    }
};

class CSingleItemTip final : public CUpdatedTip<GmTipItem> {
    bool IsShowing(u32 item) const override { return item == m_tip.id; }
    void Refresh() override { SetItem(FIRST_SECTION, m_tip.id); }
};

class CValueTip final : public CUpdatedTip<GmTipItemValue> {
    bool IsShowing(u32 item) const override { return item == m_tip.item; }
    void Refresh() override { SetItem(FIRST_SECTION, m_tip.item, m_tip.value); }
};

// Adds a line about lots below the description. With a lot size of 10, a quantity of 25 gives 2
// lots, and a quantity of 7 gives 0, which selects the text that names only the lot size.
class CLotTip final : public CUpdatedTip<GmTipItemValue> {
    // Equals the text code of SECOND_SECTION, which is free because this tip fills only the first
    // section.
    static constexpr u32 CHILD_LOTS = 2;

    bool IsShowing(u32 item) const override { return item == m_tip.item; }
    void Refresh() override {
        constexpr TextId TEXT_LOTS{1060}, TEXT_LOT_SIZE{1061};
        // The lot size is a divisor below, so 0 must not get past this line.
        if (!VERIFY(m_tip.value)) return;
        SetItem(FIRST_SECTION, m_tip.item);
        const u32 lotSize = m_tip.value, lotCount = ItemCliGetQuantity(m_tip.item) / lotSize;
        const CodedChar * const name = ItemCliGetName(m_tip.item);
        if (!name) return;
        const CodedChar * const lotText =
            lotCount
                ? TextEncode(TEXT_LOTS, {{TEXT_CODED1, name}, {TEXT_NUM1, lotCount}, {TEXT_NUM2, lotSize}})
                : TextEncode(TEXT_LOT_SIZE, {{TEXT_CODED1, name}, {TEXT_NUM1, lotSize}});
        ShowLine(CHILD_LOTS, lotText);
    }
    void OnLayout(GmDockLayout & layout) override {
        LayOutSection(layout, FIRST_SECTION);
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_LOTS), GM_DOCK_TOP_LEFT);
    }
};

class CPairTip final : public CUpdatedTip<GmTipItemPair> {
    bool IsShowing(u32 item) const override { return item == m_tip.items[0] || item == m_tip.items[1]; }
    void Refresh() override {
        // The index selects both the item and its section. Both sections are refilled even if only
        // one of the items changed.
        for (u32 section = 0; section < 2; ++section) SetItem(section, m_tip.items[section]);
    }
    void OnLayout(GmDockLayout & layout) override {
        LayOutSection(layout, FIRST_SECTION);
        layout.AddSpace(FrameGetFontHeight(Id()) / 2, FRAME_MARGIN_TOP);
        LayOutSection(layout, SECOND_SECTION);
    }
};

// --- rows of built-in tables, which never change

template <bool (*GET_DESCRIPTION)(u32 id, const CodedChar ** title, const CodedChar ** text)>
class CTableRowTip final : public CItemTip {
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<GmTipItem>())) return;
        const auto & tip = *param.As<GmTipItem>();
        const CodedChar *title = nullptr, *text = nullptr;
        // The result is not checked: pointers left null simply hide their lines.
        GET_DESCRIPTION(tip.id, &title, &text);
        ShowSection(FIRST_SECTION, title, text);
    }
};

}  // namespace

void GmTipItemElementProc(const FrameMsg & msg) { UiCtlInstanceProc<CElementTip>(msg); }
void GmTipItemProc(const FrameMsg & msg) { UiCtlInstanceProc<CSingleItemTip>(msg); }
void GmTipItemValueProc(const FrameMsg & msg) { UiCtlInstanceProc<CValueTip>(msg); }
void GmTipItemStackProc(const FrameMsg & msg) { UiCtlInstanceProc<CLotTip>(msg); }
void GmTipItemPairProc(const FrameMsg & msg) { UiCtlInstanceProc<CPairTip>(msg); }
void GmTipItemPvpProc(const FrameMsg & msg) {
    UiCtlInstanceProc<CTableRowTip<ItemCliGetPvpDescription>>(msg);
}
void GmTipItemUnlockProc(const FrameMsg & msg) {
    UiCtlInstanceProc<CTableRowTip<AcctCliGetUnlockDescription>>(msg);
}
