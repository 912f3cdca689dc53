/*
 * Shows a district in a drop list and turns a choice, made there or in a dialog, into a
 * notification or a broadcast to travel, depending on a style. The parent's district and the
 * selected one are kept apart, so that the list can return to the parent's when a dialog is
 * dismissed or travel ends. The list is rebuilt from both of them and from the district counts.
 * Wait flags shared by the steps keep the list disabled: a step sets its flag when it starts, and
 * the event that ends it clears the flag.
 */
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

constexpr TextId TEXT_CONFIRM_TRAVEL{1144}, TEXT_OTHER_DISTRICTS{68165}, TEXT_WITH_NUMBER{68159};

class CDistrictControl final : public UiCtlInstance {
public:
    void SetDistrict(const UiDistrict & district);

private:
    enum : u32 {
        CHILD_LIST,
        CHILD_DIALOG,
        CHILD_CONFIRM,
    };
    // Several can be set at once. With WAIT_COUNTS and WAIT_TRAVEL the value is 0x3; ending the
    // first leaves 0x2, so the list stays disabled until the other one ends, too.
    enum Wait : u32 {  // bit flags: reasons why the list is disabled
        WAIT_COUNTS = 0x1,
        WAIT_TRAVEL = 0x2,
        WAIT_DIALOG = 0x4,
        WAIT_CONFIRM = 0x8,
    };
    // The meaning of one item of the list. Entries are compared as a whole, so the same territory
    // and language with another number is a different entry.
    struct Entry {
        enum Kind : u8 {
            DISTRICT,
            OTHER_DISTRICTS,  // opens the dialog
        };
        Kind kind = DISTRICT;
        i32 territory = UI_NO_TERRITORY;
        u32 language = UI_NO_LANGUAGE;
        i32 number = UI_DISTRICT_ANY;
        bool operator==(const Entry &) const = default;
    };

    void OnCreate(FrameParam) override;
    void OnEnable(const FrameMsgEnable &) override { UpdateEnabled(); }
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = FrameCalcSize(List(), measure.limit);
    }

    FrameId List() const { return Child(CHILD_LIST); }
    // The list is usable only if the control is enabled and no wait is pending, so a change of
    // either has to be followed by this call.
    void UpdateEnabled() { FrameEnable(List(), FrameIsEnabled(Id()) && !m_waitFlags); }
    void BeginWait(u32 waitFlag) {
        m_waitFlags |= waitFlag;
        UpdateEnabled();
    }
    void EndWait(u32 waitFlag) {
        // Has no effect on a flag that is not set, so callers need not know whether that wait was
        // running.
        m_waitFlags &= ~waitFlag;
        UpdateEnabled();
    }

    // --- list
    static Entry ToEntry(const UiDistrict & district) {
        // A number below UI_DISTRICT_ANY is raised to it, so that it matches the entry without a
        // specific number, which FillList adds first.
        return {Entry::DISTRICT, district.territory, district.language,
                std::max(district.number, UI_DISTRICT_ANY)};
    }
    bool HasEntry(const Entry & entry) const {
        return std::ranges::find(m_entries, entry) != m_entries.end();
    }
    void AddEntry(const Entry & entry);
    void AddOtherLanguages();
    void AddOtherTerritories();
    void FillList();
    void SelectEntry(const Entry & entry);

    // --- events
    void OnListOpened();
    void OnEntrySelected(const ListSelected & selected);
    void OnCountsReady(const DistrictCountsReady & counts);
    void OnTravelEnded();
    void OnPartyWaitingChanged(const PartyWaitingChanged & change) {
        // The start of the waiting needs no handling, as TravelOrNotify sets its own flag.
        if (!change.isWaiting) OnTravelEnded();
    }
    void ShowDistrict(const UiDistrict & district);
    void OpenDistrictDialog(const UiDistrict & district);
    void AskToConfirmTravel(const UiDistrict & district);
    void OnDistrictChosen(const DistrictChosen & chosen) {
        // Cleared while the dialog still exists, so that OnDialogClosed, which runs when it is
        // destroyed, does not undo the choice.
        EndWait(WAIT_DIALOG);
        TravelOrNotify(chosen.district);
    }
    void OnDistrictShown(const DistrictShown & shown) { ShowDistrict(shown.district); }
    void OnTravelConfirmed() {
        EndWait(WAIT_CONFIRM);
        // OnEntrySelected stored the destination with ShowDistrict before it asked the question.
        TravelOrNotify(m_selectedDistrict);
    }
    template <u32 WAIT_FLAG>
    void OnDialogClosed() {  // without a choice, also by Escape
        // A cleared flag means that the choice was already handled. Only a dialog closed without
        // one brings back the parent's district.
        if (!(m_waitFlags & WAIT_FLAG)) return;
        EndWait(WAIT_FLAG);
        ShowDistrict(m_district);
    }
    void TravelOrNotify(UiDistrict district);

    UiDistrict m_district;          // set by the parent
    UiDistrict m_selectedDistrict;  // selected in the list
    // Entry i describes item i of the drop list. Both must be cleared and extended together, or a
    // selection would be read as another district.
    std::vector<Entry> m_entries;
    u32 m_waitFlags = 0;
};

}  // namespace

void CDistrictControl::OnCreate(FrameParam) {
    constexpr f32 LIST_HEIGHT = 150;
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LIST, UiCtlDropListProc);
    CtlDropListSetListExtent(List(), LIST_HEIGHT);
    UpdateEnabled();
    // The type of the notification is named explicitly where the handler has no parameter that
    // tells it.
    HandleChild<DropListOpened>(CHILD_LIST, &CDistrictControl::OnListOpened);
    HandleChild(CHILD_LIST, &CDistrictControl::OnEntrySelected);
    HandleChild(CHILD_DIALOG, &CDistrictControl::OnDistrictChosen);
    HandleChild(CHILD_DIALOG, &CDistrictControl::OnDistrictShown);
    HandleChild<ChildDestroying>(CHILD_DIALOG, &CDistrictControl::OnDialogClosed<WAIT_DIALOG>);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CDistrictControl::OnTravelConfirmed);
    HandleChild<ChildDestroying>(CHILD_CONFIRM, &CDistrictControl::OnDialogClosed<WAIT_CONFIRM>);
    Listen<DistrictCountsReady>(&CDistrictControl::OnCountsReady);
    // Each of these can end the wait for travel. OnTravelEnded also runs if this control did not
    // start the travel, and then just shows the parent's district again.
    Listen<PartyRefused>(&CDistrictControl::OnTravelEnded);
    Listen<PartyWaitingChanged>(&CDistrictControl::OnPartyWaitingChanged);
    Listen<TravelAborted>(&CDistrictControl::OnTravelEnded);
}

void CDistrictControl::OnSize(const FrameMsgSize & msg) {
    // The height is the list's own in both cases. In a frame of width 300, a list measured as 180
    // x 20 becomes 300 x 20 with UI_DISTRICT_FULL_WIDTH and stays 180 x 20 without it.
    const Coord2f listSize = FrameCalcSize(List(), msg.size);
    FrameSetRect(List(), {0, 0},
                 {FrameTestStyles(Id(), UI_DISTRICT_FULL_WIDTH) ? msg.size.x : listSize.x, listSize.y});
}

// --- list ---------------------------------------------------------------------------------------------

void CDistrictControl::AddEntry(const Entry & entry) {
    // FillList offers the same district from several sources, for example by number and again as
    // the parent's one. The first occurrence decides the position.
    if (HasEntry(entry)) return;
    // Each path below adds exactly one item to the list, which keeps the indexes of both equal.
    m_entries.push_back(entry);
    if (entry.kind == Entry::OTHER_DISTRICTS)
        return CtlDropListAddItem(List(), TextEncode(TEXT_OTHER_DISTRICTS));
    CtlDropListAddItem(List(), TextEncode(TEXT_WITH_NUMBER,
                                          {{TEXT_CODED1, UiDistrictGetName(entry.territory, entry.language)},
                                           {TEXT_CODED2, UiDistrictGetNumberName(entry.number)}}));
}

// English, and the language of the player's texts.
void CDistrictControl::AddOtherLanguages() {
    u32 count;
    const u8 * languages = GmTerritoryGetLanguages(m_district.territory, &count);
    // The district's own language can come up here as well; AddEntry drops it, because FillList
    // has already added that entry without a number.
    for (u32 i = 0; i < count; ++i)
        if (languages[i] == TEXT_ENGLISH || languages[i] == TextGetLanguage())
            AddEntry({Entry::DISTRICT, m_district.territory, languages[i]});
}

// From an international district, offers the one where the player was before; else the international one.
void CDistrictControl::AddOtherTerritories() {
    // The range is tested first, so that a value such as NO_MAP is not used to look up a mission.
    const bool isCapital =
        m_district.map < MAP_COUNT && ConstMissionGet(m_district.map).type == MISSION_TYPE_CAPITAL;
    const bool isInternationalAllowed = UiTerritoryIsAllowed(TERRITORY_INTERNATIONAL);
    // Returning here also leaves out the entry that opens the dialog.
    if (isCapital && isInternationalAllowed) return;  // capitals only have international districts
    // The current territory counts only if it has more than one language; any other one counts as
    // soon as it is allowed.
    const auto hasOtherDistricts = [&](i32 territory) {
        u32 count;
        GmTerritoryGetLanguages(territory, &count);
        return UiTerritoryIsAllowed(territory) && (territory != m_district.territory || count > 1);
    };
    bool hasAnyOther = hasOtherDistricts(TERRITORY_INTERNATIONAL);
    for (i32 territory = 0; territory < TERRITORIES; ++territory) hasAnyOther |= hasOtherDistricts(territory);
    if (!hasAnyOther) return;

    if (m_district.territory == TERRITORY_INTERNATIONAL) {
        i32 territory = static_cast<i32>(PrefGetValue(PREF_VALUE_DISTRICT_OWN_TERRITORY));
        u32 language = PrefGetValue(PREF_VALUE_DISTRICT_OWN_LANGUAGE);
        // The stored pair is used only if the territory is in range and allowed, and the language
        // is one that GmDistrictLanguage leaves unchanged for it. The range tests come before the
        // calls that take the values. A stored number too large for i32 turns negative in the cast
        // and fails the first test.
        if (territory < 0 || territory >= TERRITORIES || !UiTerritoryIsAllowed(territory) ||
            language >= DISTRICT_LANGUAGES || GmDistrictLanguage(territory, language) != language) {
            // An account territory below TERRITORY_AMERICA is raised to it, so that the fallback
            // has a usable territory to derive the language from.
            territory = std::max(GcGetAccountTerritory(), i32{TERRITORY_AMERICA});
            language = GmDistrictLanguage(territory, TextGetLanguage());
        }
        AddEntry({Entry::DISTRICT, territory, language});
    } else if (isInternationalAllowed) {
        AddEntry({Entry::DISTRICT, TERRITORY_INTERNATIONAL, TEXT_ENGLISH});
    }
    // Added last to stay at the end of the list. It is reached only if there is some other
    // district to choose.
    AddEntry({Entry::OTHER_DISTRICTS});
}

void CDistrictControl::FillList() {
    const u32 selection = CtlDropListGetSelection(List());
    // Remembered as an entry instead of an index, because rebuilding can move the items. An index
    // beyond the entries, as with an empty vector, gives the parent's district.
    const Entry previousEntry = selection < m_entries.size() ? m_entries[selection] : ToEntry(m_district);
    CtlDropListClear(List());
    m_entries.clear();
    // Without a territory the list stays empty, and nothing is selected.
    if (m_district.territory == UI_NO_TERRITORY) return;
    AddEntry({Entry::DISTRICT, m_district.territory, m_district.language});
    // A count of 3 gives the entry without a number at index 0 and the numbers 1 to 3 at the
    // indexes 1 to 3. A count of 0 leaves just the first.
    const i32 count = UiDistrictGetCount(m_district);
    for (i32 number = 1; number <= count; ++number)
        AddEntry({Entry::DISTRICT, m_district.territory, m_district.language, number});
    // The parent's and the selected district can have numbers above the count, which would
    // otherwise be missing. With a count of 2 and the parent's district 5, the list has 1, 2 and
    // 5.
    AddEntry(ToEntry(m_district));
    if (m_selectedDistrict.map != NO_MAP) AddEntry(ToEntry(m_selectedDistrict));
    AddOtherLanguages();
    AddOtherTerritories();
    // The fallback is certain to be found, as the parent's district was added above.
    SelectEntry(HasEntry(previousEntry) ? previousEntry : ToEntry(m_district));
}

void CDistrictControl::SelectEntry(const Entry & entry) {
    // The entry must be in the list already; otherwise the selection is left as it is.
    const auto it = std::ranges::find(m_entries, entry);
    if (VERIFY(it != m_entries.end()))
        CtlDropListSetSelection(List(), static_cast<u32>(it - m_entries.begin()));
}

void CDistrictControl::ShowDistrict(const UiDistrict & district) {
    if (district.territory == UI_NO_TERRITORY) return;
    if (district != m_selectedDistrict) {
        // Stored before the refill, because FillList adds m_selectedDistrict and so makes sure
        // that the entry exists for SelectEntry below.
        m_selectedDistrict = district;
        FillList();
    }
    // Needed for an unchanged district, too, after "Other districts" was selected.
    SelectEntry(ToEntry(district));
}

// --- events -------------------------------------------------------------------------------------------

void CDistrictControl::SetDistrict(const UiDistrict & district) {
    // An unchanged district is ignored, and so is one whose territory belongs to no region. One
    // without a territory is accepted, and FillList then empties the list.
    if (district == m_district ||
        (district.territory != UI_NO_TERRITORY && UiTerritoryGetRegion(district.territory) == UI_REGION_NONE))
        return;
    m_district = district;
    EndWait(WAIT_COUNTS);  // the pending counts belong to the previous map
    CtlDropListClose(List());
    // Closing the list can lead to the destruction of this control, after which its members must
    // not be used.
    if (IsDestroyed()) return;
    FillList();
    // A disabled control keeps its selected district and only gets its items rebuilt.
    if (FrameIsEnabled(Id())) ShowDistrict(m_district);
}

void CDistrictControl::OnListOpened() {
    // The list is closed at once, since its items are about to be replaced, either below or when
    // the counts arrive. It is opened again when they are up to date.
    CtlDropListClose(List());
    if (DistrictCountsGetStatus(m_district.map, m_district.territory) != DISTRICT_COUNTS_RECENT) {
        // The flag is set before the request, because OnCountsReady ignores counts that arrive
        // without it.
        BeginWait(WAIT_COUNTS);
        DistrictCountsRequest(m_district.map, m_district.territory);
        return;
    }
    FillList();
    CtlDropListOpen(List());
}

void CDistrictControl::OnCountsReady(const DistrictCountsReady & counts) {
    const bool isForThisTerritory =
        counts.map == m_district.map && static_cast<i32>(counts.territory) == m_district.territory;
    // The dialog requests counts, too, so counts can arrive that this list is not waiting for.
    // They must not make it open.
    if (!isForThisTerritory || !(m_waitFlags & WAIT_COUNTS)) return;
    EndWait(WAIT_COUNTS);
    FillList();
    // Another wait or a disabled control can still keep the list disabled; it is then filled but
    // stays closed.
    if (FrameIsEnabled(List())) CtlDropListOpen(List());
}

void CDistrictControl::OnTravelEnded() {
    EndWait(WAIT_TRAVEL);
    ShowDistrict(m_district);
}

void CDistrictControl::OnEntrySelected(const ListSelected & selected) {
    if (selected.item >= m_entries.size()) return;
    // A copy, because ShowDistrict below can refill m_entries, which would leave a reference
    // dangling.
    const Entry entry = m_entries[selected.item];
    if (entry.kind == Entry::OTHER_DISTRICTS)
        return OpenDistrictDialog(
            {m_district.map, m_district.territory, m_district.language, UI_DISTRICT_ANY});
    // Entries hold no map: all of them belong to the parent's.
    const UiDistrict district = {m_district.map, entry.territory, entry.language, entry.number};
    // Comes before the question, as OnTravelConfirmed takes the destination from
    // m_selectedDistrict.
    ShowDistrict(district);
    if (FrameTestStyles(Id(), UI_DISTRICT_TRAVELS))
        AskToConfirmTravel(district);
    else
        TravelOrNotify(district);
}

void CDistrictControl::OpenDistrictDialog(const UiDistrict & district) {
    const bool isForTravel = FrameTestStyles(Id(), UI_DISTRICT_TRAVELS) != 0;
    if (!VERIFY(!Child(CHILD_DIALOG))) return;
    const FrameId dialog = FrameCreate(Id(), FRAME_STYLE_MODAL | (isForTravel ? UI_DISTRICT_DLG_TRAVELS : 0),
                                       CHILD_DIALOG, UiCtlDistrictDlgProc);
    // Leaves before the flag is set: without a dialog, nothing would ever clear it.
    if (!dialog) return;
    // Also moves the selection away from "Other districts", so that the list names a real district
    // behind the dialog.
    ShowDistrict(district);
    BeginWait(WAIT_DIALOG);
    UiCtlDistrictDlgSet(dialog, district);
}

void CDistrictControl::AskToConfirmTravel(const UiDistrict & district) {
    const UiDistrict currentDistrict = {MissionCliGetMapId(), GcGetTerritory(),
                                        MissionCliGetDistrictLanguage(), MissionCliGetDistrict()};
    // The player is already there, so there is nothing to ask, and the list just keeps showing
    // this district.
    if (district == currentDistrict) return;
    const FrameId question = FrameCreate(Id(), DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                                         CHILD_CONFIRM, UiCtlDlgMsgProc, TextEncode(TEXT_CONFIRM_TRAVEL));
    if (!question) return;
    FrameSubclass(question, UiCtlDlgProc);
    DlgMsgSetBtnText(question, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
    DlgMsgSetBtnText(question, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
    BeginWait(WAIT_CONFIRM);
}

// If no district exists in this language, its number does not matter: the server opens a new one.
void CDistrictControl::TravelOrNotify(UiDistrict district) {
    // The number is dropped only for a known count of zero. District 3 becomes UI_DISTRICT_ANY if
    // the counts show none in its language, but stays 3 if no counts are there at all.
    const bool isCountKnown =
        DistrictCountsGetStatus(district.map, district.territory) != DISTRICT_COUNTS_NONE;
    if (isCountKnown && !DistrictCountsGet(district.map, district.territory, district.language))
        district.number = UI_DISTRICT_ANY;
    if (!FrameTestStyles(Id(), UI_DISTRICT_TRAVELS)) return Notify(DistrictChosen{district});
    // Set before the broadcast, so that an abort or a refusal that comes during it finds the flag
    // and can clear it.
    BeginWait(WAIT_TRAVEL);
    FrameBroadcast(TravelToDistrict{district.map, static_cast<u32>(district.territory), district.language,
                                    static_cast<u32>(district.number)});
}

void UiCtlDistrictProc(const FrameMsg & msg) { UiCtlInstanceProc<CDistrictControl>(msg); }
void UiCtlDistrictSet(FrameId control, const UiDistrict & district) {
    CtlCall(control, &CDistrictControl::SetDistrict, district);
}
