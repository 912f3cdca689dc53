// uitravel.h - travel to other maps, and back into the game after a lost connection.
//
// The base class of the game frame (uigame.cpp). It sends the travel requests of all windows, waits for the server, and
// asks the player what to do after a failure. The game frame shows the screens: the loading screen when a travel has
// begun, and the world when the map is loaded.
#pragma once
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"

struct PartyMessage;
struct TravelToDistrict;
struct TravelToGuildHall;

struct UiTravelTarget {
    enum Kind : u32 {
        BY_KEY,  // a guild hall or a district
        TO_MAP,
        BACK,  // to the previous map
        CHAR_CREATE,
        NONE,
    };
    NetKey key = {};
    u32 districtOrIsPvp = 0;  // TO_MAP: the district; CHAR_CREATE: 1 for a PvP character
    u32 language = ~0u;       // of the district; ~0: any
    u32 map = NO_MAP;
    i32 territory = -3;  // -3: the current one
    Kind kind = NONE;
    bool isFromSummary = false;  // from the stored summary of the character: it may no longer exist

    static UiTravelTarget ToMap(u32 map) { return {.map = map, .kind = TO_MAP}; }
    // The server chooses: where the character was last, or their home.
    static UiTravelTarget ToLastMap() { return ToMap(0); }
    u32 District() const { return districtOrIsPvp; }
    bool IsPvpCharacter() const { return districtOrIsPvp != 0; }
};

class UiTravelFrame : public UiCtlInstance {
protected:
    enum ChildCode : u32 {
        CHILD_LOADING,
        CHILD_ACCOUNT_CREATE,
        CHILD_ACCOUNT_EDIT,
        CHILD_CHAR_CREATE,
        CHILD_STORE,
        CHILD_PREGAME,
        CHILD_VIEW,
        CHILD_SKILL_OFFER,
        CHILD_RECONNECT = 9,    // offers to reconnect after the connection was lost
        CHILD_LOGIN_RECONNECT,  // offers it after the next login
        CHILD_SERVER_TEXT,
        CHILD_PARTY_TEXT,
        CHILD_TRAVEL_WAIT,
        CHILD_NO_ACCESS,
        CHILD_TRAVEL_ERROR = 16,
        CHILD_GAME_ERROR,
        CHILD_LANGUAGE,
        CHILD_REGION,  // background image of CHILD_RECONNECT
    };
    enum class Transition : u32 {
        NONE,
        TO_CHAR_CREATE,
        TO_WORLD,
        TO_CHAR_SELECT,
        TO_LOGIN,
    };

    void OnCreate(FrameParam) override;

    void BeginTransition(Transition transition) { m_transition = transition; }
    Transition EndTransition();  // closes the wait dialog, and returns the transition that was pending
    Transition GetTransition() const { return m_transition; }
    bool IsLeaving() const {
        return m_transition == Transition::TO_CHAR_SELECT || m_transition == Transition::TO_LOGIN;
    }

    // partyFlags: for a travel of the whole party
    void Travel(const UiTravelTarget & target, u32 partyFlags = 0);
    void CancelTravel();
    const UiTravelTarget & GetTravelTarget() const { return m_target; }

    void OfferReconnect(u32 result);  // NetResult: the connection was lost, or the server does not respond
    void OfferReconnectAfterLogin();  // the player has left the game unexpectedly, for example by a crash

    virtual void ReturnToPregame() = 0;
    virtual void OpenAccountContent() = 0;   // for campaigns that the account does not own
    virtual void SelectLastCharacter() = 0;  // the one that was in the game before this login

private:
    enum Countdown : bool {
        WITHOUT_COUNTDOWN,
        WITH_COUNTDOWN
    };
    static constexpr u32 PARTY_TRAVEL_REQUESTED = 1;  // flag: requested by the local player

    void EnableScreens(bool isEnabled);

    // --- requests by windows
    void OnTravelToPvpCreation();
    void OnTravelToGuildHall(const TravelToGuildHall & travel);
    void OnTravelToOwnMap();
    void OnTravelFromGuildHall() { Travel({.kind = UiTravelTarget::BACK}, PARTY_TRAVEL_REQUESTED); }
    void OnTravelToDistrict(const TravelToDistrict & travel);

    // --- waiting, and failures
    void OnWaitClosed() { EnableScreens(true); }
    void OnTravelFailed(const TravelFailed & failed);
    void OnErrorClosed();
    void Retry() { Travel(UiTravelTarget(m_target)); }
    void ShowPartyText(const PartyMessage & message);
    void StayWithParty();

    // --- reconnection
    void ShowReconnectOffer(u32 childCode, u32 textId, Countdown countdown = WITHOUT_COUNTDOWN);
    void Reconnect();
    void ReconnectAfterLogin();
    void DeclineReconnect();
    void DeclineReconnectAfterLogin();

    UiTravelTarget m_target;
    Transition m_transition = Transition::NONE;
};
