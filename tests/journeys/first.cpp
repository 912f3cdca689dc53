// A first evening in the game, from the new account to the last click, and the next one: all is as it was left.
#include "evening.h"
#include "qv/const/constkey.h"
#include "qv/pref/prapi.h"

TEST(Journey, AFirstEvening) {
    const TestFolder home;
    RunPlayerProcess(home, [&](Player & player) {
        Evening evening(player);
        evening.Do({&Evening::MakeAccount, &Evening::LogIn, &Evening::MakeCharacter});
        player.Picture("evening_town");
        evening.Do({&Evening::TakeQuest, &Evening::Buy, &Evening::Equip, &Evening::ChooseSkills,
                    &Evening::SaveTemplate, &Evening::CallHero, &Evening::LeaveTown, &Evening::FightAndLoot});
        player.Picture("evening_loot");
        evening.Do({&Evening::DieAndRise, &Evening::Return, &Evening::Sell, &Evening::ChangeOptions});
        Keepsakes::Look().Write(home);
        evening.Do({&Evening::LogOut});
    });
    if (HasFailure()) return;
    RunPlayerProcess(home, [&](Player & player) {
        Evening evening(player);
        evening.Do({&Evening::LogIn, &Evening::Play});
        Keepsakes::Look().ExpectWritten(home);
        EXPECT_EQ(PrefGetKeyMap()[u32{'J'}], u32{CONST_KEY_INTERACT});
        EXPECT_TRUE(PrefGetFlag(PREF_FLAG_CHAT_TIMES));
    });
}
