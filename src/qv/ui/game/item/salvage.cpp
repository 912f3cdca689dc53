// What is to be taken from an item: one of its components, or what it is made of.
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
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmplace.h"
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

constexpr u32 MATERIALS = 3;  // as an option; below: components

class COption final : public GmDockPanelOn<GmRow> {  // createParam: const u32 *, a component, or 0
public:
    static void OnClassInit() { s_grounds.Open(); }
    static void OnClassShutdown() { s_grounds.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_PICTURE,
        CHILD_NAME,
        CHILD_ABOUT,
    };
    static constexpr Coord2f PICTURE = {39, 48};
    static inline UiArtList s_grounds{INV_ART_SLOTS};

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_MATERIALS{44176};
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        const u32 item = *param.As<u32>();
        const CodedChar *name = TextEncode(TEXT_MATERIALS), *about = nullptr;
        if (item) {
            ItemCliGetDescription(item, &name, &about);
            const GmItemImage image = {.item = item};
            FrameIgnoreMouse(FrameCreate(Id(), 0, CHILD_PICTURE, GmItemImageProc, &image));
            const GmTipItem tip = {item};
            FrameSetTip(Id(), 0, GmTipItemProc, &tip, sizeof tip);
        }
        for (const auto & [code, text] : {std::pair{CHILD_NAME, name}, std::pair{CHILD_ABOUT, about}})
            if (text) {
                const FrameId made = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc, text);
                FrameIgnoreMouse(made);
            }
    }
    void OnSelected(bool isSelected) override {
        GmItemImageSetFlags(Child(CHILD_PICTURE),
                            isSelected ? GM_ITEM_IMAGE_NO_BACKGROUND : GM_ITEM_IMAGE_PLAIN);
        FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 SIDE = 40;
        const f32 left = Half(), top = draw.size.y - Half(), bottom = (draw.size.y - SIDE) / 2;
        if (Child(CHILD_PICTURE) && IsSelected() && draw.Has(FRAME_LAYER_BACKGROUND))
            s_grounds.Draw(Id(), {left, top - PICTURE.y, left + PICTURE.x, top}, INV_SLOT_OPEN_BAG,
                           FRAME_LAYER_BACKGROUND);
        if (!Child(CHILD_PICTURE) && draw.Has(FRAME_LAYER_IMAGE))
            UiArtDraw(Id(), {left, bottom, left + SIDE, bottom + SIDE}, ITEM_ART_SALVAGE, FRAME_LAYER_IMAGE);
    }
    f32 Half() const { return FrameGetFontHeight(Id()) / 2; }  // of a line
    void Place(GmDockLayout & place) override {
        place.AddSpace(Half(), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
        if (Child(CHILD_PICTURE))
            place.Add(Child(CHILD_PICTURE), GM_DOCK_LEFT_TOP, PICTURE);
        else
            place.AddSpace(PICTURE.x, FRAME_MARGIN_LEFT);
        place.AddSpace(Half(), FRAME_MARGIN_LEFT);
        if (!Child(CHILD_PICTURE)) return place.Add(Child(CHILD_NAME), GM_DOCK_LEFT);
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_ABOUT), GM_DOCK_TOP_ROW);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanelOn::OnMeasure(msg);
        msg.size = {msg.limit.x, std::max(msg.size.y, 2 * Half() + PICTURE.y)};
    }
};

class CSalvage final : public GmDockPanel {  // createParam: a GmSalvage
public:
    static void OnClassInit() { s_heap.Open(); }
    static void OnClassShutdown() { s_heap.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_QUESTION,
        CHILD_CANCEL,
        CHILD_SALVAGE,
        CHILD_CHANCE,
        CHILD_PROMPT,
        CHILD_OPTIONS,
        CHILD_HEAP,
    };

    void OnCreate(FrameParam param) override;
    void OnSelected(const ListSelected & selected) { Show(selected.item); }
    void Show(u32 option);
    void OnSalvage();
    void TakeMaterials() {
        ItemCliSalvageMaterials();
        FrameDestroy(Id());
    }
    void OnClose(FrameMsgClose &) override { ItemCliSalvageCancel(); }
    void OnRemoved(const ItemRemoved & removed) {  // he has no tool any more
        if (removed.item == m_salvage.tool) Close();
    }
    u32 Chance() const;

    void Place(GmDockLayout & place) override {
        constexpr Coord2f HEAP = {32, 32};
        const f32 half = FrameGetFontHeight(Id()) / 2;
        const Coord2f btn = {110, FrameCalcSize(Child(CHILD_CANCEL), {0, 0}).y};
        place.Add(Child(CHILD_PROMPT), GM_DOCK_TOP_ROW);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        if (!place.IsMeasuring()) {
            const Rect2f free = place.Free();
            FrameSetRect(Child(CHILD_SALVAGE), {free.x1 - 2 * btn.x - half, 0}, btn);
            FrameSetRect(Child(CHILD_CANCEL), {free.x1 - btn.x, 0}, btn);
        }
        place.AddSpace(btn.y + half, FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_OPTIONS), GM_DOCK_TOP_ROW);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_HEAP), GM_DOCK_TOP_LEFT, HEAP);
        place.Add(Child(CHILD_CHANCE), GM_DOCK_TOP_ROW,
                  {.inputMask = GmDockLayout::Params::HEIGHT_AT_LEAST, .given = {0, 7 * half}});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 340;
        msg.limit.x = WIDTH;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = WIDTH;
    }

    static inline UiArtList s_heap{ITEM_ART_SALVAGE};
    GmSalvage m_salvage = {};
    u32 m_option = MATERIALS;
    bool m_hasComponent = false;
};

void CSalvage::OnCreate(FrameParam param) {
    constexpr TextId TEXT_SALVAGE{38526}, TEXT_STACK{50580}, TEXT_CHOOSE{38527}, TEXT_MATERIALS_ONLY{51162};
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN | CTL_STYLE_TAB_STOP;
    if (!VERIFY(param.Is<GmSalvage>())) return;
    m_salvage = *param.As<GmSalvage>();
    const u32 slot = ItemCliGetEquippedSlot(m_salvage.salvaged);
    const bool isStack = ItemCliGetQuantity(m_salvage.salvaged) > 1;
    m_hasComponent = std::ranges::any_of(m_salvage.components, [](u32 item) { return item != 0; });
    const TextId prompt = isStack ? TEXT_STACK : m_hasComponent ? TEXT_CHOOSE : TEXT_MATERIALS_ONLY;
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PROMPT, CtlTextMlProc,
                TextEncode(prompt, {{TEXT_CODED1, ItemCliGetName(m_salvage.item)}}));
    FrameCreate(Id(), BTN | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc, TextEncode(TEXT_CANCEL));
    FrameCreate(Id(), BTN, CHILD_SALVAGE, UiCtlBtnProc, TextEncode(TEXT_SALVAGE), u"BtnSalvage");
    const bool isWornByOther = slot >= EQUIP_CHEST && slot < ITEM_EQUIP_SLOTS &&
                               ItemCliGetInventoryId(m_salvage.salvaged) != ItemCliInventoryGetPlayer();
    if (!isWornByOther) FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CHANCE, CtlTextMlProc);

    const CtlListImage heap = {s_heap.Get(), 0};
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_HEAP, CtlImageListProc, &heap);
    const FrameId options = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_OPTIONS, CtlFrameListSelProc);
    const auto add = [&](u32 option, u32 item) {
        CtlFrameListAddItem(options, 0, option, UiCtlInstanceProc<COption>, &item);
        if (m_option == MATERIALS) m_option = option;
    };
    for (u32 i = 0; i < MATERIALS; ++i)
        if (m_salvage.components[i]) add(i, m_salvage.components[i]);
    if (ItemCliHasMaterials(m_salvage.item) &&
        ItemCliGetUsageKind(m_salvage.tool) != ITEM_USAGE_SALVAGE_UPGRADES)
        add(MATERIALS, 0);
    HandleChild(CHILD_OPTIONS, &CSalvage::OnSelected);
    HandleChild(CHILD_CANCEL, &CSalvage::Close);
    HandleChild(CHILD_SALVAGE, &CSalvage::OnSalvage);
    HandleChild<DlgYes>(CHILD_QUESTION, &CSalvage::TakeMaterials);
    Listen<ItemRemoved>(&CSalvage::OnRemoved);
    CtlFrameListSetSelection(options, m_option);
    Show(m_option);
}

// Percent that the item is lost by it. Two titles make the hand surer.
u32 CSalvage::Chance() const {
    constexpr u32 TITLES[] = {45, 46}, AT_FIRST = 50, A_RANK = 3;
    if (ItemCliGetUsageKind(m_salvage.tool) == ITEM_USAGE_SALVAGE_UPGRADES) return 0;
    u32 ranks = 0;
    for (const u32 title : TITLES)
        if (const TitleRecord * record = CharCliTitleGet(title))
            if (const TitleTier * tier = CharCliTitleTierGet(record->tier))
                ranks += std::min(tier->rank, AT_FIRST);
    return AT_FIRST - std::min(AT_FIRST, A_RANK * ranks);
}

void CSalvage::Show(u32 option) {
    constexpr TextId TEXT_CHANCE{38528}, TEXT_MATERIALS{52136};
    m_option = option;
    FrameShow(Child(CHILD_HEAP), option == MATERIALS);
    const FrameId chance = Child(CHILD_CHANCE);
    if (!chance) return;
    const CodedChar * text =
        option == MATERIALS
            ? TextEncode(TEXT_MATERIALS)
            : TextEncode(TEXT_CHANCE, {{TEXT_NUM1, Chance()},
                                       {TEXT_CODED1, ItemCliGetName(m_salvage.components[option])}});
    CtlTextMlSetCodedText(chance, text);
}

void CSalvage::OnSalvage() {
    constexpr TextId TEXT_LOSES_COMPONENTS{44177};
    if (m_option < MATERIALS) {
        ItemCliSalvageComponent(m_option);
        return FrameDestroy(Id());
    }
    if (!m_hasComponent) {
        if (ItemCliGetQuantity(m_salvage.salvaged) < 2) return TakeMaterials();
        ItemCliSalvageMaterials();
        FrameEnable(Id(), false);  // the server goes on to the next piece, or ends it
        return;
    }
    UiMessageCreate(Id(), CHILD_QUESTION, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_LOSES_COMPONENTS));
}
}  // namespace

void SalvageProc(const FrameMsg & msg) { UiCtlInstanceProc<CSalvage>(msg); }
