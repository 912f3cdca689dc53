// url.h - opens web pages in the browser.
//
// Each page has an id. Its address depends on the selected web language, and is on one of the sites in
// base/rtl/product.h.
//
// Only http and https addresses are opened, since an address may come from another player's message.
#pragma once
#include "host/types.h"

constexpr u32 URL_ID_NONE = 0;
constexpr u32 URL_ID_WIKI_SEARCH = 20;
constexpr u32 URL_ID_COUNT = 52;
constexpr u32 URL_CHARS = 256;  // enough for all pages, unless the caller passes a page name

constexpr i32 LANGUAGE_INVALID = -1;  // value until UrlSetLanguage is called
i32 UrlSetLanguage(i32 language);     // 0 to 10; other values select 0. Returns its argument

// Returns the address of a page, cut off if it does not fit. Only wiki pages (ids 3, 5, 19, 20) use pageName, which
// must already be URL-encoded.
void UrlGetPage(u32 urlId, const char * pageName, u32 chars, char * buffer);
void UrlGet(u32 urlId, u32 chars, char * buffer);
// Returns the address of a wiki search. Characters that do not fit are left out.
void UrlSearch(const char16_t * searchText, u32 chars, char * buffer);
// Returns the buffer size that is enough for any search text of this length.
constexpr u32 UrlSearchChars(u32 textChars) { return URL_CHARS + 9 * textChars; }

// Encodes UTF-8 text for the query part of an address. Characters that do not fit are left out completely.
char * UrlEncode(char * buffer, const char * text, u32 chars);
u32 UrlEncodedSize(const char * text);  // the buffer size that UrlEncode needs for this text

// Open a page in the user's browser. False: that failed, and was logged.
bool UrlOpen(u32 urlId);
bool UrlOpenString(const char * url);
bool UrlOpenStringW(const char16_t * url);

// Opens a file that the program itself has written, such as the log of the network diagnostics. Do not pass names
// from outside, because the desktop may execute the file.
bool UrlOpenOwnFile(const char16_t * path);
