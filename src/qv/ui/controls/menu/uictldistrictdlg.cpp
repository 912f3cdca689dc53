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

enum Part : u32 {
    CHILD_ACCEPT,
    CHILD_CANCEL,
    CHILD_NUMBER,  // from here on lists, in the order from the right
    CHILD_LANGUAGE,
    CHILD_REGION,
    PARTS,
};

class CDistrictDlg final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        *query.styles |= FRAME_STYLE_POPUP;
    }
    void Set(const UiDistrict & district);

private:
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnMeasure(FrameMsgMeasure & measure) override;

    // --- the lists. Data of their items: a UiRegion, a language, a number
    u32 Selected(Part list, u32 none) const;
    bool Select(Part list, u32 data);  // false: it has no such item
    template <class Fill>
    void Refill(Part list, u32 otherwise, const Fill & fill);
    void FillRegions();
    void FillLanguages();
    void FillNumbers(i32 wanted = UI_DISTRICT_ANY);
    void Lock();
    UiDistrict Read() const;

    // --- what happens
    void OnRegion();
    void OnLanguageChosen();
    void OnNumber() { Notify(DistrictShown{Read()}); }
    void OnNumbersOpened();
    void OnCounts(const DistrictCountsReady & counts);
    void Accept();
    void Cancel();

    u32 m_map = MISSIONS;
    bool m_isWaiting = false;  // for the counts
    f32 m_widths[PARTS] = {};  // of the lists, which never get narrower
};

}  // namespace

void CDistrictDlg::OnCreate(FrameParam) {
    constexpr f32 EXTENT = 150;
    const TextId accept = FrameTestStyles(Id(), UI_DISTRICT_DLG_TRAVELS) ? TEXT_TRAVEL : TEXT_ACCEPT;
    const UiChild children[] = {
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, accept, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT,
         UI_BTN_WIDE},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL,
         UI_BTN_WIDE},
        {CHILD_NUMBER, u"LstNumber", UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_LANGUAGE, u"LstLanguage", UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_REGION, u"LstRegion", UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
    };
    if (!CreateChildren(children)) return;
    CtlDropListSetListExtent(Child(CHILD_NUMBER), EXTENT);
    When(CHILD_ACCEPT, &CDistrictDlg::Accept);
    When(CHILD_CANCEL, &CDistrictDlg::Cancel);
    When<ListSelected>(CHILD_NUMBER, &CDistrictDlg::OnNumber);
    When<DropListOpened>(CHILD_NUMBER, &CDistrictDlg::OnNumbersOpened);
    When<ListSelected>(CHILD_LANGUAGE, &CDistrictDlg::OnLanguageChosen);
    When<ListSelected>(CHILD_REGION, &CDistrictDlg::OnRegion);
    Listen<DistrictCountsReady>(&CDistrictDlg::OnCounts);
}

// --- the lists ----------------------------------------------------------------------------------------

u32 CDistrictDlg::Selected(Part list, u32 none) const {
    const FrameId frame = Child(list);
    const u32 selection = CtlDropListGetSelection(frame);
    return selection == CTLDROPLIST_NONE ? none : static_cast<u32>(CtlDropListGetItemData(frame, selection));
}

bool CDistrictDlg::Select(Part list, u32 data) {
    const FrameId frame = Child(list);
    for (u32 i = 0; i < CtlDropListGetCount(frame); ++i) {
        if (CtlDropListGetItemData(frame, i) != data) continue;
        CtlDropListSetSelection(frame, i);
        return true;
    }
    return false;
}

// What was selected stays so where it can. fill(add) calls add(text, data).
template <class Fill>
void CDistrictDlg::Refill(Part list, u32 otherwise, const Fill & fill) {
    const FrameId frame = Child(list);
    const u32 before = Selected(list, otherwise);
    CtlDropListClear(frame);
    fill([&](const CodedChar * text, u32 data) { CtlDropListAddItem(frame, text, data); });
    if (!Select(list, before) && !Select(list, otherwise) && CtlDropListGetCount(frame))
        CtlDropListSetSelection(frame, 0);
    Lock();
}

void CDistrictDlg::Lock() {
    for (const u32 list : {CHILD_NUMBER, CHILD_LANGUAGE, CHILD_REGION}) {
        const FrameId frame = Child(list);
        FrameEnable(frame, !m_isWaiting && CtlDropListGetCount(frame) > 1);
    }
}

static constexpr i32 TERRITORY_LIST[] = {TERRITORY_AMERICA, TERRITORY_KOREA,        TERRITORY_EUROPE,
                                         TERRITORY_TAIWAN,  TERRITORY_JAPAN,        TERRITORY_CHINA,
                                         TERRITORY_CHINA_2, TERRITORY_INTERNATIONAL};

static constexpr UiRegion REGION_LIST[] = {UI_REGION_AMERICA,    UI_REGION_EUROPE,
                                           UI_REGION_ASIA,       UI_REGION_ASIA_NORTH,
                                           UI_REGION_ASIA_SOUTH, UI_REGION_INTERNATIONAL};

void CDistrictDlg::FillRegions() {
    Refill(CHILD_REGION, UiRegionOf(GcGetTerritory()), [](const auto & add) {
        for (const UiRegion region : REGION_LIST) {
            const bool isMine = std::ranges::any_of(TERRITORY_LIST, [&](i32 territory) {
                return UiRegionOf(territory) == region && UiDistrictIsMine(territory);
            });
            if (isMine) add(TextEncode(UiRegionGetName(region)), region);
        }
    });
}

void CDistrictDlg::FillLanguages() {
    const u32 region = Selected(CHILD_REGION, UI_REGIONS);
    u32 found = 0;  // a bit each
    for (const i32 territory : TERRITORY_LIST) {
        if (UiRegionOf(territory) != region || !UiDistrictIsMine(territory)) continue;
        u32 count;
        const u8 * languages = GmTerritoryGetLanguages(territory, &count);
        for (u32 i = 0; i < count; ++i) found |= 1u << UiTerritoryGetLanguage(territory, languages[i]);
    }
    Refill(CHILD_LANGUAGE, TEXT_LANGUAGE_COUNT, [&](const auto & add) {
        for (u32 language = 0; language < TEXT_LANGUAGE_COUNT; ++language)
            if (found >> language & 1) add(TextEncode(LangGetNameTextId(language)), language);
    });
    FrameShow(Child(CHILD_LANGUAGE), region != UI_REGION_INTERNATIONAL);
    FrameInvalidateLayout(Id());
}

void CDistrictDlg::FillNumbers(i32 wanted) {
    const i32 count = UiDistrictCount(Read());
    Refill(CHILD_NUMBER, UI_DISTRICT_ANY, [&](const auto & add) {
        for (i32 number = UI_DISTRICT_ANY; number <= count; ++number)
            add(UiDistrictGetNumberName(number), static_cast<u32>(number));
        if (wanted > count) add(UiDistrictGetNumberName(wanted), static_cast<u32>(wanted));
    });
}

UiDistrict CDistrictDlg::Read() const {
    const u32 region = Selected(CHILD_REGION, UI_REGIONS),
              language = Selected(CHILD_LANGUAGE, TEXT_LANGUAGE_COUNT);
    UiDistrict district = {.map = m_map, .number = static_cast<i32>(Selected(CHILD_NUMBER, UI_DISTRICT_ANY))};
    if (region == UI_REGIONS || language == TEXT_LANGUAGE_COUNT) return district;
    district.territory = UiTerritoryFind(static_cast<UiRegion>(region), language);
    district.language = GmDistrictLanguage(district.territory, language);
    return district;
}

// --- what happens -------------------------------------------------------------------------------------

void CDistrictDlg::Set(const UiDistrict & district) {
    m_map = district.map;
    FillRegions();
    Select(CHILD_REGION, UiRegionOf(district.territory));
    FillLanguages();
    Select(CHILD_LANGUAGE, UiTerritoryGetLanguage(district.territory, district.language));
    FillNumbers(district.number);
    Select(CHILD_NUMBER, static_cast<u32>(district.number));
}

void CDistrictDlg::OnRegion() {
    FillLanguages();
    OnLanguageChosen();
}

void CDistrictDlg::OnLanguageChosen() {
    FillNumbers();
    Notify(DistrictShown{Read()});
}

void CDistrictDlg::OnNumbersOpened() {
    const FrameId list = Child(CHILD_NUMBER);
    const UiDistrict district = Read();
    CtlDropListClose(list);
    if (DistrictCountsGetStatus(district.map, district.territory) == DISTRICT_COUNTS_REQUESTED) {
        FillNumbers(district.number);
        return CtlDropListOpen(list);
    }
    m_isWaiting = true;
    Lock();
    DistrictCountsRequest(district.map, district.territory);
}

void CDistrictDlg::OnCounts(const DistrictCountsReady & counts) {
    const UiDistrict district = Read();
    if (!m_isWaiting || counts.map != m_map || static_cast<i32>(counts.territory) != district.territory)
        return;
    m_isWaiting = false;
    FillNumbers(district.number);
    if (const FrameId list = Child(CHILD_NUMBER); FrameIsEnabled(list)) CtlDropListOpen(list);
}

void CDistrictDlg::Accept() {
    if (Read().territory == TERRITORIES) return;
    Notify(DistrictChosen{Read()});
    if (!IsDestroyed()) FrameDestroy(Id());
}

void CDistrictDlg::Cancel() {
    Notify(DlgCancel{});
    if (!IsDestroyed()) FrameDestroy(Id());
}

// --- layout: the lists side by side, below them the buttons -------------------------------------------

void CDistrictDlg::OnMeasure(FrameMsgMeasure & measure) {
    Coord2f lists = {0, 0}, btns = {0, 0};
    for (const u32 list : {CHILD_NUMBER, CHILD_LANGUAGE, CHILD_REGION}) {
        const Coord2f size = FrameCalcSize(Child(list), measure.limit);
        m_widths[list] = std::max(m_widths[list], size.x);
        lists = {lists.x + m_widths[list], std::max(lists.y, size.y)};
    }
    for (const u32 btn : {CHILD_ACCEPT, CHILD_CANCEL}) {
        const Coord2f size = FrameCalcSize(Child(btn), measure.limit);
        btns = {btns.x + size.x, std::max(btns.y, size.y)};
    }
    measure.size = {std::max(lists.x, btns.x), lists.y + btns.y};
}

void CDistrictDlg::OnSize(const FrameMsgSize & size) {
    Rect2f room = {0, 0, size.size.x, size.size.y};
    for (const u32 btn : {CHILD_CANCEL, CHILD_ACCEPT})
        FrameMarginsPlace(Child(btn), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_RIGHT | FRAME_MARGIN_USE_WIDTH,
                          &room);
    room = {0, 0, size.size.x, size.size.y};
    for (const u32 list : {CHILD_NUMBER, CHILD_LANGUAGE}) {
        const FrameId frame = Child(list);
        if (!FrameIsShown(frame)) continue;
        FrameMarginsParams params = {.inputMask = FrameMarginsParams::WIDTH_AT_LEAST,
                                     .given = {m_widths[list], 0}};
        FrameMarginsPlace(frame, FRAME_MARGIN_TOP | FRAME_MARGIN_RIGHT | FRAME_MARGIN_USE_WIDTH, &room,
                          &params);
    }
    FrameMarginsPlace(Child(CHILD_REGION), FRAME_MARGIN_TOP | FRAME_MARGIN_FILL_WIDTH, &room);
}

void UiCtlDistrictDlgProc(const FrameMsg & msg) { UiCtlInstanceProc<CDistrictDlg>(msg); }
void UiCtlDistrictDlgSet(FrameId dialog, const UiDistrict & district) {
    CtlCall(dialog, &CDistrictDlg::Set, district);
}
