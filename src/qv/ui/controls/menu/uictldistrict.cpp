#include "qv/ui/controls/menu/uictldistrict.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uidistrictcounts.h"
#include "qv/ui/uievents.h"

namespace {

constexpr TextId TEXT_REALLY_TRAVEL{1144}, TEXT_OTHER_DISTRICTS{68165}, TEXT_WITH_NUMBER{68159};

class CDistrict final : public UiCtlInstance {
public:
    void Set(const UiDistrict & district);

private:
    enum : u32 {
        CHILD_LIST,
        CHILD_DIALOG,
        CHILD_QUESTION,
    };
    enum Wait : u32 {  // a bit each: the list is locked meanwhile
        WAIT_COUNTS = 0x1,
        WAIT_TRAVEL = 0x2,
        WAIT_DIALOG = 0x4,
        WAIT_QUESTION = 0x8,
    };
    struct Entry {
        enum Kind : u8 {
            DISTRICT,
            OTHERS,  // opens the dialog
        };
        Kind kind = DISTRICT;
        i32 territory = TERRITORIES;
        u32 language = TEXT_LANGUAGE_COUNT;
        i32 number = UI_DISTRICT_ANY;
        bool operator==(const Entry &) const = default;
    };

    void OnCreate(FrameParam) override;
    void OnEnable(const FrameMsgEnable &) override { Lock(); }
    void OnSize(const FrameMsgSize & size) override;
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = FrameCalcSize(List(), measure.limit);
    }

    FrameId List() const { return Child(CHILD_LIST); }
    void Lock() { FrameEnable(List(), FrameIsEnabled(Id()) && !m_waits); }
    void Wait(u32 wait) {
        m_waits |= wait;
        Lock();
    }
    void EndWait(u32 wait) {
        m_waits &= ~wait;
        Lock();
    }

    // --- the list
    static Entry EntryOf(const UiDistrict & district) {
        return {Entry::DISTRICT, district.territory, district.language,
                std::max(district.number, UI_DISTRICT_ANY)};
    }
    bool HasEntry(const Entry & entry) const {
        return std::ranges::find(m_entries, entry) != m_entries.end();
    }
    void AddEntry(const Entry & entry);
    void AddOtherLanguages();
    void AddOtherTerritories();
    void Fill();
    void SelectEntry(const Entry & entry);

    // --- what happens
    void OnOpened();
    void OnSelected(const ListSelected & selected);
    void OnCounts(const DistrictCountsReady & counts);
    void OnTravelEnded();
    void OnPartyWaits(const PartyWaitingChanged & waits) {
        if (!waits.isWaiting) OnTravelEnded();
    }
    void Show(const UiDistrict & district);
    void OpenDialog(const UiDistrict & district);
    void AskToTravel(const UiDistrict & district);
    void OnDialogChosen(const DistrictChosen & chosen) {
        EndWait(WAIT_DIALOG);
        Report(chosen.district);
    }
    void OnDialogShown(const DistrictShown & shown) { Show(shown.district); }
    void OnYes() {
        EndWait(WAIT_QUESTION);
        Report(m_shown);
    }
    template <u32 WAIT>
    void OnGone() {  // without an answer, also by Escape
        if (!(m_waits & WAIT)) return;
        EndWait(WAIT);
        Show(m_current);
    }
    void Report(UiDistrict district);

    UiDistrict m_current;  // as the parent set it
    UiDistrict m_shown;    // as it is selected in the list
    std::vector<Entry> m_entries;
    u32 m_waits = 0;
};

}  // namespace

void CDistrict::OnCreate(FrameParam) {
    constexpr f32 EXTENT = 150;
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LIST, UiCtlDropListProc);
    CtlDropListSetListExtent(List(), EXTENT);
    Lock();
    When<DropListOpened>(CHILD_LIST, &CDistrict::OnOpened);
    When(CHILD_LIST, &CDistrict::OnSelected);
    When(CHILD_DIALOG, &CDistrict::OnDialogChosen);
    When(CHILD_DIALOG, &CDistrict::OnDialogShown);
    When<ChildDestroying>(CHILD_DIALOG, &CDistrict::OnGone<WAIT_DIALOG>);
    When<DlgYes>(CHILD_QUESTION, &CDistrict::OnYes);
    When<ChildDestroying>(CHILD_QUESTION, &CDistrict::OnGone<WAIT_QUESTION>);
    Listen<DistrictCountsReady>(&CDistrict::OnCounts);
    Listen<PartyRefused>(&CDistrict::OnTravelEnded);
    Listen<PartyWaitingChanged>(&CDistrict::OnPartyWaits);
    Listen<TravelAborted>(&CDistrict::OnTravelEnded);
}

void CDistrict::OnSize(const FrameMsgSize & size) {
    const Coord2f own = FrameCalcSize(List(), size.size);
    FrameSetRect(List(), {0, 0},
                 {FrameTestStyles(Id(), UI_DISTRICT_FULL_WIDTH) ? size.size.x : own.x, own.y});
}

// --- the list -----------------------------------------------------------------------------------------

void CDistrict::AddEntry(const Entry & entry) {
    if (HasEntry(entry)) return;
    m_entries.push_back(entry);
    if (entry.kind == Entry::OTHERS) return CtlDropListAddItem(List(), TextEncode(TEXT_OTHER_DISTRICTS));
    CtlDropListAddItem(List(), TextEncode(TEXT_WITH_NUMBER,
                                          {{TEXT_CODED1, UiDistrictGetName(entry.territory, entry.language)},
                                           {TEXT_CODED2, UiDistrictGetNumberName(entry.number)}}));
}

// In those that the player reads.
void CDistrict::AddOtherLanguages() {
    u32 count;
    const u8 * languages = GmTerritoryGetLanguages(m_current.territory, &count);
    for (u32 i = 0; i < count; ++i)
        if (languages[i] == TEXT_ENGLISH || languages[i] == TextGetLanguage())
            AddEntry({Entry::DISTRICT, m_current.territory, languages[i]});
}

// From the international district back to where the player was before, from there to the international one.
void CDistrict::AddOtherTerritories() {
    const bool isCapital =
        m_current.map < MISSIONS && ConstMissionGet(m_current.map).type == MISSION_TYPE_CAPITAL;
    const bool mayMeetAll = UiDistrictIsMine(TERRITORY_INTERNATIONAL);
    if (isCapital && mayMeetAll) return;  // it has international districts alone
    const auto hasOthers = [&](i32 territory) {
        u32 count;
        GmTerritoryGetLanguages(territory, &count);
        return UiDistrictIsMine(territory) && (territory != m_current.territory || count > 1);
    };
    bool areThereOthers = hasOthers(TERRITORY_INTERNATIONAL);
    for (i32 territory = 0; territory < TERRITORIES; ++territory) areThereOthers |= hasOthers(territory);
    if (!areThereOthers) return;

    if (m_current.territory == TERRITORY_INTERNATIONAL) {
        i32 territory = static_cast<i32>(PrefGetValue(PREF_VALUE_DISTRICT_OWN_LANGUAGE_2));
        u32 language = PrefGetValue(PREF_VALUE_DISTRICT_OWN_LANGUAGE);
        if (territory < 0 || territory >= TERRITORIES || !UiDistrictIsMine(territory) ||
            language >= DISTRICT_LANGUAGES || GmDistrictLanguage(territory, language) != language) {
            territory = std::max(GcGetAccountTerritory(), i32{TERRITORY_AMERICA});
            language = GmDistrictLanguage(territory, TextGetLanguage());
        }
        AddEntry({Entry::DISTRICT, territory, language});
    } else if (mayMeetAll) {
        AddEntry({Entry::DISTRICT, TERRITORY_INTERNATIONAL, TEXT_ENGLISH});
    }
    AddEntry({Entry::OTHERS});
}

void CDistrict::Fill() {
    const u32 selection = CtlDropListGetSelection(List());
    const Entry before = selection < m_entries.size() ? m_entries[selection] : EntryOf(m_current);
    CtlDropListClear(List());
    m_entries.clear();
    if (m_current.territory == TERRITORIES) return;
    AddEntry({Entry::DISTRICT, m_current.territory, m_current.language});
    const i32 count = UiDistrictCount(m_current);
    for (i32 number = 1; number <= count; ++number)
        AddEntry({Entry::DISTRICT, m_current.territory, m_current.language, number});
    AddEntry(EntryOf(m_current));
    if (m_shown.map != MISSIONS) AddEntry(EntryOf(m_shown));
    AddOtherLanguages();
    AddOtherTerritories();
    SelectEntry(HasEntry(before) ? before : EntryOf(m_current));
}

void CDistrict::SelectEntry(const Entry & entry) {
    const auto found = std::ranges::find(m_entries, entry);
    if (VERIFY(found != m_entries.end()))
        CtlDropListSetSelection(List(), static_cast<u32>(found - m_entries.begin()));
}

void CDistrict::Show(const UiDistrict & district) {
    if (district.territory == TERRITORIES) return;
    if (district != m_shown) {
        m_shown = district;
        Fill();
    }
    SelectEntry(EntryOf(district));  // also in place of "others", from where the player comes back
}

// --- what happens -------------------------------------------------------------------------------------

void CDistrict::Set(const UiDistrict & district) {
    if (district == m_current ||
        (district.territory != TERRITORIES && UiRegionOf(district.territory) == UI_REGIONS))
        return;
    m_current = district;
    EndWait(WAIT_COUNTS);  // they are of the previous map
    CtlDropListClose(List());
    if (IsDestroyed()) return;
    Fill();
    if (FrameIsEnabled(Id())) Show(m_current);
}

void CDistrict::OnOpened() {
    CtlDropListClose(List());
    if (DistrictCountsGetStatus(m_current.map, m_current.territory) != DISTRICT_COUNTS_REQUESTED) {
        Wait(WAIT_COUNTS);
        DistrictCountsRequest(m_current.map, m_current.territory);
        return;
    }
    Fill();
    CtlDropListOpen(List());
}

void CDistrict::OnCounts(const DistrictCountsReady & counts) {
    const bool isOurs =
        counts.map == m_current.map && static_cast<i32>(counts.territory) == m_current.territory;
    if (!isOurs || !(m_waits & WAIT_COUNTS)) return;
    EndWait(WAIT_COUNTS);
    Fill();
    if (FrameIsEnabled(List())) CtlDropListOpen(List());
}

void CDistrict::OnTravelEnded() {
    EndWait(WAIT_TRAVEL);
    Show(m_current);
}

void CDistrict::OnSelected(const ListSelected & selected) {
    if (selected.item >= m_entries.size()) return;
    const Entry entry = m_entries[selected.item];
    if (entry.kind == Entry::OTHERS)
        return OpenDialog({m_current.map, m_current.territory, m_current.language, UI_DISTRICT_ANY});
    const UiDistrict district = {m_current.map, entry.territory, entry.language, entry.number};
    Show(district);
    if (FrameTestStyles(Id(), UI_DISTRICT_TRAVELS))
        AskToTravel(district);
    else
        Report(district);
}

void CDistrict::OpenDialog(const UiDistrict & district) {
    const bool travels = FrameTestStyles(Id(), UI_DISTRICT_TRAVELS) != 0;
    if (!VERIFY(!Child(CHILD_DIALOG))) return;
    const FrameId dialog = FrameCreate(Id(), FRAME_STYLE_MODAL | (travels ? UI_DISTRICT_DLG_TRAVELS : 0),
                                       CHILD_DIALOG, UiCtlDistrictDlgProc);
    if (!dialog) return;
    Show(district);
    Wait(WAIT_DIALOG);
    UiCtlDistrictDlgSet(dialog, district);
}

void CDistrict::AskToTravel(const UiDistrict & district) {
    const UiDistrict here = {MissionCliGetMapId(), GcGetTerritory(), MissionCliGetDistrictLanguage(),
                             MissionCliGetDistrict()};
    if (district == here) return;
    const FrameId question = FrameCreate(Id(), DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                                         CHILD_QUESTION, UiCtlDlgMsgProc, TextEncode(TEXT_REALLY_TRAVEL));
    if (!question) return;
    FrameSubclass(question, UiCtlDlgProc);
    DlgMsgSetBtnText(question, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
    DlgMsgSetBtnText(question, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
    Wait(WAIT_QUESTION);
}

// Where nobody is, the server opens a district of its own choice.
void CDistrict::Report(UiDistrict district) {
    const bool isKnown = DistrictCountsGetStatus(district.map, district.territory) != DISTRICT_COUNTS_NONE;
    if (isKnown && !DistrictCountsGet(district.map, district.territory, district.language))
        district.number = UI_DISTRICT_ANY;
    if (!FrameTestStyles(Id(), UI_DISTRICT_TRAVELS)) return Notify(DistrictChosen{district});
    Wait(WAIT_TRAVEL);
    FrameBroadcast(TravelToDistrict{district.map, static_cast<u32>(district.territory), district.language,
                                    static_cast<u32>(district.number)});
}

void UiCtlDistrictProc(const FrameMsg & msg) { UiCtlInstanceProc<CDistrict>(msg); }
void UiCtlDistrictSet(FrameId control, const UiDistrict & district) {
    CtlCall(control, &CDistrict::Set, district);
}
