#include "sandbox/builder/joined/joined.h"

void JoinedStringsWrite(const JoinedTexts (&)[std::size(JOINED_LANGUAGES)]) {}
