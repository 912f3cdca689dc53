// url.h - the web pages that the program can open.
//
// Every page has an id; its address is built for the current web language, on one of the sites of
// base/rtl/product.h.
//
// Of addresses, only http and https ones are ever opened: an address may come from a message of another player.
#pragma once
#include "host/types.h"

constexpr u32 URL_ID_NONE = 0;
constexpr u32 URL_ID_WIKI_SEARCH = 20;
constexpr u32 URL_ID_COUNT = 52;
constexpr u32 URL_CHARS = 256;  // enough for every page without a name of the caller's

constexpr i32 LANGUAGE_INVALID = -1;  // until it is set
i32 UrlSetLanguage(i32 language);     // 0 to 10, others become 0; gives what it was given

// The address of a page; cut when it does not fit. Only wiki pages (ids 3, 5, 19, 20) use a page name,
// which is encoded already.
void UrlGetPage(u32 urlId, const char * pageName, u32 chars, char * buffer);
void UrlGet(u32 urlId, u32 chars, char * buffer);
// The wiki's search for a text, of which letters that do not fit are left out.
void UrlSearch(const char16_t * searchText, u32 chars, char * buffer);
constexpr u32 UrlSearchChars(u32 textChars) {
    return URL_CHARS + 9 * textChars;
}  // enough for any text of that length

// Encodes a UTF-8 text for the part of an address behind '?'. What does not fit is left out, never cut
// within a letter.
char * UrlEncode(char * buffer, const char * text, u32 chars);
u32 UrlEncodedSize(const char * text);  // enough for it

// Shows a page in the user's browser. False, and a line in the log, when that is not possible.
bool UrlOpen(u32 urlId);
bool UrlOpenString(const char * url);
bool UrlOpenStringW(const char16_t * url);

// The same for a file that the program wrote itself, such as the log of the network diagnostics. Never for a
// name that came from outside: the desktop decides what opening it does.
bool UrlOpenOwnFile(const char16_t * path);
