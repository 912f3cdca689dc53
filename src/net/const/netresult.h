// netresult.h - how a request to the servers has ended.
//
// Servers send these numbers, events carry them, and error dialogs show them to the player, who may ask the
// support about them: a number keeps its meaning for ever. Those without a name here have only a text.
#pragma once
#include "host/types.h"

enum NetResult : u32 {
    NET_SUCCESS = 0,
    NET_CANCELLED = 1,                 // by the player: nothing is shown
    NET_NO_CONNECTION = 5,             // no connection, or no answer
    NET_CONNECTION_LOST = 7,           // while the request was under way, or in the game
    NET_WRONG_TERRITORY = 8,           //
    NET_CLIENT_OUTDATED = 9,           // of the game: this program is too old
    NET_WRONG_PASSWORD = 11,           // or no such account
    NET_SESSION_EXPIRED = 14,          // asks for the password again
    NET_DESTINATION_UNAVAILABLE = 19,  // where he wants to go: it is full, or there is none
    NET_EMAIL_TAKEN = 22,              // an account has this e-mail address
    NET_NAME_REFUSED = 25,             // of a character
    NET_NAME_INCOMPLETE = 27,          // also of an e-mail address
    NET_NAME_BAD_CHARACTER = 28,       //
    NET_NAME_TAKEN = 29,
    NET_NAME_TOO_LONG = 30,
    NET_NAME_RESERVED = 31,
    NET_TRAVEL_NOT_ALLOWED = 33,  // to go there
    NET_WRONG_CODE = 42,          // the security code, or the answer from the matrix card
    NET_SUSPENDED = 45,
    NET_RECONNECT_EXPIRED = 47,          // his place in the game is not kept any more
    NET_PASSWORD_RESET_ON_WEB = 84,      // the password is reset on a web page
    NET_NO_GUILD_HALL = 95,              // the guild has none, or not any more
    NET_ACCOUNT_IN_USE = 104,            // the account: asks whether that session shall end, and tries again
    NET_LOGGED_IN_ELSEWHERE = 105,       // somebody else has logged in, and plays on in his place
    NET_NO_ACCESS = 106,                 // these two open the account's page: he owns no part of the game,
    NET_RENAME_REQUIRED = 107,           // the character must take a new name before it plays
    NET_NO_CAMPAIGN = 116,               // or not this one
    NET_TEXT_REFUSED = 138,              // a chat text with characters that not everybody can read
    NET_GAME_SERVER_TIMEOUT = 187,       // by the game that he goes to: offers to try again
    NET_WRONG_SECURITY_CHARACTER = 247,  // the security character's name
    NET_NO_SERVER_KEY = 248,             // the program does not know its servers' key, and talks to none
    NET_DISK_FULL = 250,                 // this machine's own: what a place consists of cannot be stored
};
