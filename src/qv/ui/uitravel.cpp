#include "qv/ui/uitravel.h"
#include "qv/mission/msclicreate.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/shared/dlgnetcancel.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uireconnect.h"
#include <cstring>
#include <utility>

void UiTravelFrame::OnCreate(FrameParam) {
    HandleChild<DlgYes>(CHILD_RECONNECT, &UiTravelFrame::Reconnect);
    HandleChild<DlgNo>(CHILD_RECONNECT, &UiTravelFrame::DeclineReconnect);
    HandleChild<DlgYes>(CHILD_LOGIN_RECONNECT, &UiTravelFrame::ReconnectAfterLogin);
    HandleChild<DlgNo>(CHILD_LOGIN_RECONNECT, &UiTravelFrame::DeclineReconnectAfterLogin);
    HandleChild<DlgYes>(CHILD_PARTY_TEXT, &UiTravelFrame::Retry);
    HandleChild<DlgNo>(CHILD_PARTY_TEXT, &UiTravelFrame::StayWithParty);
    HandleChild<DlgCancel>(CHILD_TRAVEL_WAIT, &UiTravelFrame::CancelTravel);
    HandleChild<ChildDestroying>(CHILD_TRAVEL_WAIT, &UiTravelFrame::OnWaitClosed);
    HandleChild<ErrorDismissed>(CHILD_TRAVEL_ERROR, &UiTravelFrame::OnErrorClosed);
    HandleChild<ErrorRetry>(CHILD_TRAVEL_ERROR, &UiTravelFrame::Retry);
    Listen<TravelFailed>(&UiTravelFrame::OnTravelFailed);
    Listen<PartyMessage>(&UiTravelFrame::ShowPartyText);
    Listen<TravelToPvpCreation>(&UiTravelFrame::OnTravelToPvpCreation);
    Listen<TravelToGuildHall>(&UiTravelFrame::OnTravelToGuildHall);
    Listen<TravelToOwnMap>(&UiTravelFrame::OnTravelToOwnMap);
    Listen<TravelFromGuildHall>(&UiTravelFrame::OnTravelFromGuildHall);
    Listen<TravelToDistrict>(&UiTravelFrame::OnTravelToDistrict);
}

UiTravelFrame::Transition UiTravelFrame::EndTransition() {
    DestroyChild(CHILD_TRAVEL_WAIT);
    return std::exchange(m_transition, Transition::NONE);
}

void UiTravelFrame::EnableScreens(bool isEnabled) {
    for (const u32 screen : {CHILD_CHAR_CREATE, CHILD_PREGAME, CHILD_VIEW})
        if (Child(screen)) FrameEnable(Child(screen), isEnabled);
}

// --- requests -----------------------------------------------------------------------------------------

static void TravelWithParty(const UiTravelTarget & target, u32 flags) {
    switch (target.kind) {
    case UiTravelTarget::BY_KEY: PartyTravelByKey(target.key, flags); return;
    case UiTravelTarget::TO_MAP:
        PartyTravelToMap(target.map, target.territory, target.District(), target.language, flags);
        return;
    case UiTravelTarget::BACK: PartyTravelBack(flags); return;
    case UiTravelTarget::CHAR_CREATE:
    case UiTravelTarget::NONE: return;
    }
}

static void TravelAlone(const UiTravelTarget & target) {
    constexpr u32 GAME_TYPE_UNKNOWN = 0, GAME_TYPE_BACK = 1, ANY_LANGUAGE = ~0u;
    switch (target.kind) {
    case UiTravelTarget::BY_KEY: MissionCliTravelByKey(GAME_TYPE_UNKNOWN, target.key); return;
    case UiTravelTarget::TO_MAP:
        MissionCliTravel({MissionCliGetGameType(target.map), target.map, target.territory, target.District(),
                          target.language});
        return;
    case UiTravelTarget::BACK:
        MissionCliTravel({.gameType = GAME_TYPE_BACK,
                          .map = 0,
                          .territory = target.territory,
                          .data = 0,
                          .language = ANY_LANGUAGE});
        return;
    case UiTravelTarget::CHAR_CREATE: MissionCliRequestCharCreate(target.IsPvpCharacter()); return;
    case UiTravelTarget::NONE: return;
    }
}

// The screens are disabled until the travel has ended. After some seconds the wait dialog lets the player cancel it.
void UiTravelFrame::Travel(const UiTravelTarget & target, u32 partyFlags) {
    if (target.kind == UiTravelTarget::NONE) return;
    if (Child(CHILD_PREGAME)) FrameDragCancel();
    m_target = target;
    if (MissionCliIsPartyTravel()) return TravelWithParty(target, partyFlags);
    BeginTransition(target.kind == UiTravelTarget::CHAR_CREATE ? Transition::TO_CHAR_CREATE
                                                               : Transition::TO_WORLD);
    if (!Child(CHILD_TRAVEL_WAIT)) FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TRAVEL_WAIT, DlgNetCancelProc);
    EnableScreens(false);
    TravelAlone(target);
}

void UiTravelFrame::OnTravelToPvpCreation() {
    constexpr u32 PVP_CREATION_MAP = 549;
    Travel(UiTravelTarget::ToMap(PVP_CREATION_MAP), PARTY_TRAVEL_REQUESTED);
}

void UiTravelFrame::OnTravelToGuildHall(const TravelToGuildHall & travel) {
    UiTravelTarget target = {.kind = UiTravelTarget::BY_KEY};
    std::memcpy(&target.key, travel.key, sizeof target.key);
    Travel(target, PARTY_TRAVEL_REQUESTED);
}

void UiTravelFrame::OnTravelToOwnMap() {
    if (const u32 map = MissionCliGetOwnMapId(); map < MAP_COUNT) Travel(UiTravelTarget::ToMap(map));
}

void UiTravelFrame::OnTravelToDistrict(const TravelToDistrict & travel) {
    if (!VERIFY(travel.map < MAP_COUNT)) return;
    UiTravelTarget target = UiTravelTarget::ToMap(travel.map);
    target.territory = static_cast<i32>(travel.territory);
    target.language = travel.language;
    target.districtOrIsPvp = travel.district;
    Travel(target, PARTY_TRAVEL_REQUESTED);
}

// --- failures -----------------------------------------------------------------------------------------

void UiTravelFrame::CancelTravel() {
    MissionCliCancelTravel();
    EndTransition();
    FrameBroadcast(TravelAborted{});
}

void UiTravelFrame::OnTravelFailed(const TravelFailed & failed) {
    constexpr TextId TEXT_NO_ACCESS{1260};
    if (IsLeaving()) return;  // the game frame continues when the connection has ended
    EndTransition();
    // While the player is asked whether to reconnect, the answer is to an older request.
    if (failed.code == NET_SUCCESS || LiveChild(CHILD_RECONNECT)) return;
    const bool isInWorld = LiveChild(CHILD_VIEW);
    if (!isInWorld && (failed.code == NET_NO_CONNECTION || failed.code == NET_GAME_SERVER_TIMEOUT) &&
        MissionCliHasReconnect(MissionCliGetAccountKey()))
        return OfferReconnect(failed.code);
    if (!isInWorld) MissionCliForgetReconnect();
    if (failed.code == NET_CANCELLED) {
        if (!isInWorld) ReturnToPregame();
        return;
    }
    if (failed.code == NET_NO_ACCESS || failed.code == NET_NO_CAMPAIGN) {
        if (!isInWorld) ReturnToPregame();
        OpenAccountContent();
        UiErrorCreateDialog(Id(), CHILD_NO_ACCESS, TextEncode(TEXT_NO_ACCESS));
        return;
    }
    if (!isInWorld && m_target.isFromSummary &&
        (failed.code == NET_DESTINATION_UNAVAILABLE || failed.code == NET_TRAVEL_NOT_ALLOWED ||
         failed.code == NET_NO_GUILD_HALL))
        return Travel(UiTravelTarget::ToLastMap());
    UiErrorShowTravel(Id(), CHILD_TRAVEL_ERROR, failed);
}

void UiTravelFrame::OnErrorClosed() {
    if (!LiveChild(CHILD_VIEW)) ReturnToPregame();
    FrameBroadcast(TravelAborted{});
}

void UiTravelFrame::ShowPartyText(const PartyMessage & message) {
    UiMessageCreate(Id(), CHILD_PARTY_TEXT, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    message.text);
}

void UiTravelFrame::StayWithParty() { FrameBroadcast(TravelAborted{}); }

// --- reconnection -------------------------------------------------------------------------------------

constexpr TextId TEXT_RECONNECT_EXPIRED{47358};

void UiTravelFrame::OfferReconnect(u32 result) {
    constexpr u32 TEXT_LOST = 47342, TEXT_NO_ANSWER = 47343;
    result == NET_CONNECTION_LOST ? ShowReconnectOffer(CHILD_RECONNECT, TEXT_LOST)
                                  : ShowReconnectOffer(CHILD_RECONNECT, TEXT_NO_ANSWER, WITH_COUNTDOWN);
    // A journey that was requested during the interruption would lead away from the party.
    GcCancel(GC_REQUEST_TRAVEL);
}

void UiTravelFrame::OfferReconnectAfterLogin() {
    constexpr u32 TEXT_LEFT_UNEXPECTEDLY = 47344;
    ShowReconnectOffer(CHILD_LOGIN_RECONNECT, TEXT_LEFT_UNEXPECTEDLY);
}

void UiTravelFrame::ShowReconnectOffer(u32 childCode, u32 textId, Countdown countdown) {
    const UiReconnectParam param = {countdown == WITH_COUNTDOWN, TextEncode(TextId{textId})};
    DestroyChild(childCode);
    FrameCreate(Id(), FRAME_STYLE_POPUP, childCode, UiReconnectProc, &param);
}

void UiTravelFrame::Reconnect() {
    DestroyChild(CHILD_RECONNECT);
    if (MissionCliReconnect()) return;
    ReturnToPregame();
    UiErrorCreateDialog(Id(), CHILD_GAME_ERROR, TextEncode(TEXT_RECONNECT_EXPIRED));
}

void UiTravelFrame::ReconnectAfterLogin() {
    DestroyChild(CHILD_LOGIN_RECONNECT);
    SelectLastCharacter();
    if (!MissionCliReconnect())
        UiErrorCreateDialog(Id(), CHILD_GAME_ERROR, TextEncode(TEXT_RECONNECT_EXPIRED));
}

void UiTravelFrame::DeclineReconnect() {
    DestroyChild(CHILD_RECONNECT);
    MissionCliForgetReconnect();
    ReturnToPregame();
}

void UiTravelFrame::DeclineReconnectAfterLogin() {
    DestroyChild(CHILD_LOGIN_RECONNECT);
    MissionCliForgetReconnect();
}
