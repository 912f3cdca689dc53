#include "sandbox/peer/game/gamerefusal.h"
#include "qv/comm/comm.h"
#include "sandbox/peer/game/peergame.h"

void GameSendRefusal(GamePlayer & player, GameRefusal reason, const CodedChar * heroName) {
    constexpr u32 FIRST_REFUSAL_TEXT = 27309;  // texts, in the order of GameRefusal
    constexpr TextId TEXT_SAYS{1864};          // %str1%: %str2%
    if (reason <= REFUSED_SILENTLY) return;
    const CodedChar * const text = TextEncode(TextId{FIRST_REFUSAL_TEXT + reason});
    GameSendNotice(player, CHAT_ERROR,
                   heroName ? TextEncode(TEXT_SAYS, {{TEXT_CODED1, heroName}, {TEXT_CODED2, text}}) : text);
}
