// Makes characters: dresses the figure as the player asks, and gives the account a new character in the end.
#include "qv/state/msg/msclicreate.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"
#include <algorithm>

namespace {

struct Figure {
    static constexpr Topic TOPIC = TOPIC_MSCLICREATE;

    u32 chapter = 1;
    u32 lastItem = 0;
    u32 colors[ITEM_EQUIP_SLOTS] = {};
    ItemMsg worn[ITEM_EQUIP_SLOTS] = {};  // item 0: nothing
};
constexpr u32 AGENT = 1, INVENTORY = 1, FIRST_MAP = 5, NO_PLACE_LEFT = 17;  // a NetResult

}  // namespace

static void Wear(GamePlayer & player, u32 composite) {
    Figure & figure = player.states.Get<Figure>();
    const u32 slot = ConstCompositeGet(composite).slot;
    if (slot >= ITEM_EQUIP_SLOTS) return;
    const u32 def = GameFindItemDef(composite);
    ItemMsg & item = figure.worn[slot];
    item = {.item = ++figure.lastItem,
            .file = composite,
            .type = GameItemType(def),
            .material = CPS_MATERIAL_DEFAULT,
            .color = figure.colors[slot],
            .flags = ITEM_COMPOSITE | ITEM_DYEABLE | (GameItemFlags(def) & ITEM_NO_DYE),
            .quantity = 1,
            .profession = CHAR_PROFESSIONS,
            .formula = ITEM_NO_FORMULA,
            .element = ITEM_ELEMENTS,
            .usage = ITEM_USAGES,
            .target = ITEM_TYPES};
    player.Send(item);
    player.Send(ItemEquippedMsg{.inventory = INVENTORY, .item = item.item, .slot = slot, .isActive = 1});
}

static void OnProfession(GamePlayer & player, const CreateSetProfession & ask) {
    if (!ask.profession || ask.profession >= CHAR_PROFESSIONS || ask.campaign >= CHAPTERS) return;
    Figure & figure = player.states.Get<Figure>();
    figure.chapter = ask.campaign ? ask.campaign : 1;
    for (ItemMsg & item : figure.worn) {
        if (item.item) player.Send(ItemRemovedMsg{.item = item.item});
        item = {};
    }
    for (u32 i = 0; i < STARTERS; ++i) {
        u32 color;
        const u32 composite =
            ConstItemGetStarter(figure.chapter, ask.profession, static_cast<ConstStarterType>(i), &color);
        if (composite) Wear(player, composite);
    }
    player.Send(CreateProfessionMsg{.profession = ask.profession});
}

static void OnColor(GamePlayer & player, const CreateSetColor & ask) {
    Figure & figure = player.states.Get<Figure>();
    if (ask.slot >= ITEM_EQUIP_SLOTS || ask.color >= ITEM_COLORS) return;
    figure.colors[ask.slot] = ask.color;
    ItemMsg & item = figure.worn[ask.slot];
    item.color = ask.color;
    if (item.item) player.Send(item);
}

// As his client counts them.
static bool HasPlace(const PeerAccount & account) {
    constexpr u32 FIRST = 2, MORE = 1;  // a feature of the account
    return std::ranges::count(account.characters, 0u, &PeerCharacter::deletion) <
           i64{GameCountFeature(account, MORE)} + FIRST;
}

static void OnCreate(GamePlayer & player, const CreateCharacter & ask) {
    const Figure & figure = player.states.Get<Figure>();
    char16_t name[CHARACTER_NAME_CHARS];
    GameCopyText(name, ask.name);
    PeerRemoveDeletedCharacters(*player.peer,
                                *player.account);  // else he could delete one and make the next for ever
    const u32 fault = player.refusal              ? player.refusal
                      : HasPlace(*player.account) ? PeerCheckName(*player.peer, name)
                                                  : NO_PLACE_LEFT;
    if (fault) return player.Send(CreateRefusedMsg{.error = fault});
    PeerReplaceReusedName(*player.peer, *player.account, name);
    PeerCharacter & made = player.account->AddCharacter(name, ask.appearance, figure.colors, figure.chapter,
                                                        player.account->newcomer.isPvp);
    for (const u32 color : figure.colors) made.saveData["dyes"] += static_cast<char>('a' + color);
    player.peer->Accounts().Changed();
    player.peer->SendNewCharacter(*player.account, made);
    CreateDoneMsg tell = {.key = made.key, .map = FIRST_MAP};
    GameCopyText(tell.name, name);
    tell.summary.count = static_cast<u32>(made.summary.size());
    std::copy(made.summary.begin(), made.summary.end(), tell.summary.items);
    player.Send(tell);
}

static void OnEnter(GamePlayer & player) {
    player.Send(InventoryMsg{.inventory = INVENTORY, .isPlayer = 1});
    player.Send(CreateReadyMsg{.agent = AGENT});
}

static const GameHandler HANDLERS[] = {GameHandles<OnProfession>(), GameHandles<OnColor>(),
                                       GameHandles<OnCreate>()};
const PeerTopic PEER_MSCLICREATE = {.handlers = HANDLERS, .onEnter = OnEnter};
