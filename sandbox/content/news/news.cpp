// What is announced to everybody who comes to the login screen.
#include "sandbox/builder/content.h"

void ContentMake() {
    constexpr u32 NEWS_FILE = 10;
    ContentWrite(NEWS_FILE, ContentSource("news.ini"));
}
