// What characters gain: titles and unlocked skills.
#include "qv/const/constskill.h"
#include "qv/const/conststore.h"
#include "qv/state/msg/acctcliunlock.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "tests/sandbox/peer/game/testitems.h"

TEST(ServerGrowth, AllTitlesCanBeEarned) {
    constexpr u32 ALL_PERMILLE = 1000;
    Servers servers;
    for (const MapToFile & mapEntry : MAP_TO_FILE)
        if (mapEntry.map != WILDS && !std::ranges::count(MAPS_WITHOUT_TRAVEL, mapEntry.map))
            servers.clients[0]->character.saveData["seen maps"] += "," + std::to_string(mapEntry.map) + ",";
    servers.Travel(0);
    EXPECT_EQ(GameGetSavedNumber(servers.clients[0]->character.saveData, "title0"), ALL_PERMILLE);
}

TEST(ServerGrowth, ShopSkillPacksAddSkills) {
    GamePlayer player;
    GameCharacter character;
    const auto countUnlockedSkills = [&](std::map<u32, u32> features) {
        PeerAccount account;
        account.features = std::move(features);
        player.account = &account, player.character = &character;
        u32 count = 0;
        for (u32 skill = 1; skill < SKILLS; ++skill) count += GameHasUnlocked(player, UNLOCK_SKILL, skill);
        return count;
    };
    const std::map<u32, u32> defaultFeatures = PeerAccount().GetFeatures();
    for (u32 product = PRODUCT_FIRST_SKILLS_OLD; product <= PRODUCT_ALL_SKILLS; ++product) {
        const u32 feature = ConstStoreGet(product).feature;
        const bool hasSkills = product <= PRODUCT_THIRD_SKILLS_OLD || product >= PRODUCT_SHARED_SKILLS;
        if (hasSkills)
            EXPECT_EQ(countUnlockedSkills({{feature, 1}}) == countUnlockedSkills({}),
                      defaultFeatures.contains(feature))
                << product;
    }
}
