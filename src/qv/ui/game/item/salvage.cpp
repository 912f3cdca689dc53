// The player selects what to salvage from an item: one of its upgrades, or its materials.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/char/chclititle.h"
#include "qv/const/consttext.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclitool.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/game/item/itemart.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"
#include <algorithm>

namespace {

constexpr u32 OPTION_MATERIALS = 3;  // the option for materials; 0 to 2: components

// A row in the option list of CSalvageWindow. Whether CHILD_ICON exists tells a component from the
// materials, and drawing and layout both branch on that.
class CSalvageOption final : public GmDockPanelOn<GmRow> {  // createParam: const u32 *, a component, or 0
public:
    static void OnClassInit() { s_backgrounds.Open(); }
    static void OnClassShutdown() { s_backgrounds.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_ICON,
        CHILD_NAME,
        CHILD_DESCRIPTION,
    };
    static constexpr Coord2f ICON_SIZE = {39, 48};
    static inline UiArtList s_backgrounds{INV_ART_SLOTS};

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_MATERIALS{44176};
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        const u32 item = *param.As<u32>();
        // These defaults are for the materials row. A component replaces both below; a description
        // that stays null gets no text child.
        const CodedChar *name = TextEncode(TEXT_MATERIALS), *description = nullptr;
        if (item) {
            ItemCliGetDescription(item, &name, &description);
            const GmItemImage image = {.item = item};
            // Icon and texts ignore the mouse, so that clicks and hovering reach the row, which
            // holds the selection and the tip.
            FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, GmItemImageProc, &image));
            const GmTipItem tip = {item};
            FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemProc, &tip, sizeof tip);
        }
        for (const auto & [code, text] :
             {std::pair{CHILD_NAME, name}, std::pair{CHILD_DESCRIPTION, description}})
            if (text) {
                const FrameId textFrame = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc, text);
                FrameIgnoreMouse(textFrame);
            }
    }
    // A selected icon drops its own background, and OnDraw puts the art of an open bag slot behind
    // it. The redraw is needed because that art belongs to the row, not to the icon.
    void OnSelected(bool isSelected) override {
        GmItemImageSetFlags(Child(CHILD_ICON),
                            isSelected ? GM_ITEM_IMAGE_NO_BACKGROUND : GM_ITEM_IMAGE_PLAIN);
        FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 MATERIALS_ICON_SIZE = 40;
        // y grows upward, so the component icon hangs half a line below the top edge. The
        // materials icon is centered instead: in a row 68 high it spans 14 to 54.
        const f32 left = GetHalfLine(), iconTop = draw.size.y - GetHalfLine(),
                  materialsBottom = (draw.size.y - MATERIALS_ICON_SIZE) / 2;
        // This rectangle must match the place where OnLayout docks the icon; a change to the
        // padding or to ICON_SIZE has to suit both.
        if (Child(CHILD_ICON) && IsSelected() && draw.Has(FRAME_LAYER_BACKGROUND))
            s_backgrounds.Draw(Id(), {left, iconTop - ICON_SIZE.y, left + ICON_SIZE.x, iconTop},
                               INV_SLOT_OPEN_BAG, FRAME_LAYER_BACKGROUND);
        if (!Child(CHILD_ICON) && draw.Has(FRAME_LAYER_IMAGE))
            UiArtDraw(
                Id(),
                {left, materialsBottom, left + MATERIALS_ICON_SIZE, materialsBottom + MATERIALS_ICON_SIZE},
                ITEM_ART_SALVAGE, FRAME_LAYER_IMAGE);
    }
    f32 GetHalfLine() const { return FrameGetFontHeight(Id()) / 2; }
    void OnLayout(GmDockLayout & layout) override {
        layout.AddSpace(GetHalfLine(), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
        if (Child(CHILD_ICON))
            layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT_TOP, ICON_SIZE);
        else
            layout.AddSpace(ICON_SIZE.x, FRAME_MARGIN_LEFT);
        layout.AddSpace(GetHalfLine(), FRAME_MARGIN_LEFT);
        // The materials row has no description, so its name takes the remaining area alone instead
        // of a line at the top.
        if (!Child(CHILD_ICON)) return layout.Add(Child(CHILD_NAME), GM_DOCK_LEFT);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_DESCRIPTION), GM_DOCK_TOP_ROW);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanelOn::OnMeasure(msg);
        // Takes the full width on offer and at least the icon's height with padding: a font height
        // of 16 gives 16 + 48 = 64.
        msg.size = {msg.limit.x, std::max(msg.size.y, 2 * GetHalfLine() + ICON_SIZE.y)};
    }
};

// Lists the components and materials that can be salvaged, keeps the choice in m_option and sends
// it when the player presses the salvage button. Sending a final choice destroys the window, while
// closing it cancels the salvage.
class CSalvageWindow final : public GmDockPanel {  // createParam: a GmSalvage
public:
    static void OnClassInit() { s_materialsIcon.Open(); }
    static void OnClassShutdown() { s_materialsIcon.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_CONFIRM,
        CHILD_CANCEL,
        CHILD_SALVAGE,
        CHILD_EXPLANATION,
        CHILD_PROMPT,
        CHILD_OPTIONS,
        CHILD_MATERIALS_ICON,
    };

    void OnCreate(FrameParam param) override;
    void OnSelected(const ListSelected & selected) { ShowOption(selected.item); }
    void ShowOption(u32 option);
    void SalvageSelectedOption();
    // Destroys the window instead of calling Close, because OnClose would cancel the salvage that
    // was just requested.
    void SalvageMaterials() {
        ItemCliSalvageMaterials();
        FrameDestroy(Id());
    }
    void OnClose(FrameMsgClose &) override { ItemCliSalvageCancel(); }
    // Without the tool the salvage can't go on. Going through Close also cancels it, just as the
    // cancel button does.
    void OnItemRemoved(const ItemRemoved & removed) {
        if (removed.item == m_salvage.tool) Close();
    }
    u32 GetLossPercent() const;

    void OnLayout(GmDockLayout & layout) override {
        constexpr Coord2f MATERIALS_ICON_SIZE = {32, 32};
        const f32 halfLine = FrameGetFontHeight(Id()) / 2;
        const Coord2f btnSize = {110, FrameCalcSize(Child(CHILD_CANCEL)).y};
        layout.Add(Child(CHILD_PROMPT), GM_DOCK_TOP_ROW);
        layout.AddSpace(halfLine, FRAME_MARGIN_TOP);
        // The buttons are placed by hand from the right edge, which is only possible once the real
        // area is known. The space for them is reserved below in both passes, so the measured
        // height includes them.
        if (!layout.IsMeasuring()) {
            const Rect2f freeArea = layout.FreeArea();
            // With a right edge of 320 and a half line of 8, the salvage button starts at 92 and
            // the cancel button at 210, which leaves a gap of 8.
            FrameSetRect(Child(CHILD_SALVAGE), {freeArea.x1 - 2 * btnSize.x - halfLine, 0}, btnSize);
            FrameSetRect(Child(CHILD_CANCEL), {freeArea.x1 - btnSize.x, 0}, btnSize);
        }
        layout.AddSpace(btnSize.y + halfLine, FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_OPTIONS), GM_DOCK_TOP_ROW);
        layout.AddSpace(halfLine, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_MATERIALS_ICON), GM_DOCK_TOP_LEFT, MATERIALS_ICON_SIZE);
        // The minimum of three and a half lines keeps the window from changing its height between
        // short explanations.
        layout.Add(Child(CHILD_EXPLANATION), GM_DOCK_TOP_ROW,
                   {.inputMask = GmDockLayout::Params::HEIGHT_AT_LEAST, .childSize = {0, 7 * halfLine}});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 340;
        // The width must be set before the base class measures, so that the texts wrap at the
        // width they will really have.
        msg.limit.x = WIDTH;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = WIDTH;
    }

    static inline UiArtList s_materialsIcon{ITEM_ART_SALVAGE};
    GmSalvage m_salvage = {};
    // While options are being added, OPTION_MATERIALS also means that no component has been
    // preselected yet.
    u32 m_option = OPTION_MATERIALS;
    bool m_hasComponent = false;
};

void CSalvageWindow::OnCreate(FrameParam param) {
    constexpr TextId TEXT_SALVAGE{38526}, TEXT_SALVAGE_ONE_PIECE{50580}, TEXT_CHOOSE_OPTION{38527},
        TEXT_MATERIALS_ONLY{51162};
    constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN | CTL_STYLE_TAB_STOP;
    if (!VERIFY(param.Is<GmSalvage>())) return;
    m_salvage = *param.As<GmSalvage>();
    const u32 slot = ItemCliGetEquippedSlot(m_salvage.originalItem);
    const bool isStack = ItemCliGetQuantity(m_salvage.originalItem) > 1;
    m_hasComponent = std::ranges::any_of(m_salvage.components, [](u32 item) { return item != 0; });
    // A stack takes precedence: five pieces with a component still get the prompt for one piece.
    const TextId prompt = isStack          ? TEXT_SALVAGE_ONE_PIECE
                          : m_hasComponent ? TEXT_CHOOSE_OPTION
                                           : TEXT_MATERIALS_ONLY;
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PROMPT, CtlTextMlProc,
                TextEncode(prompt, {{TEXT_CODED1, ItemCliGetName(m_salvage.item)}}));
    FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc, TextEncode(TEXT_CANCEL));
    FrameCreate(Id(), BTN_STYLES, CHILD_SALVAGE, UiCtlBtnProc, TextEncode(TEXT_SALVAGE), u"BtnSalvage");
    // True for an item worn in a slot from EQUIP_CHEST on, in an inventory that isn't the
    // player's. The window then has no explanation, and ShowOption has to cope with the missing
    // child.
    const bool isEquippedByHero =
        slot >= EQUIP_CHEST && slot < ITEM_EQUIP_SLOTS &&
        ItemCliGetInventoryId(m_salvage.originalItem) != ItemCliInventoryGetPlayer();
    if (!isEquippedByHero) FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_EXPLANATION, CtlTextMlProc);

    const CtlListImage materialsIcon = {s_materialsIcon.Get(), 0};
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_MATERIALS_ICON, CtlImageListProc, &materialsIcon);
    const FrameId options = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_OPTIONS, CtlFrameListSelProc);
    constexpr u32 NO_COMPONENT = 0;
    // The first option added becomes the preselected one. With components {0, 57, 91}, option 1
    // replaces OPTION_MATERIALS, and option 2 and the materials then leave it alone. If only
    // materials are offered, m_option stays 3.
    const auto addOption = [&](u32 option, u32 component) {
        CtlFrameListAddItem(options, FRAME_STYLE_NONE, option, UiCtlInstanceProc<CSalvageOption>, &component);
        if (m_option == OPTION_MATERIALS) m_option = option;
    };
    for (u32 i = 0; i < OPTION_MATERIALS; ++i)
        if (m_salvage.components[i]) addOption(i, m_salvage.components[i]);
    // Materials are offered only if the item yields some and the tool isn't one that salvages
    // upgrades alone.
    if (ItemCliHasMaterials(m_salvage.item) &&
        ItemCliGetUsageKind(m_salvage.tool) != ITEM_USAGE_SALVAGE_UPGRADES)
        addOption(OPTION_MATERIALS, NO_COMPONENT);
    HandleChild(CHILD_OPTIONS, &CSalvageWindow::OnSelected);
    HandleChild(CHILD_CANCEL, &CSalvageWindow::Close);
    HandleChild(CHILD_SALVAGE, &CSalvageWindow::SalvageSelectedOption);
    // Only a yes has a handler. After any other answer the window stays open with its selection.
    HandleChild<DlgYes>(CHILD_CONFIRM, &CSalvageWindow::SalvageMaterials);
    Listen<ItemRemoved>(&CSalvageWindow::OnItemRemoved);
    CtlFrameListSetSelection(options, m_option);
    // Called directly, so that the explanation and the icon are right from the start, whether or
    // not setting the selection sends a message.
    ShowOption(m_option);
}

// The probability that salvaging an upgrade destroys the item. Ranks of two titles reduce it.
u32 CSalvageWindow::GetLossPercent() const {
    constexpr u32 SALVAGE_TITLES[] = {45, 46}, BASE_PERCENT = 50, PERCENT_PER_RANK = 3, MAX_RANK = 50;
    // Such a tool has no risk of loss, so the titles don't matter.
    if (ItemCliGetUsageKind(m_salvage.tool) == ITEM_USAGE_SALVAGE_UPGRADES) return 0;
    u32 rankSum = 0;
    // A title without a record or tier adds nothing. Each rank is capped, so the sum is at most
    // 100.
    for (const u32 title : SALVAGE_TITLES)
        if (const TitleRecord * record = CharCliTitleGet(title))
            if (const TitleTier * tier = CharCliTitleTierGet(record->tier))
                rankSum += std::min(tier->rank, MAX_RANK);
    // Ranks 4 and 6 give 50 - 30 = 20. From a sum of 17 on, the product exceeds 50; the inner min
    // then makes the result 0 instead of letting the unsigned subtraction wrap.
    return BASE_PERCENT - std::min(BASE_PERCENT, PERCENT_PER_RANK * rankSum);
}

void CSalvageWindow::ShowOption(u32 option) {
    constexpr TextId TEXT_LOSS_PERCENT{38528}, TEXT_MATERIALS{52136};
    m_option = option;
    // Comes before the early return, so the icon follows the selection even in a window without an
    // explanation.
    FrameShow(Child(CHILD_MATERIALS_ICON), option == OPTION_MATERIALS);
    const FrameId explanation = Child(CHILD_EXPLANATION);
    if (!explanation) return;
    const CodedChar * text =
        option == OPTION_MATERIALS
            ? TextEncode(TEXT_MATERIALS)
            : TextEncode(TEXT_LOSS_PERCENT, {{TEXT_NUM1, GetLossPercent()},
                                             {TEXT_CODED1, ItemCliGetName(m_salvage.components[option])}});
    CtlTextMlSetCodedText(explanation, text);
}

// A component is sent at once. Materials are sent at once only if the item has no components;
// otherwise the player must first confirm that they will be lost.
void CSalvageWindow::SalvageSelectedOption() {
    constexpr TextId TEXT_LOSES_COMPONENTS{44177};
    if (m_option < OPTION_MATERIALS) {
        ItemCliSalvageComponent(m_option);
        return FrameDestroy(Id());
    }
    if (!m_hasComponent) {
        // A single item ends the window. For a stack, say of 5, the request is sent but the window
        // stays, as more pieces may follow.
        if (ItemCliGetQuantity(m_salvage.originalItem) < 2) return SalvageMaterials();
        ItemCliSalvageMaterials();
        // Disabled until the server continues with the next item of the stack, or ends the salvage.
        FrameEnable(Id(), false);
        return;
    }
    UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_LOSES_COMPONENTS));
}
}  // namespace

void SalvageProc(const FrameMsg & msg) { UiCtlInstanceProc<CSalvageWindow>(msg); }
