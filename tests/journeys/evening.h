// evening.h - what somebody does on his first evening in the game, step by step, with keys and mouse.
//
//     Player  player;
//     Evening evening(player);
//     evening.Do({&Evening::MakeAccount, &Evening::LogIn, &Evening::MakeCharacter});
//     const Keepsakes has = Keepsakes::Look();  // he stands in the town
//
// Each step ends where the next one begins, and fails by itself when it does not get there.
#pragma once
#include "testlib/player/town.h"
#include <map>

struct Keepsakes {  // what must be there the next evening
    u32 gold = 0;
    std::map<u32, u32> things;  // in the bags: how many there are of each picture
    std::vector<u32> worn;      // likewise
    std::vector<u32> skills;    // on the bar
    std::map<u32, u32> quests;  // their flags
    std::vector<u32> heroes;    // in the party
    u32 experience = 0;

    std::map<std::string, std::string> templates;  // codes of skill bars, by their names
    std::vector<u32> choices;                      // that are on
    std::vector<u32> keys;                         // what each does

    static Keepsakes Look();
    bool operator==(const Keepsakes &) const = default;

    void Write(const TestFolder & home) const;  // for the next life of the client
    void ExpectWritten(const TestFolder & home) const;
};
void PrintTo(const Keepsakes & has, std::ostream * out);

class Evening {
public:
    static constexpr char ACCOUNT[] = "newcomer@sandbox.invalid", PASSWORD[] = "lantern7";

    explicit Evening(Player & player) : m_player(player) {}

    void Do(std::initializer_list<void (Evening::*)()> steps);  // until one fails

    void MakeAccount();
    void LogIn();
    void MakeCharacter();  // and into the town
    void Play();           // ... with the one that he has
    void TakeQuest();      // of the warden at the gate
    void Buy();
    void StartToBuy();  // ... and does not wait for the merchant
    void Equip();
    void ChooseSkills();
    void SaveTemplate();  // of them
    void CallHero();
    void LeaveTown();
    void FightAndLoot();
    void DieAndRise();
    void Return();
    void Sell();
    void ChangeOptions();
    void LogOut();

private:
    void TalkTo(const char16_t * name);
    void Go(const Coord2f & point, u32 map);

    Player & m_player;
};
