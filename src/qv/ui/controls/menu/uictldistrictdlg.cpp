/*
 * Lets the player pick a district in three dependent lists and reports it to the parent. The
 * region decides which languages are offered, and both decide the territory whose count limits the
 * numbers, so a change refills the lists after it in that order. The selected items are the state:
 * the current district is computed from their data whenever it is needed. Opening the list of
 * numbers may first need new counts, and all lists are disabled until these arrive. A choice in a
 * list is reported at once, and the final one when the dialog is accepted.
 */
#include "engine/controls/view/dlgmsg.h"
#include "qv/lang/lang.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/menu/uictldistrict.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/uidistrictcounts.h"
#include <algorithm>

namespace {

constexpr TextId TEXT_TRAVEL{687}, TEXT_ACCEPT{35};

// The codes also index m_listWidths, and CHILD_COUNT is its size.
enum ChildCode : u32 {
    CHILD_ACCEPT,
    CHILD_CANCEL,
    CHILD_NUMBER,  // the first of the lists, which are ordered from right to left
    CHILD_LANGUAGE,
    CHILD_REGION,
    CHILD_COUNT,
};

class CDistrictDlg final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        // The popup style is added to the styles passed by the creator, which remain in force.
        query.baseProc = UiCtlDlgProc;
        *query.styles |= FRAME_STYLE_POPUP;
    }
    void SetDistrict(const UiDistrict & district);

private:
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;

    // --- lists; the data of their items: UiRegion, language, number
    u32 GetSelectedData(ChildCode list, u32 defaultData) const;
    bool SelectItemByData(ChildCode list, u32 data);  // false: no such item
    template <class Fill>
    void RefillList(ChildCode list, u32 defaultData, const Fill & fill);
    void FillRegions();
    void FillLanguages();
    void FillNumbers(i32 requiredNumber = UI_DISTRICT_ANY);
    void UpdateEnabled();
    UiDistrict GetDistrict() const;

    // --- events
    void OnRegionChosen();
    void OnLanguageChosen();
    void OnNumberChosen() { Notify(DistrictShown{GetDistrict()}); }
    void OnNumberListOpened();
    void OnCountsReady(const DistrictCountsReady & counts);
    void Accept();
    void Cancel();

    // Not selectable here: GetDistrict copies it into its result, and OnCountsReady compares it
    // with the answer.
    u32 m_map = NO_MAP;
    // Set from the request until the matching counts arrive. It disables all three lists, so that
    // the player can't move on to another territory, for which the answer would not match.
    bool m_isWaitingForCounts = false;
    f32 m_listWidths[CHILD_COUNT] = {};  // by child code; lists never get narrower
};

}  // namespace

void CDistrictDlg::OnCreate(FrameParam) {
    constexpr f32 LIST_HEIGHT = 150;
    const TextId acceptText = FrameTestStyles(Id(), UI_DISTRICT_DLG_TRAVELS) ? TEXT_TRAVEL : TEXT_ACCEPT;
    const UiChild children[] = {
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, acceptText, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT,
         UI_BTN_WIDE},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL,
         UI_BTN_WIDE},
        {CHILD_NUMBER, u"LstNumber", UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_LANGUAGE, u"LstLanguage", UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_REGION, u"LstRegion", UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
    };
    // If the children could not be created, no handlers are set up for them.
    if (!CreateChildren(children)) return;
    CtlDropListSetListExtent(Child(CHILD_NUMBER), LIST_HEIGHT);
    HandleChild(CHILD_ACCEPT, &CDistrictDlg::Accept);
    HandleChild(CHILD_CANCEL, &CDistrictDlg::Cancel);
    HandleChild<ListSelected>(CHILD_NUMBER, &CDistrictDlg::OnNumberChosen);
    HandleChild<DropListOpened>(CHILD_NUMBER, &CDistrictDlg::OnNumberListOpened);
    HandleChild<ListSelected>(CHILD_LANGUAGE, &CDistrictDlg::OnLanguageChosen);
    HandleChild<ListSelected>(CHILD_REGION, &CDistrictDlg::OnRegionChosen);
    Listen<DistrictCountsReady>(&CDistrictDlg::OnCountsReady);
}

// --- lists --------------------------------------------------------------------------------------------

u32 CDistrictDlg::GetSelectedData(ChildCode list, u32 defaultData) const {
    const FrameId frame = Child(list);
    const u32 selection = CtlDropListGetSelection(frame);
    // The default stands in for an empty list or one without a selection.
    return selection == CTLDROPLIST_NONE ? defaultData
                                         : static_cast<u32>(CtlDropListGetItemData(frame, selection));
}

bool CDistrictDlg::SelectItemByData(ChildCode list, u32 data) {
    const FrameId frame = Child(list);
    for (u32 i = 0; i < CtlDropListGetCount(frame); ++i) {
        if (CtlDropListGetItemData(frame, i) != data) continue;
        CtlDropListSetSelection(frame, i);
        return true;
    }
    return false;
}

// Keeps the selected item if the new list contains it. `fill` receives a function addItem(text, data).
template <class Fill>
void CDistrictDlg::RefillList(ChildCode list, u32 defaultData, const Fill & fill) {
    const FrameId frame = Child(list);
    // Has to be read before the list is cleared, which removes the selection.
    const u32 previousData = GetSelectedData(list, defaultData);
    CtlDropListClear(frame);
    fill([&](const CodedChar * text, u32 data) { CtlDropListAddItem(frame, text, data); });
    // Tries the previous item, then the default, then the first one. If 7 was selected and the new
    // numbers end at 3, the list falls back to UI_DISTRICT_ANY. An empty list is left without a
    // selection.
    if (!SelectItemByData(list, previousData) && !SelectItemByData(list, defaultData) &&
        CtlDropListGetCount(frame))
        CtlDropListSetSelection(frame, 0);
    // The number of items decides whether a list is enabled, and it may just have changed.
    UpdateEnabled();
}

void CDistrictDlg::UpdateEnabled() {
    for (const u32 list : {CHILD_NUMBER, CHILD_LANGUAGE, CHILD_REGION}) {
        const FrameId frame = Child(list);
        // A list with a single item offers no choice, so it is disabled like an empty one.
        FrameEnable(frame, !m_isWaitingForCounts && CtlDropListGetCount(frame) > 1);
    }
}

static constexpr i32 ALL_TERRITORIES[] = {TERRITORY_AMERICA, TERRITORY_KOREA,        TERRITORY_EUROPE,
                                          TERRITORY_TAIWAN,  TERRITORY_JAPAN,        TERRITORY_CHINA,
                                          TERRITORY_CHINA_2, TERRITORY_INTERNATIONAL};

// Also the order of the items in the list of regions.
static constexpr UiRegion SORTED_REGIONS[] = {UI_REGION_AMERICA,    UI_REGION_EUROPE,
                                              UI_REGION_ASIA,       UI_REGION_ASIA_NORTH,
                                              UI_REGION_ASIA_SOUTH, UI_REGION_INTERNATIONAL};

void CDistrictDlg::FillRegions() {
    RefillList(CHILD_REGION, UiTerritoryGetRegion(GcGetTerritory()), [](const auto & addItem) {
        for (const UiRegion region : SORTED_REGIONS) {
            // One allowed territory is enough. A region with several of them is still added just
            // once, because the outer loop runs over regions.
            const bool isAllowed = std::ranges::any_of(ALL_TERRITORIES, [&](i32 territory) {
                return UiTerritoryGetRegion(territory) == region && UiTerritoryIsAllowed(territory);
            });
            if (isAllowed) addItem(TextEncode(UiRegionGetNameTextId(region)), region);
        }
    });
}

void CDistrictDlg::FillLanguages() {
    const u32 region = GetSelectedData(CHILD_REGION, UI_REGION_NONE);
    // Collects the languages of all allowed territories of the region without duplicates.
    // Languages 0 and 2 from one territory and 2 from another give the bits 101, and so two items,
    // ordered by language.
    u32 languageBits = 0;  // bit n = language n
    for (const i32 territory : ALL_TERRITORIES) {
        if (UiTerritoryGetRegion(territory) != region || !UiTerritoryIsAllowed(territory)) continue;
        u32 count;
        const u8 * languages = GmTerritoryGetLanguages(territory, &count);
        // Resolved with the same function as in SetDistrict, so that the language it looks for has
        // the same form as the items' data.
        for (u32 i = 0; i < count; ++i)
            languageBits |= 1u << UiTerritoryResolveLanguage(territory, languages[i]);
    }
    RefillList(CHILD_LANGUAGE, UI_NO_LANGUAGE, [&](const auto & addItem) {
        for (u32 language = 0; language < TEXT_LANGUAGE_COUNT; ++language)
            if (languageBits >> language & 1) addItem(TextEncode(LangGetNameTextId(language)), language);
    });
    // The hidden list keeps its items and its selection, which GetDistrict still needs to find the
    // international territory.
    FrameShow(Child(CHILD_LANGUAGE), region != UI_REGION_INTERNATIONAL);
    // OnSize skips a hidden list, so the widths have to be distributed again.
    FrameInvalidateLayout(Id());
}

void CDistrictDlg::FillNumbers(i32 requiredNumber) {
    // GetDistrict reads the region and the language from their lists, so these must be filled and
    // selected before the numbers.
    const i32 count = UiDistrictGetCount(GetDistrict());
    RefillList(CHILD_NUMBER, UI_DISTRICT_ANY, [&](const auto & addItem) {
        for (i32 number = UI_DISTRICT_ANY; number <= count; ++number)
            addItem(UiDistrictGetNumberName(number), static_cast<u32>(number));
        // Keeps a number above the count selectable. With a count of 3 and a required 7, the list
        // ends with 3 and 7; a required 2 is already there and is not added twice.
        if (requiredNumber > count)
            addItem(UiDistrictGetNumberName(requiredNumber), static_cast<u32>(requiredNumber));
    });
}

UiDistrict CDistrictDlg::GetDistrict() const {
    const u32 region = GetSelectedData(CHILD_REGION, UI_REGION_NONE),
              language = GetSelectedData(CHILD_LANGUAGE, UI_NO_LANGUAGE);
    UiDistrict district = {.map = m_map,
                           .number = static_cast<i32>(GetSelectedData(CHILD_NUMBER, UI_DISTRICT_ANY))};
    // Without both parts no territory can be found. The result then has just the map and the
    // number, and Accept turns down a district without a territory.
    if (region == UI_REGION_NONE || language == UI_NO_LANGUAGE) return district;
    district.territory = UiTerritoryFind(static_cast<UiRegion>(region), language);
    // Needs the territory found above: the language stored in the district is the one that belongs
    // to this territory, not simply the selected item.
    district.language = GmDistrictLanguage(district.territory, language);
    return district;
}

// --- events -------------------------------------------------------------------------------------------

void CDistrictDlg::SetDistrict(const UiDistrict & district) {
    // Works from region to language to number. Each selection has to be made before the next list
    // is filled, since its content depends on it. No DistrictShown is sent, as the district comes
    // from the caller.
    m_map = district.map;
    FillRegions();
    SelectItemByData(CHILD_REGION, UiTerritoryGetRegion(district.territory));
    FillLanguages();
    SelectItemByData(CHILD_LANGUAGE, UiTerritoryResolveLanguage(district.territory, district.language));
    // Passing the number makes sure that the selection below finds an item for it, even if it is
    // above the count.
    FillNumbers(district.number);
    SelectItemByData(CHILD_NUMBER, static_cast<u32>(district.number));
}

void CDistrictDlg::OnRegionChosen() {
    // A new region can change the languages and with them the numbers, so the change runs on
    // through OnLanguageChosen, which also sends the one notification.
    FillLanguages();
    OnLanguageChosen();
}

void CDistrictDlg::OnLanguageChosen() {
    // No number is required here: the old one stays selected only if the new territory and
    // language have that many districts.
    FillNumbers();
    Notify(DistrictShown{GetDistrict()});
}

void CDistrictDlg::OnNumberListOpened() {
    const FrameId list = Child(CHILD_NUMBER);
    const UiDistrict district = GetDistrict();
    CtlDropListClose(list);
    if (DistrictCountsGetStatus(district.map, district.territory) == DISTRICT_COUNTS_RECENT) {
        // The refill passes the selected number along, so that new counts below it do not remove
        // it.
        FillNumbers(district.number);
        return CtlDropListOpen(list);
    }
    // Set before the request, because OnCountsReady ignores counts that arrive without it.
    m_isWaitingForCounts = true;
    UpdateEnabled();
    DistrictCountsRequest(district.map, district.territory);
}

void CDistrictDlg::OnCountsReady(const DistrictCountsReady & counts) {
    const UiDistrict district = GetDistrict();
    // Counts can also arrive for the drop list that opened this dialog, or for another map or
    // territory. Only the awaited ones may open the list.
    if (!m_isWaitingForCounts || counts.map != m_map ||
        static_cast<i32>(counts.territory) != district.territory)
        return;
    // Must be cleared before the refill: RefillList updates the enabled state, and with the flag
    // still set the lists would stay disabled and the list of numbers would not open.
    m_isWaitingForCounts = false;
    FillNumbers(district.number);
    // With a count of zero, UI_DISTRICT_ANY can be the only item. The list is then disabled and
    // stays closed.
    if (const FrameId list = Child(CHILD_NUMBER); FrameIsEnabled(list)) CtlDropListOpen(list);
}

void CDistrictDlg::Accept() {
    if (GetDistrict().territory == UI_NO_TERRITORY) return;
    Notify(DistrictChosen{GetDistrict()});
    // The parent may already have destroyed the dialog while handling the notification.
    if (!IsDestroyed()) FrameDestroy(Id());
}

void CDistrictDlg::Cancel() {
    // The parent is told before the dialog goes away. It may destroy the dialog itself, hence the
    // check below.
    Notify(DlgCancel{});
    if (!IsDestroyed()) FrameDestroy(Id());
}

// --- layout: a row of lists, and the buttons below ----------------------------------------------------

void CDistrictDlg::OnMeasure(FrameMsgMeasure & measure) {
    Coord2f listsSize = {0, 0}, btnsSize = {0, 0};
    for (const u32 list : {CHILD_NUMBER, CHILD_LANGUAGE, CHILD_REGION}) {
        const Coord2f size = FrameCalcSize(Child(list), measure.limit);
        // The largest width so far is kept, so that the lists do not jump when they are refilled
        // with shorter texts. OnSize uses the same widths.
        m_listWidths[list] = std::max(m_listWidths[list], size.x);
        listsSize = {listsSize.x + m_listWidths[list], std::max(listsSize.y, size.y)};
    }
    for (const u32 btn : {CHILD_ACCEPT, CHILD_CANCEL}) {
        const Coord2f size = FrameCalcSize(Child(btn), measure.limit);
        btnsSize = {btnsSize.x + size.x, std::max(btnsSize.y, size.y)};
    }
    // The rows share the width, and their heights add up. Lists of 60, 100 and 120 above two
    // buttons of 90 need a width of max(280, 180) = 280.
    measure.size = {std::max(listsSize.x, btnsSize.x), listsSize.y + btnsSize.y};
}

void CDistrictDlg::OnSize(const FrameMsgSize & msg) {
    Rect2f freeRect = {0, 0, msg.size.x, msg.size.y};
    // Placed from the right, so the first one in this order, the cancel button, gets the outermost
    // position.
    for (const u32 btn : {CHILD_CANCEL, CHILD_ACCEPT})
        FrameMarginsPlace(Child(btn), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_RIGHT | FRAME_MARGIN_CONSUME_WIDTH,
                          &freeRect);
    // The buttons have used up width of the rectangle, but the lists are in a row of their own and
    // start again with the full size.
    freeRect = {0, 0, msg.size.x, msg.size.y};
    for (const u32 list : {CHILD_NUMBER, CHILD_LANGUAGE}) {
        const FrameId frame = Child(list);
        // A hidden list consumes no width, which leaves its space to the list of regions.
        if (!FrameIsShown(frame)) continue;
        FrameMarginsParams params = {.inputMask = FrameMarginsParams::WIDTH_AT_LEAST,
                                     .childSize = {m_listWidths[list], 0}};
        FrameMarginsPlace(frame, FRAME_MARGIN_TOP | FRAME_MARGIN_RIGHT | FRAME_MARGIN_CONSUME_WIDTH,
                          &freeRect, &params);
    }
    // Comes last, because it fills what the others left. Of a width of 280, 60 for numbers and 100
    // for languages leave 120, or 220 while the languages are hidden.
    FrameMarginsPlace(Child(CHILD_REGION), FRAME_MARGIN_TOP | FRAME_MARGIN_FILL_WIDTH, &freeRect);
}

void UiCtlDistrictDlgProc(const FrameMsg & msg) { UiCtlInstanceProc<CDistrictDlg>(msg); }
void UiCtlDistrictDlgSet(FrameId dialog, const UiDistrict & district) {
    CtlCall(dialog, &CDistrictDlg::SetDistrict, district);
}
