// Products of the store appear in the game.
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/conststore.h"
#include "qv/state/msg/acctcliunlock.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "testclient.h"

namespace {

struct Found {          // what an account owns
    u32 teachable = 0;  // skills of the account's chapters
    u32 unlocked = 0;   // skills and PvP upgrades
    u32 things = 0;     // in the storage
    u32 services = 0;   // character slots, storage pages, renames, makeovers and mercenaries
};

Found Look(Peer & peer, PeerAccount & account) {
    constexpr u32 SERVICES[] = {1, 89, 100, 101, 102, 119};  // account features
    GamePlayer player;
    player.account = &account, player.character = &account.characters.front();
    player.output = [](const std::vector<u8> &) {};
    peer.Game().Enter(&player, {.map = 5});
    peer.Game().SendWorld(&player);
    Found found = {.things = static_cast<u32>(GameGetInventory(player).storage->items.size())};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        found.teachable += row.isUnlockable && account.HasChapter(row.chapter);
        found.unlocked += GameHasUnlocked(player, UNLOCK_SKILL, skill);
    }
    for (u32 row = 1; row < ITEM_PVP_UNLOCKS; ++row)
        found.unlocked += GameHasUnlocked(player, UNLOCK_ITEM, row);
    for (const u32 feature : SERVICES) found.services += account.features[feature];
    peer.Game().Leave(&player);
    return found;
}

u32 Found::* PlaceOf(u32 product) {
    const ConstStore & sold = ConstStoreGet(product);
    if (sold.extras == STORE_TRAVELLER_GOODS) return &Found::things;
    if (sold.chapters || sold.extras) return &Found::teachable;
    if (sold.layout || product == PRODUCT_ALL_SKILLS || product == PRODUCT_ALL_UPGRADES)
        return &Found::unlocked;
    for (const u32 service : {PRODUCT_CHARACTER_SLOT, PRODUCT_NAME_CHANGE, PRODUCT_MAKEOVER,
                              PRODUCT_NAME_CHANGE_AND_MAKEOVER, PRODUCT_MERCENARY, PRODUCT_FULL_MAKEOVER,
                              PRODUCT_STORAGE_PANE, PRODUCT_THREE_STORAGE_PANES, PRODUCT_ALL_STORAGE_PANES})
        if (product == service) return &Found::services;
    return &Found::things;
}

}  // namespace

TEST(ShopServer, ProductsAreDelivered) {
    constexpr u32 REGION = 1;
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    TestClient buyer(peer, MSG_PROTOCOL_LOGIN);
    ASSERT_EQ(buyer.Login("trial").result, NET_SUCCESS);
    const auto look = [&](bool isNew) {
        Found found;
        peer.Run([&] {
            PeerAccount & account = *peer.Accounts().Find("trial@sandbox.invalid");
            if (isNew) {
                account.ownedChapters = account.ownedExtras = 0;
                account.features.clear();
                account.characters.clear();
                account.AddCharacter(u"Tilly Ferrow", 1);
                account.saveData = {{"pays", "1"}};
            }
            found = Look(peer, account);
        });
        return found;
    };
    const std::map<u32, u32> everybodys = PeerAccount().GetFeatures();
    u32 bought = 0;
    for (u32 product = 0; product < STORE_ENTRIES; ++product) {
        const ConstStore & sold = ConstStoreGet(product);
        if (!sold.isForSale || (sold.region && sold.region != REGION) || everybodys.contains(sold.feature))
            continue;
        const Found before = look(true);
        ShopPurchaseRequest request = {.codes = {1, {sold.code}}, .counts = {1, {1}}};
        buyer.Encrypt("1234567890123456:123", &request.card);
        ASSERT_EQ(buyer.Request<ShopPurchaseMsg<ShopPurchaseRequest::ID>>(request).result, 0u) << product;
        const Found after = look(false);
        EXPECT_GT(after.*PlaceOf(product), before.*PlaceOf(product)) << "product " << product;
        ++bought;
    }
    EXPECT_GT(bought, 50u);
}

TEST(ShopServer, HeadgearHidesHair) {
    constexpr u32 DIVERS_HELMET = GAME_ITEM_SHOP_CLOTHES + 5, FALCONERS_HOOD = GAME_ITEM_SHOP_CLOTHES + 12;
    for (const u32 def : {DIVERS_HELMET, FALCONERS_HOOD})
        EXPECT_TRUE(ConstCompositeGet(GameItemComposite(def)).hidesHair) << def;
}
