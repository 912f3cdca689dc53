// Products of the store appear in the game.
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/conststore.h"
#include "qv/state/msg/acctcliunlock.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "tests/sandbox/peer/testclient.h"
#include <algorithm>

namespace {

struct Possessions {          // what an account owns
    u32 teachableSkills = 0;  // skills of the account's chapters
    u32 unlocks = 0;          // skills and PvP upgrades
    u32 storedItems = 0;      // in the storage
    u32 services = 0;         // character slots, storage pages, renames, makeovers and mercenaries
};

Possessions GetPossessions(Peer & peer, PeerAccount & account) {
    constexpr u32 SERVICES[] = {1, 89, 100, 101, 102, 119};  // account features
    GamePlayer player;
    player.account = &account, player.character = &account.characters.front();
    player.sendBytes = [](const std::vector<u8> &) {};
    peer.Game().Enter(&player, {.map = 5});
    peer.Game().SendWorld(&player);
    Possessions possessions = {.storedItems =
                                   static_cast<u32>(GameGetInventory(player).storage->items.size())};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & skillData = ConstSkillGet(skill);
        possessions.teachableSkills += skillData.isUnlockable && account.HasChapter(skillData.chapter);
        possessions.unlocks += GameHasUnlocked(player, UNLOCK_SKILL, skill);
    }
    for (u32 unlockId = 1; unlockId < ITEM_PVP_UNLOCKS; ++unlockId)
        possessions.unlocks += GameHasUnlocked(player, UNLOCK_ITEM, unlockId);
    for (const u32 feature : SERVICES) possessions.services += account.features[feature];
    peer.Game().Leave(&player);
    return possessions;
}

u32 Possessions::* FindCategory(u32 product) {
    const ConstStore & productData = ConstStoreGet(product);
    if (productData.extras == STORE_TRAVELLER_GOODS) return &Possessions::storedItems;
    if (productData.chapters || productData.extras) return &Possessions::teachableSkills;
    if (productData.layout || product == PRODUCT_ALL_SKILLS || product == PRODUCT_ALL_UPGRADES)
        return &Possessions::unlocks;
    for (const u32 service : {PRODUCT_CHARACTER_SLOT, PRODUCT_NAME_CHANGE, PRODUCT_MAKEOVER,
                              PRODUCT_NAME_CHANGE_AND_MAKEOVER, PRODUCT_MERCENARY, PRODUCT_FULL_MAKEOVER,
                              PRODUCT_STORAGE_PANE, PRODUCT_THREE_STORAGE_PANES, PRODUCT_ALL_STORAGE_PANES})
        if (product == service) return &Possessions::services;
    return &Possessions::storedItems;
}

}  // namespace

TEST(ShopServer, ProductsAreDelivered) {
    constexpr u32 REGION = 1;
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    TestClient buyer(peer, MSG_PROTOCOL_LOGIN);
    ASSERT_EQ(buyer.Login("trial").result, NET_SUCCESS);
    const auto getPossessions = [&](bool isNew) {
        Possessions possessions;
        peer.Run([&] {
            PeerAccount & account = *peer.Accounts().Find("trial@sandbox.invalid");
            if (isNew) {
                account.ownedChapters = account.ownedExtras = 0;
                account.features.clear();
                account.characters.clear();
                account.AddCharacter(u"Tilly Ferrow", 1);
                account.saveData = {{"pays", "1"}};
            }
            possessions = GetPossessions(peer, account);
        });
        return possessions;
    };
    const std::map<u32, u32> defaultFeatures = PeerAccount().GetFeatures();
    const auto catalog = buyer.Request<ShopCatalogMsg<ShopCatalogRequest::ID>>(ShopCatalogRequest{});
    u32 boughtCount = 0;
    for (u32 product = 0; product < STORE_ENTRIES; ++product) {
        const ConstStore & productData = ConstStoreGet(product);
        if (!std::count(catalog.codes.items, catalog.codes.items + catalog.codes.count, productData.code) ||
            (productData.region && productData.region != REGION) ||
            defaultFeatures.contains(productData.feature))
            continue;
        const Possessions oldPossessions = getPossessions(true);
        ShopPurchaseRequest request = {.codes = {1, {productData.code}}, .counts = {1, {1}}};
        buyer.Encrypt("1234567890123456:123", &request.card);
        ASSERT_EQ(buyer.Request<ShopPurchaseMsg<ShopPurchaseRequest::ID>>(request).result, 0u) << product;
        const Possessions newPossessions = getPossessions(false);
        EXPECT_GT(newPossessions.*FindCategory(product), oldPossessions.*FindCategory(product))
            << "product " << product;
        ++boughtCount;
    }
    EXPECT_GT(boughtCount, 50u);
}

TEST(ShopServer, HeadgearHidesHair) {
    constexpr u32 DIVERS_HELMET = GAME_ITEM_SHOP_CLOTHES + 5, FALCONERS_HOOD = GAME_ITEM_SHOP_CLOTHES + 12;
    for (const u32 def : {DIVERS_HELMET, FALCONERS_HOOD})
        EXPECT_TRUE(ConstCompositeGet(GameItemComposite(def)).hidesHair) << def;
}
