// Two players meet in the town: they talk, trade, go out together, and one joins the other's guild.
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimove.h"
#include "qv/const/constkey.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/controls/gmhud.h"
#include "testlib/player/town.h"
#include <cmath>

static void Say(Player & player, const std::string & line) {
    player.Key(OS_KEY_ENTER);
    player.Type(line);
    player.Key(OS_KEY_ENTER);
}
static void Hear(Player & player, const std::string & line) {
    player.Until([&] { return player.Sees(line); });
}
static void Meet(Player & player, const char16_t * name) {  // he hears what is said from now on
    player.Until([=] {
        const PlayerId other = CharCliPlayerFindByName(name);
        return other && AvValidate(CharCliPlayerGetAgent(other));
    });
}

static f32 HowFar(const char16_t * name) {
    const Coord3f own = AvGetPosition(CharCliPlayerGetAgent(MissionCliGetPlayerId()));
    const Coord3f other = AvGetPosition(CharCliPlayerGetAgent(CharCliPlayerFindByName(name)));
    return std::hypot(other.x - own.x, other.y - own.y);
}

static u32 RankOf(const std::u16string & name) {  // in the guild, while he is there; 0: he is not
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (member->characterName == name && member->status == FRIEND_ONLINE) return member->rank;
    return 0;
}

static void Deal(Player & player) {
    player.Click("Submit");
    player.Until([&] { return FrameIsEnabled(player.Find("Accept")); });  // he has looked at what he gets
    player.Click("Accept");
    player.Until([&] { return !player.Find("CartPlayer"); });
}

// The one who comes to the other's town.
static void Visit(Player & player) {
    EnterTown(player, "friend");
    Meet(player, u"Sorrel Vane");
    Hear(player, "Who comes from the hills?");
    Say(player, "I do.");
    player.Click("Trade");
    const u32 gold = ItemCliGetGold();
    Deal(player);
    player.Until([=] { return ItemCliGetGold() == gold + 7; });

    player.Click("Party/Sorrel Vane");  // strangers invite her, too
    player.Wait(600);
    player.Click("Accept");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Until([] { return MissionCliGetMapId() == WILDS; });
    Arrive(player);
    Meet(player, u"Sorrel Vane");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    Hold(player, 'W', 4000);
    Say(player, "#It is quiet here.");
    Hear(player, "Too quiet. Let us go home.");
    GoTo(player, TOWN);

    player.Key(GmKeyOf(CONST_KEY_OPEN_GUILD));
    player.Until([&] { return player.Sees("Sorrel Vane"); });  // who invites him
    player.Click("Accept");
    player.Until([] { return GuildCliGetPlayerGuildId() != 0; });
    player.Key(GmKeyOf(CONST_KEY_OPEN_GUILD));
    Meet(player, u"Sorrel Vane");
    Say(player, "@Good evening, lamplighters.");
    player.Picture("two_guild");
    Hear(player, "Come in, there is soup.");
}

TEST(Journey, TwoPlayersMeet) {
    Guest guest(Visit);
    Player player({.guest = &guest});
    EnterTown(player);
    Meet(player, u"Ilsa Wend");
    Say(player, "Who comes from the hills?");
    Hear(player, "I do.");

    AvSelectSetTarget(CharCliPlayerGetAgent(CharCliPlayerFindByName(u"Ilsa Wend")));
    GmAgentAct(GM_ACTION_TRADE, AvSelectGetTarget());
    player.Await("GoldEditPlayer");
    player.Type("GoldEditPlayer", "7");
    Deal(player);

    player.Type("Party/EdtInvite", "ilsa wend");
    player.Click("Party/BtnInvite");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    CharCliGoToPoint({60, 2000});  // through the gate, all together
    player.Until([] { return MissionCliGetMapId() == WILDS; });
    Arrive(player);
    Hear(player, "It is quiet here.");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Key(GmKeyOf(CONST_KEY_OPEN_INVENTORY));  // it is open since the deal
    player.Until([] { return HowFar(u"Ilsa Wend") > 500; });
    player.Wait(500);
    player.Picture("two_wilds");  // she has a bar, and a dot on the map
    Say(player, "#Too quiet. Let us go home.");
    GoTo(player, TOWN);
    Meet(player, u"Ilsa Wend");
    EXPECT_TRUE(GuildCliAsk(GUILD_INVITE_AS_MEMBER, 1, u"ilsa wend"));
    player.Until([] { return RankOf(u"Ilsa Wend") == GUILD_INVITED; });  // as she is called, and there
    Hear(player, "Good evening, lamplighters.");
    EXPECT_EQ(RankOf(u"Ilsa Wend"), u32{GUILD_MEMBER});
    Say(player, "@Come in, there is soup.");
    guest.Await(player);
}
