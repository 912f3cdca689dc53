#include "qv/const/constkey.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmwindows.h"

void ChatBindWindows() {}

bool GmChatIsCallKeyDown() { return !MissionCliIsObserver() && GmIsActionHeld(CONST_KEY_CALL); }
