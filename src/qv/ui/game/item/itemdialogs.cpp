// Small item dialogs: which weapon sets are visible, and the confirmation to replace an upgrade.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliset.h"
#include "qv/item/itclitool.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/view/gmwindows.h"
#include <string>

namespace {

// Each check box stands for one preference flag, read on creation and written as soon as the box
// is toggled, so there is nothing to confirm.
class CWeaponSets final : public UiCtlInstance {
    static constexpr u32 CHILD_TEXT = 0;  // child codes 1 to ITEM_WEAPON_SETS: check boxes

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_SHOWN_SETS{1162}, TEXT_SET{1163};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TEXT, CtlTextProc, TextEncode(TEXT_SHOWN_SETS), u"Text");
        for (u32 set = 1; set <= ITEM_WEAPON_SETS; ++set) {
            // Gives CheckF1, CheckF2 and so on. The number is a single character, so this works
            // for sets 1 to 9.
            const std::u16string name = u"CheckF" + std::u16string(1, static_cast<char16_t>('0' + set));
            const FrameId checkBox = FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, set, UiCtlBtnProc,
                                                 TextEncode(TEXT_SET, {{TEXT_NUM1, set}}), name.c_str());
            CtlBtnSetChecked(checkBox, PrefGetFlag(GetWeaponSetPref(set)) != 0);
        }
        FrameSetForm(Id(), u"Inventory-EquipSet");
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        // The child code is the set's number, as the boxes are created with codes from 1.
        if (const auto * checked = notify.As<BtnChecked>())
            PrefSetFlag(GetWeaponSetPref(notify.childCode), checked->isChecked);
    }
    // Sets count from 1 but the offset from 0, so set 3 is the flag two places after
    // PREF_FLAG_WEAPON_SET1.
    static PrefFlag GetWeaponSetPref(u32 set) { return PrefFlagNth(PREF_FLAG_WEAPON_SET1, set - 1); }
};

// Asks whether to go on with a waiting upgrade: Replace confirms it, and OnClose cancels it. The
// icon, name and description are those of the current upgrade, not of the new component.
class CReplaceUpgrade final : public GmDockPanel {  // createParam: a GmUpgrade
    enum ChildCode : u32 {
        CHILD_KEEP,
        CHILD_REPLACE,
        CHILD_QUESTION,
        CHILD_DESCRIPTION,
        CHILD_ICON,
        CHILD_NAME,
    };

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_REPLACE{39909}, TEXT_QUESTION{52391};
        constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN | CTL_STYLE_TAB_STOP;
        if (!VERIFY(param.Is<GmUpgrade>())) return;
        const auto & upgrade = *param.As<GmUpgrade>();
        const CodedChar *name = nullptr, *description = nullptr;
        ItemCliGetDescription(upgrade.currentUpgrade, &name, &description);
        FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_CANCEL, CHILD_KEEP, UiCtlBtnProc,
                    TextEncode(TEXT_CANCEL));
        FrameCreate(Id(), BTN_STYLES, CHILD_REPLACE, UiCtlBtnProc, TextEncode(TEXT_REPLACE));
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_QUESTION, CtlTextMlProc,
                    TextEncode(TEXT_QUESTION, {{TEXT_CODED1, ItemCliGetName(upgrade.component)},
                                               {TEXT_CODED2, ItemCliGetName(upgrade.item)}}));
        const GmItemImage image = {.item = upgrade.currentUpgrade};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, GmItemImageProc, &image);
        FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextMlProc, name),
                          CONST_STYLE_HEADER_1);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_DESCRIPTION, CtlTextMlProc, description);
        // Goes through Close, because OnClose is where the upgrade is cancelled.
        HandleChild(CHILD_KEEP, &CReplaceUpgrade::Close);
        HandleChild(CHILD_REPLACE, &CReplaceUpgrade::ReplaceUpgrade);
    }
    // Destroys the frame instead of calling Close, since OnClose would cancel the upgrade just
    // confirmed.
    void ReplaceUpgrade() {
        ItemCliUpgradeConfirm();
        FrameDestroy(Id());
    }
    void OnClose(FrameMsgClose &) override { ItemCliUpgradeCancel(); }

    // The order counts, since each step takes its part off the free area: question on top, buttons
    // at the bottom, icon on the left, then name and description in the space beside it.
    void OnLayout(GmDockLayout & layout) override {
        constexpr Coord2f ICON_SIZE = {52, 64};
        const f32 spacing = FrameGetFontHeight(Id()) / 2;
        const Coord2f btnSize = {110, FrameCalcSize(Child(CHILD_KEEP)).y};
        layout.Add(Child(CHILD_QUESTION), GM_DOCK_TOP_ROW);
        layout.AddSpace(spacing, FRAME_MARGIN_TOP);
        // The buttons are placed by hand, so this is left out while measuring; the AddSpace below
        // reserves their row in both passes. With x1 at 340 and a spacing of 8, Replace starts at
        // 112 and Keep at 230, each 110 wide.
        if (!layout.IsMeasuring()) {
            const Rect2f freeArea = layout.FreeArea();
            FrameSetRect(Child(CHILD_REPLACE), {freeArea.x1 - 2 * btnSize.x - spacing, 0}, btnSize);
            FrameSetRect(Child(CHILD_KEEP), {freeArea.x1 - btnSize.x, 0}, btnSize);
        }
        layout.AddSpace(btnSize.y, FRAME_MARGIN_BOTTOM);
        layout.AddSpace(spacing, FRAME_MARGIN_EDGES);
        layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT_TOP, ICON_SIZE);
        layout.AddSpace(spacing, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(spacing, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_DESCRIPTION), GM_DOCK_TOP_ROW);
    }
    // The limit is set before the base class measures, so that the height suits texts wrapped at
    // this width. The size is set afterwards, so that short texts do not make the dialog narrower.
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 340;
        msg.limit.x = WIDTH;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = WIDTH;
    }
};

}  // namespace

void WeaponSetsProc(const FrameMsg & msg) { UiCtlInstanceProc<CWeaponSets>(msg); }
void UpgradeProc(const FrameMsg & msg) { UiCtlInstanceProc<CReplaceUpgrade>(msg); }
