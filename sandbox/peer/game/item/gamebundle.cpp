// Bundles: one lies beside the road of each explorable area. Players carry it in both arms, instead of their weapons.
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/item/gameitems.h"

static void SendBundleItem(GamePlayer & viewer, u32 itemId) {
    constexpr u32 BUNDLE_COMPOSITE = 106;
    constexpr TextId TEXT_BUNDLE_OF_REEDS{26021};
    ItemMsg msg = GameMakeItemMsg(itemId, BUNDLE_COMPOSITE, ITEM_TYPE_BUNDLE, ITEM_COMPOSITE);
    GameCopyText(msg.name, TextEncode(TEXT_BUNDLE_OF_REEDS));
    viewer.Send(msg);
}

void GameSendBundle(GamePlayer & viewer, const GameAgent & carrier) {
    if (!carrier.bundleItemId) return;
    SendBundleItem(viewer, carrier.bundleItemId);
    viewer.Send(CharEquippedMsg{.agent = carrier.id, .slot = EQUIP_MAIN_HAND, .item = carrier.bundleItemId});
    viewer.Send(CharBundleMsg{.agent = carrier.id, .item = carrier.bundleItemId});
}

static void PickUpBundle(GamePlayer & player, GameAgent & bundle) {
    const u32 bundleItemId = bundle.ownerData;
    player.instance->Broadcast(ItemPickedUpMsg{.agent = bundle.id, .pickerAgent = player.agentId});
    GameRemoveAgent(*player.instance, bundle.id);
    GameFindPlayerAgent(player)->bundleItemId = bundleItemId;
    GameRefreshOutfit(player);
    GameSendSystemText(player, "You cannot use weapons while you are carrying the bundle.");
}

void GamePlaceBundle(GameInstance & instance, const Coord2f & position) {
    GameAgent bundle;
    bundle.type = GAME_AGENT_ITEM;
    bundle.ownerData = GameNewItemId();
    bundle.initialPosition = bundle.spawnPoint = position;
    bundle.onBeforeSend = [](GamePlayer & viewer, GameAgent & self) {
        SendBundleItem(viewer, self.ownerData);
        viewer.Send(ItemOnGroundMsg{.agent = self.id});
    };
    bundle.onPickUp = PickUpBundle;
    GameAddAgent(instance, bundle);
}

void GameDropBundle(GamePlayer & player) {
    GameAgent * const carrier = GameFindPlayerAgent(player);
    if (!carrier || !std::exchange(carrier->bundleItemId, 0)) return;
    player.instance->Broadcast(CharBundleMsg{.agent = carrier->id});
    GamePlaceBundle(*player.instance, GameGetPosition(*player.instance, *carrier));
    GameRefreshOutfit(player);
}
