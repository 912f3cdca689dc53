// gcconn.h - internal interfaces between the files of this folder.
//
//     gc.cpp       start and end, and the events of both connections
//     gctrans.cpp  the login connection, and the requests that are sent over it
//     gclogin.cpp  the session and the account
//     gcchar.cpp   the characters of the account
//     gcgame.cpp   the game connection
//     gcshop.cpp   the store
#pragma once
#include "net/msg/msgconn.h"
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gctrans.h"

constexpr u32 GC_TIMEOUT_MS = 30000;        // for a server's reply
constexpr u32 GC_BANK_TIMEOUT_MS = 120000;  // for the reply of a server that waits for a bank

// A clock in milliseconds for the timeouts of servers. Long frames on slow machines count little, because no reply
// could be handled meanwhile.
u32 GcGetClockMs();
bool GcHasTimedOut(u32 sinceMs, u32 timeoutMs = GC_TIMEOUT_MS);  // sinceMs: time of this clock

MsgConnPostProc GcGetPostProc();  // for MsgConnOpen

// Replaces control characters and half surrogate pairs by "#": they would break the coded texts that names are
// inserted in.
void GcCleanName(char16_t * name);

// --- the login connection

void GcLoginSetServer(const char16_t * host, const NetAddr & addr);  // host: empty to use addr
void GcLoginConnect();
bool GcLoginIsOpen();  // connected or connecting
bool GcIsLoginConn(const MsgConn * conn);
void GcLoginOnConnEvent(u32 code);  // handles an event of the connection
void GcLoginOnTimer();
void GcLoginReconnect();                 // after standby: the connection may be dead
void GcLoginDropConnection(u32 result);  // closes the connection, and ends its open requests with this result
void GcLoginClose();

void GcTransactionsRun();                              // sends all requests that can be sent now
void GcTransactionsFinishAll(u32 result);              // ends all requests
void GcTransactionsFinishSessionRequests(u32 result);  // ends the unsent requests that need a session
// Ends all requests except those that save data and the login that these need.
void GcTransactionsFinishAllButSaving(u32 result);
// While the login waits for the player, no request times out.
void GcTransactionsSetAwaitingPlayer(bool isAwaiting);
bool GcTransactionsAreSaving();

// --- the session

enum GcSession : u32 {
    GC_SESSION_NONE,
    GC_SESSION_PENDING,
    GC_SESSION_ACTIVE,   // on the current connection
    GC_SESSION_EXPIRED,  // cannot be resumed: the player must log in again
};
void GcSessionRegisterMessages();
GcSession GcSessionGet();
bool GcSessionCanResume();
bool GcSessionResume();       // false: there is no session to resume
void GcSessionOnLoginSent();  // a login request was sent
void GcSessionOnConnLost();
bool GcSessionIsLoggingOut();          // the player has logged out, but data is still being saved
void GcSessionOnSaved();               // all data is saved
void GcSessionOnUnsaved(u32 message);  // message: number of a request that could not save its data

// --- characters

void GcCharactersRegisterMessages();
void GcCharactersOnLoginSent();  // before a login: the server sends the characters before the reply
void GcCharactersOnLoggedIn(const char16_t * currentName, bool isSameAccount);
void GcCharactersClear();
void GcResetRenamesUsed();  // the server has sent a new number of renames, which excludes the used ones
const CharacterSummary * GcCharacterFind(const char16_t * name);  // name null: the current character
void GcPostFriendsAvailable();

// --- the game connection

void GcGameRegisterMessages();
bool GcIsGameConn(const MsgConn * conn);
void GcGameOnConnEvent(u32 code);
void GcGameOnTimer();
void GcGameClose();
