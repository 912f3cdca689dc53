// A first evening in the game, from the new account to the last click, and the next one: all is as it was left.
#include "evening.h"
#include "qv/const/constkey.h"
#include "qv/pref/prapi.h"

TEST(Journey, AFirstEvening) {
    const TestFolder  home;
    const std::string kept = home.File("kept");
    PlayLife(home, [&](Player & player) {
        Evening evening(player);
        evening.Do({&Evening::MakeAccount, &Evening::LogIn, &Evening::MakeCharacter});
        player.Picture("evening_town");
        evening.Do({&Evening::TakeQuest, &Evening::Buy, &Evening::Equip, &Evening::ChooseSkills,
                    &Evening::SaveTemplate, &Evening::CallHero, &Evening::LeaveTown, &Evening::FightAndLoot});
        player.Picture("evening_loot");
        evening.Do({&Evening::DieAndRise, &Evening::Return, &Evening::Sell, &Evening::ChangeOptions});
        std::ostringstream text;
        PrintTo(Keepsakes::Look(), &text);
        TestWriteFile(kept, text.str().data(), static_cast<u32>(text.str().size()));
        evening.Do({&Evening::LogOut});
    });
    if (HasFailure()) return;
    PlayLife(home, [&](Player & player) {
        Evening evening(player);
        evening.Do({&Evening::LogIn, &Evening::Play});
        std::ostringstream text;
        PrintTo(Keepsakes::Look(), &text);
        const std::vector<u8> before = TestReadFile(kept);
        EXPECT_EQ(text.str(), std::string(before.begin(), before.end()));
        EXPECT_EQ(PrefGetKeyMap()[u32{'J'}], u32{CONST_KEY_INTERACT});
        EXPECT_TRUE(PrefGetFlag(PREF_FLAG_CHAT_TIMES));
    });
}
