#include "qv/ui/game/merchant/vnprofession.h"
#include "engine/controls/ctlbtn.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/ui/game/controls/gmart.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

static UiArtList s_professionIcons(VN_ART_PROFESSIONS), s_upgradeIcons(VN_ART_UPGRADES);

namespace {

struct FilterIcon {
    UiArtList * art;
    const SkinArt * hoverArt;
    u32 professionOrItemType;  // profession, or item type
    u32 cell;                  // normal state; the next cell is the pressed state
};
const FilterIcon PROFESSION_ICONS[VN_PROFESSION_BTNS] = {
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 1, 0},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 2, 2},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 3, 10},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 4, 8},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 5, 4},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 6, 6},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 7, 12},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 8, 14},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 10, 16},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 9, 18},
    {&s_professionIcons, &VN_ART_PROFESSION_HOVERED, 0, 20}};

constexpr u32 ITEM_TYPE_ANY = 40;  // inscriptions go on all weapons
const FilterIcon UPGRADE_ICONS[VN_UPGRADE_BTNS] = {
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, 0, 0},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_SWORD, 2},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_AXE, 4},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_HAMMER, 6},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_BOW, 8},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_STAFF, 10},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_DAGGERS, 12},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_SCYTHE, 14},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_SPEAR, 16},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_FOCUS, 20},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_WAND, 22},
    {&s_upgradeIcons, &GM_ART_ICON_HOVERED, ITEM_TYPE_ANY, 18},
};

const CodedChar * GetUpgradeTip(u32 itemType) {
    constexpr TextId TEXT_LINE{54505}, TEXT_TWO_LINES{54506};
    // For armour (0), the suffix comes first.
    TextId names[] = {GmItemTypeGetText(itemType, itemType ? PVP_PREFIX : PVP_SUFFIX),
                      GmItemTypeGetText(itemType, itemType ? PVP_SUFFIX : PVP_PREFIX)};
    if (itemType == ITEM_TYPE_ANY) names[0] = GmItemTypeGetText(itemType, PVP_INSCRIPTION);
    if (itemType == ITEM_TYPE_FOCUS)  // this button is also for shields
        names[0] = std::exchange(names[1], GmItemTypeGetText(ITEM_TYPE_SHIELD, PVP_SUFFIX));
    const CodedChar * tip = nullptr;
    for (const TextId name : names) {
        if (name == TEXT_NONE) continue;
        const CodedChar * line = TextEncode(TEXT_LINE, {{TEXT_CODED1, TextEncode(name)}});
        tip = tip ? TextEncode(TEXT_TWO_LINES, {{TEXT_CODED1, tip}, {TEXT_CODED2, line}}) : line;
    }
    return tip;
}

void FilterButtonProc(const FrameMsg & msg) {  // createParam: a static FilterIcon
    switch (msg.id) {
    case FrameMsgClassQuery::ID: {
        auto & query = msg.Data<FrameMsgClassQuery>();
        query.baseProc = CtlBtnProc;
        query.baseParam = nullptr;
        return;
    }
    case FrameMsgClassInit::ID:
        s_professionIcons.Open();
        s_upgradeIcons.Open();
        return;
    case FrameMsgClassShutdown::ID:
        s_professionIcons.Close();
        s_upgradeIcons.Close();
        return;
    case FrameMsgCreate::ID: {
        const auto & newIcon = *msg.Data<FrameMsgCreate>().param.As<FilterIcon>();
        *msg.param = reinterpret_cast<uptr>(&newIcon);
        constexpr TextId TEXT_FOR_ALL{25451};
        const CodedChar * tip = newIcon.art == &s_upgradeIcons ? GetUpgradeTip(newIcon.professionOrItemType)
                                : newIcon.professionOrItemType
                                    ? TextEncode(ConstCharGetProfessionName(newIcon.professionOrItemType))
                                    : TextEncode(TEXT_FOR_ALL);
        UiTipSet(msg.frame, tip);
        FrameSetTipPlacement(msg.frame, FRAME_TIP_TOP, FRAME_TIP_BOTTOM);
        return;
    }
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {32, 32}; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        const auto & icon = *reinterpret_cast<const FilterIcon *>(*msg.param);
        if (request.part != CTLBTN_PART_FACE) break;
        icon.art->Draw(msg.frame, request.rect, icon.cell + CtlBtnIsPushed(msg.frame), request.layer,
                       request.model);
        // Separate layers, because the drawing order within a layer is undefined.
        if (CtlBtnIsChecked(msg.frame))
            UiArtDraw(msg.frame, request.rect, VN_ART_PROFESSION_SELECTED, FRAME_LAYER_BACKGROUND_2);
        if (FrameHasMouseFocus(msg.frame))
            UiArtDraw(msg.frame, request.rect, *icon.hoverArt, FRAME_LAYER_BACKGROUND_3, UI_ART_ADD);
        return;
    }
    }
    FrameCallBaseProc(msg);
}

UiChild MakeFilterButton(u32 code, const char16_t * name, bool startsGroup, const FilterIcon & icon) {
    return {.code = code,
            .name = name,
            .proc = FilterButtonProc,
            .styles = CTLBTN_STYLE_RADIO | CTLBTN_STYLE_PLAIN | (startsGroup ? CTLBTN_STYLE_GROUP : 0),
            .param = &icon};
}

}  // namespace

void VnProfessionBtnsAdd(std::vector<UiChild> * children, u32 firstChildCode, u32 count) {
    static constexpr const char16_t * NAMES[VN_PROFESSION_BTNS] = {
        u"profBtn0", u"profBtn1", u"profBtn2", u"profBtn3", u"profBtn4", u"profBtn5",
        u"profBtn6", u"profBtn7", u"profBtn8", u"profBtn9", u"profBtn10"};
    for (u32 i = count; i--;)
        children->push_back(
            MakeFilterButton(firstChildCode + i, NAMES[i], i + 1 == count, PROFESSION_ICONS[i]));
}
void VnUpgradeBtnsAdd(std::vector<UiChild> * children, u32 firstChildCode) {
    for (u32 i = VN_UPGRADE_BTNS; i--;)
        children->push_back(
            MakeFilterButton(firstChildCode + i, nullptr, i + 1 == VN_UPGRADE_BTNS, UPGRADE_ICONS[i]));
}

u32 VnProfessionBtnGetProfession(u32 btn) {
    return VERIFY(btn < VN_PROFESSION_BTNS) ? PROFESSION_ICONS[btn].professionOrItemType : 0;
}
u32 VnUpgradeBtnGetItemType(u32 btn) {
    return VERIFY(btn < VN_UPGRADE_BTNS) ? UPGRADE_ICONS[btn].professionOrItemType : 0;
}

void VnProfessionBtnSelect(FrameId window, u32 firstChildCode, u32 profession) {
    for (u32 i = 0; i < VN_PROFESSION_BTNS; ++i)
        if (const FrameId btn = FrameGetChild(window, firstChildCode + i))
            CtlBtnSetChecked(btn, PROFESSION_ICONS[i].professionOrItemType == profession);
}
