// Townspeople: greetings, services and quests.
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chcliservice.h"
#include "sandbox/peer/game/merchant/gamevendor.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include "tests/sandbox/peer/testplayer.h"

namespace {

// Talks to townspeople in a running PeerGame and checks what the client gets back: speech,
// dialogue text, answer buttons and service offers. GetReaction runs an action under four nested
// collectors and condenses their messages into a Reaction. The first test adds three townspeople
// of its own and steps through their conversations, where an answer counts the buttons of the
// dialogue opened last, so talks and answers must keep their order. The second test visits a list
// of towns and needs some text from whoever is found there.
struct Reaction {
    std::u16string speech, dialogText;
    std::vector<u32> answerKinds;  // DialogKind
    std::vector<u32> services;     // CharService
};
// The innermost collector runs the action and each outer one takes the collector inside it as its
// own action. All four therefore watch the same run, which matters because repeating an answer or
// a greeting could change the conversation.
template <class Action>
Reaction GetReaction(PeerGame & game, TestPlayer & client, const Action & action) {
    Reaction reaction;
    std::vector<ChatAgentMsg> speeches;
    std::vector<DialogMsg> dialogs;
    std::vector<DialogButtonMsg> buttons;
    // The range is evaluated before the first pass, so the three lists are filled even when no
    // service is offered and the loop body never runs.
    for (const ServiceOfferMsg & offer : CollectMessages<ServiceOfferMsg>(game, client, [&] {
             buttons = CollectMessages<DialogButtonMsg>(game, client, [&] {
                 dialogs = CollectMessages<DialogMsg>(
                     game, client, [&] { speeches = CollectMessages<ChatAgentMsg>(game, client, action); });
             });
         }))
        reaction.services.push_back(offer.service);
    // Of several messages the last one counts. A text stays empty when none came, and the tests
    // read that as silence.
    if (!speeches.empty()) reaction.speech = speeches.back().text;
    if (!dialogs.empty()) reaction.dialogText = dialogs.back().text;
    // The order of arrival is kept because answers are numbered by it, starting at 1.
    for (const DialogButtonMsg & button : buttons) reaction.answerKinds.push_back(button.kind);
    return reaction;
}

bool Contains(const std::u16string & text, const std::u16string & part) {
    return text.find(part) != text.npos;
}

}  // namespace

TEST(ServerPeople, NpcCombinesConversationServicesAndQuests) {
    // Static storage keeps these addresses fixed; talkTo recognises an agent by the address of its
    // townsperson.
    static constexpr GameTownsperson MERCHANT = {.town = AMBER_STAIR,
                                                 .position = {40, -80, 90},
                                                 .npcClass = CLASS_TOWNSMAN,
                                                 .name = u"Tam Orrel",
                                                 .service = &NPC_SELLS_GOODS,
                                                 .greeting = u"Rope?"},
                                     TEACHER = {.town = AMBER_STAIR,
                                                .position = PLACE_WELL,
                                                .npcClass = CLASS_TOWNSWOMAN,
                                                .name = u"Lio Marsh",
                                                .service = &NPC_TRADES_DYES,
                                                .service2 = &NPC_TEACHES_SKILLS,
                                                .greeting = u"Red?",
                                                .kind = DIALOG_TRAVEL,
                                                .question = u"Where to?",
                                                .reply = u"Up."},
                                     QUEST_GIVER = {.town = AMBER_STAIR,
                                                    .position = PLACE_FERRY,
                                                    .npcClass = CLASS_TOWNSWOMAN,
                                                    .name = u"Warden Rasco",  // has a quest
                                                    .service = &NPC_SELLS_GOODS,
                                                    .greeting = u"Lamps?"};
    using Kinds = std::vector<u32>;
    const Kinds goods = {SERVICE_BUY, SERVICE_SELL}, dyes = {SERVICE_TRADE_BUY, SERVICE_TRADE_SELL};
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", AMBER_STAIR);
    // Pass the very object that was added, since a copy would match no agent and give an empty
    // Reaction. The return leaves the loop as soon as the conversation has begun.
    const auto talkTo = [&](const GameTownsperson & townsperson) {
        return GetReaction(game, client, [&] {
            for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
                if (agent.townsperson == &townsperson) return GameBeginConversation(client.player, agent);
        });
    };
    const auto answer = [&](u32 number) {
        return GetReaction(game, client, [&] { client.Send(DialogAnswer{.answer = number}); });
    };
    game.Run([&] {
        for (const GameTownsperson * townsperson : {&MERCHANT, &TEACHER, &QUEST_GIVER})
            GameAddTownsperson(*client.player.instance, *townsperson);
    });

    const Reaction shop = talkTo(MERCHANT);
    EXPECT_TRUE(Contains(shop.speech, u"Rope?"));
    // A single service without a question or quest is offered at once, and the greeting is spoken.
    EXPECT_EQ(shop.services, goods) << "opens without a dialogue";
    EXPECT_TRUE(shop.answerKinds.empty());

    const Reaction choice = talkTo(TEACHER);
    EXPECT_TRUE(Contains(choice.dialogText, u"Red?"));
    // Two services and a question need a choice, so the greeting moves into the dialogue and no
    // service opens yet. Answer 1 is the shop, 2 the skills, 3 the travel question.
    EXPECT_EQ(choice.answerKinds, (Kinds{DIALOG_SHOP, DIALOG_SKILLS, DIALOG_TRAVEL, DIALOG_BYE}));
    EXPECT_TRUE(choice.services.empty());
    EXPECT_EQ(answer(1).services, dyes);
    // Each answer gets a newly opened dialogue, so its number refers to the full list of buttons.
    talkTo(TEACHER);
    EXPECT_EQ(answer(2).services, Kinds{SERVICE_LEARN_SKILL});
    talkTo(TEACHER);
    EXPECT_TRUE(Contains(answer(3).dialogText, u"Up."));

    EXPECT_EQ(talkTo(QUEST_GIVER).answerKinds, (Kinds{DIALOG_QUEST, DIALOG_SHOP, DIALOG_BYE}));
    // The quest takes the first place here, which moves the shop from 1 to 2.
    EXPECT_EQ(answer(2).services, goods);
    talkTo(QUEST_GIVER);
    answer(1);
    // The commas on both sides match the whole entry 5 and not, say, 52.
    EXPECT_TRUE(client.character.saveData["quests"].starts_with(",5,")) << "active quest";
    EXPECT_EQ(talkTo(QUEST_GIVER).answerKinds, (Kinds{DIALOG_SHOP, DIALOG_BYE})) << "repeats the task";
    // With the quest accepted its button is gone, so the shop is answer 1 again. This answers the
    // dialogue opened in the line above.
    EXPECT_EQ(answer(1).services, goods);
}

TEST(ServerPeople, EveryoneInTownsAnswers) {
    PeerGame game;
    for (const u32 town : {HOLLOW_QUAY, AMBER_STAIR, CURLEW_SOUND, HERON_WEIR, GAME_BREAKWATER_OUTPOST,
                           HIGH_TARN, TIDETURN_YARD, GAME_REEDGATE_CAMP}) {
        TestPlayer client(game, u"Maren Tal", town);
        EXPECT_TRUE(GameFindProvider(*client.player.instance, NPC_STORES_ITEMS)) << town;
        for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents) {
            if (!agent.townsperson) continue;
            const Reaction reaction =
                GetReaction(game, client, [&] { GameBeginConversation(client.player, agent); });
            // Either text is enough, because a greeting is spoken when a service opens directly
            // but shown in the dialogue when there is a choice.
            EXPECT_FALSE(reaction.speech.empty() && reaction.dialogText.empty())
                << GameToUtf8(agent.name.c_str());
        }
    }
}
