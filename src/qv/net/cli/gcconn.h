// gcconn.h - what the files of this folder tell each other.
//
//     gc.cpp       start and end, and the events of both connections
//     gctrans.cpp  the login connection, and the requests that go through it
//     gclogin.cpp  the session and the account
//     gcchar.cpp   the account's characters
//     gcgame.cpp   the game connection
//     gcshop.cpp   the shop
#pragma once
#include "net/msg/msgconn.h"
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gctrans.h"

constexpr u32 GC_PATIENCE_MS = 30000;        // for a server that says nothing,
constexpr u32 GC_BANK_PATIENCE_MS = 120000;  // and for one that waits for a bank

// The time in which a server could have been heard: a frame that takes long, on a slow machine, is no fault of his.
u32 GcGetListenedMs();
bool GcIsSilent(u32 sinceMs, u32 patienceMs = GC_PATIENCE_MS);  // of this clock

MsgConnPostProc GcGetPostProc();  // for MsgConnOpen

// Names end up in coded texts, which control codes would break: these, and half characters, become "#".
void GcCleanName(char16_t * name);

// --- the login connection

void GcLoginSetServer(const char16_t * host, const NetAddr & addr);  // host: empty for the address
void GcLoginConnect();
bool GcLoginIsOpen();  // it stands, or is being made
bool GcLoginOwns(const MsgConn * conn);
void GcLoginOnConn(u32 code);  // something has happened to it
void GcLoginOnTimer();
void GcLoginRenew();           // the machine has slept: nobody knows whether the line still stands
void GcLoginDrop(u32 result);  // ends it, and with this result what was asked
void GcLoginClose();

void GcTransactionsRun();                   // sends what can be sent
void GcTransactionsEnd(u32 result);         // all of them
void GcTransactionsEndSession(u32 result);  // those that need one
// All but those that save something, with the session that they need.
void GcTransactionsKeepSaving(u32 result);
void GcTransactionsAwaitPerson(bool on);  // the login waits for the player: it has all the time
bool GcTransactionsAreSaving();

// --- the session

enum GcSession : u32 {
    GC_SESSION_NONE,
    GC_SESSION_ASKED,
    GC_SESSION_STANDS,   // on this connection
    GC_SESSION_EXPIRED,  // nothing resumes it: the player must log in again
};
void GcSessionRegister();
GcSession GcSessionGet();
bool GcSessionCanResume();
bool GcSessionResume();   // false: there is none that could be
void GcSessionOnAsked();  // for a login
void GcSessionOnConnLost();
bool GcSessionIsLeaving();             // he has logged out, and what must be saved is on its way
void GcSessionOnSaved();               // nothing waits any more that the server must keep
void GcSessionOnUnsaved(u32 message);  // what it was to save must be sent once more

// --- characters

void GcCharactersRegister();
void GcCharactersExpect();  // a login has been asked for: its characters come first
void GcCharactersAccept(const char16_t * current, bool isSameAccount);
void GcCharactersClear();
void GcForgetRenamesUsed();  // the account's number of them is told without those
const CharacterSummary * GcCharacterFind(const char16_t * name);  // null: the current one
void GcFriendsChanged();

// --- the game connection

void GcGameRegister();
bool GcGameOwns(const MsgConn * conn);
void GcGameOnConn(u32 code);
void GcGameOnTimer();
void GcGameClose();
