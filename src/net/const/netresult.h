// netresult.h - result codes of requests to the servers.
//
// Servers send these numbers, events contain them, and error dialogs show them to players, who may quote them to the
// support. So the meaning of a number never changes. Codes without a name here only have an error text.
#pragma once
#include "host/types.h"

enum NetResult : u32 {
    NET_SUCCESS = 0,
    NET_CANCELLED = 1,        // cancelled by the player: no error is shown
    NET_NO_CONNECTION = 5,    // cannot connect, or the server does not respond
    NET_CONNECTION_LOST = 7,  // connection lost during the request, or in the game
    NET_WRONG_TERRITORY = 8,
    NET_CLIENT_OUTDATED = 9,           // this version of the game is too old
    NET_WRONG_PASSWORD = 11,           // wrong password, or no such account
    NET_SESSION_EXPIRED = 14,          // the player must enter the password again
    NET_DESTINATION_UNAVAILABLE = 19,  // the destination is full or does not exist
    NET_EMAIL_TAKEN = 22,              // another account has this e-mail address
    NET_NAME_REFUSED = 25,             // character name is not allowed
    NET_NAME_INCOMPLETE = 27,          // incomplete name or e-mail address
    NET_NAME_BAD_CHARACTER = 28,
    NET_NAME_TAKEN = 29,
    NET_NAME_TOO_LONG = 30,
    NET_NAME_RESERVED = 31,
    NET_TRAVEL_NOT_ALLOWED = 33,  // the player has no access to the destination
    NET_WRONG_CODE = 42,          // wrong security code or matrix card answer
    NET_SUSPENDED = 45,
    NET_PASSWORD_RESET_ON_WEB = 84,  // the password can only be reset on a web page
    NET_NO_GUILD_HALL = 95,          // the guild has no guild hall
    NET_ACCOUNT_IN_USE = 104,        // the account is logged in elsewhere: the player may end that session
    NET_LOGGED_IN_ELSEWHERE = 105,   // another login has taken over the session
    NET_NO_ACCESS = 106,             // the account owns no campaign; opens the account page
    NET_RENAME_REQUIRED = 107,       // the character must be renamed before it can be played
    NET_NO_CAMPAIGN = 116,           // the account does not own this campaign; opens the account page
    NET_TEXT_REFUSED = 138,          // the chat text has characters that other players cannot read
    NET_RECONNECT_EXPIRED = 186,     // the server has given up the player's place in the game
    NET_GAME_SERVER_TIMEOUT = 187,   // the destination's game server does not respond; the player may retry
    NET_WRONG_SECURITY_CHARACTER = 247,  // wrong name of the security character
    NET_NO_SERVER_KEY = 248,             // this client has no server key, so it trusts no server
    NET_DISK_FULL = 250,                 // local error: the files of the destination cannot be stored
};
