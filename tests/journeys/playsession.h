// playsession.h - the steps of a new player's first session, operated by keyboard and mouse.
//
//     Player      player;
//     PlaySession session(player);
//     session.RunSteps({&PlaySession::CreateAccount, &PlaySession::LogIn, &PlaySession::CreateCharacter});
//     const SavedProgress progress = SavedProgress::Capture();  // the character is now in the town
//
// Each step returns when the next one can start, and fails the test if that never happens.
#pragma once
#include "testlib/player/town.h"
#include <map>

struct SavedProgress {  // all that the next session must restore
    u32 gold = 0;
    std::map<u32, u32> items;    // in the bags: quantities by icon file
    std::vector<u32> equipment;  // icon files by slot; 0: empty
    std::vector<u32> skillBar;
    std::map<u32, u32> quests;  // QUEST_IS_DONE or 0, by quest id
    std::vector<u32> heroes;    // in the party
    u32 experience = 0;

    std::map<std::string, std::string> templates;  // codes of skill templates, by name
    std::vector<u32> enabledOptions;               // PrefFlag
    std::vector<u32> keyMap;                       // key action by OsKey

    static SavedProgress Capture();
    bool operator==(const SavedProgress &) const = default;

    // For the client's next process, which uses the same home folder.
    void Write(const TestFolder & home) const;
    void ExpectWritten(const TestFolder & home) const;
};
void PrintTo(const SavedProgress & progress, std::ostream * out);

class PlaySession {
public:
    static constexpr char ACCOUNT[] = "newcomer@sandbox.invalid", PASSWORD[] = "lantern7";

    explicit PlaySession(Player & player) : m_player(player) {}

    void RunSteps(std::initializer_list<void (PlaySession::*)()> steps);  // stops at the first failure

    void CreateAccount();
    void LogIn();
    void CreateCharacter();  // and enters the town
    void PlayCharacter();    // enters the world with the account's character
    void AcceptQuest();
    void BuyItem();
    void RequestPurchase();  // does not wait for the server's answer
    void EquipItem();
    void ChangeSkills();
    void SaveSkillTemplate();
    void AddHero();
    void LeaveTown();
    void FightAndLoot();
    void DieAndResurrect();
    void ReturnToTown();
    void SellItem();
    void ChangeOptions();
    void LogOut();

private:
    void TalkTo(const char16_t * name);
    void WalkToMap(const Coord2f & point, u32 map);

    Player & m_player;
};
