// The characters of the account.
#include "base/rtl/str.h"
#include "host/system/text.h"
#include "qv/net/cli/gcconn.h"
#include <algorithm>
#include <vector>

// Keeps the account's characters in a list and turns play, delete, rename and save calls into
// queued login requests. Characters that arrive while a login is pending are collected in a second
// list, which replaces the first when the login succeeds; at other times they update the first
// list directly. The apply functions run on a reply: they change the list and the current name,
// and post what else has changed. A character is looked up by name, so names are cleaned before
// they enter the list.
static constexpr usize MAX_CHARACTERS = 127;
// This file only tests whether a deletion value is zero, so any other value marks the character as
// deleted until the server sends its own.
static constexpr u32 DELETION_PENDING = 3600;  // value for a character that was just deleted

// GcCharactersClear resets this by assigning an empty value, so zero must be a valid start for
// every field that is added.
static struct {
    std::vector<CharacterSummary> characters;
    std::vector<CharacterSummary> incomingCharacters;  // received during a login, before its reply
    bool isLoginPending;
    // Empty while no character is selected, for example from GcPlayCharacter until its successful
    // reply.
    char16_t currentName[CHARACTER_NAME_CHARS];
    u32 renamesUsed;
    SaveSummaryRequest unsavedSummary;  // until the server has confirmed it; empty name: none
} s_state;

// Works in place. Only the unit where a bad code point starts is overwritten, so the name never
// grows and needs no buffer size.
void GcCleanName(char16_t * name) {
    const char16_t * const end = name + StrLen(name);
    for (const char16_t * current = name; current != end;) {
        // The reader advances a copy, so that current still marks the start of the code point when
        // it must be replaced.
        const char16_t * next = current;
        const char32_t codePoint = TextReadCodePoint(&next, end);
        // Covers both control ranges: 0x1F, 0x7F and 0x9F are replaced, while the space (0x20) and
        // 0xA0 stay.
        if (codePoint < ' ' || (codePoint >= 0x7F && codePoint < 0xA0) || codePoint == TEXT_INVALID)
            name[current - name] = '#';
        current = next;
    }
}

// The result points into the vector. Adding, erasing or exchanging entries can invalidate it, so
// it must not be kept across such a change.
static CharacterSummary * FindCharacter(std::vector<CharacterSummary> * list, const char16_t * name) {
    const auto found = std::find_if(list->begin(), list->end(), [=](const CharacterSummary & character) {
        return !StrCmp(character.name, name);
    });
    return found == list->end() ? nullptr : &*found;
}

// Also finds characters that are marked as deleted; callers for whom this matters must check the
// deletion value.
const CharacterSummary * GcCharacterFind(const char16_t * name) {
    return FindCharacter(&s_state.characters, name ? name : s_state.currentName);
}

// --- the list ---

void GcCharactersOnLoginSent() {
    // Drops what an earlier login without a successful reply may have left, so that two logins are
    // never mixed in one list.
    s_state.incomingCharacters.clear();
    s_state.isLoginPending = true;
}

static void PostCharacterChanged(const char16_t * oldName, const char16_t * newName) {
    GcCharacterChanged event = {};
    StrCopy(event.oldName, oldName, ArrayLength(event.oldName));
    StrCopy(event.newName, newName, ArrayLength(event.newName));
    GcPost(GC_EVENT_CHARACTER_CHANGED, event);
}

// Reports characters that were renamed or deleted: the reply to that request may have been lost with the previous
// connection.
static void PostMissedChanges(const std::vector<CharacterSummary> & previous) {
    // A character scheduled for deletion counts as gone, although it is still in the list.
    const auto exists = [](const CharacterSummary & previousCharacter) {
        return !previousCharacter.deletion;
    };
    for (const CharacterSummary & previousCharacter : previous) {
        const CharacterSummary * currentCharacter = GcCharacterFind(previousCharacter.name);
        // Skips characters that were already gone before, since there is nothing new to report,
        // and those that still exist under the same name.
        if (!exists(previousCharacter) || (currentCharacter && exists(*currentCharacter))) continue;
        const auto renamed = std::find_if(s_state.characters.begin(), s_state.characters.end(),
                                          [&](const CharacterSummary & other) {
                                              // A rename keeps the key. If "Ann" is missing and
                                              // "Bea" now has her key, the event reports Ann to
                                              // Bea; if no living character has the key, the new
                                              // name is empty, which means deleted.
                                              return other.key == previousCharacter.key && exists(other);
                                          });
        PostCharacterChanged(previousCharacter.name,
                             renamed == s_state.characters.end() ? u"" : renamed->name);
    }
}

// The lists are exchanged first, because PostMissedChanges and GcSendCharacterSummary both work on
// the new list.
void GcCharactersOnLoggedIn(const char16_t * currentName, bool isSameAccount) {
    // The inner exchange empties the incoming list and hands over its content; the outer one
    // stores this and returns the old list for the comparison.
    const std::vector<CharacterSummary> previous =
        std::exchange(s_state.characters, std::exchange(s_state.incomingCharacters, {}));
    if (isSameAccount) PostMissedChanges(previous);
    // A summary that was not confirmed before the connection was lost is sent again. This also
    // writes it over the entry that the server has just sent, which may be older.
    if (const SaveSummaryRequest unsavedSummary = s_state.unsavedSummary;
        isSameAccount && unsavedSummary.name[0])
        GcSendCharacterSummary(unsavedSummary.name, unsavedSummary.key, unsavedSummary.summary.count,
                               unsavedSummary.summary.items);
    s_state.isLoginPending = false;
    // If the server names no character, the first of the list becomes the current one. With an
    // empty list the empty name is kept, so that element 0 is not read.
    const bool hasCurrentName = currentName[0] || s_state.characters.empty();
    StrCopy(s_state.currentName, hasCurrentName ? currentName : s_state.characters[0].name,
            ArrayLength(s_state.currentName));
}

// Also forgets an unconfirmed summary and the count of used renames.
void GcCharactersClear() { s_state = {}; }

static void OnCharacter(const CharacterMsg & message) {
    CharacterSummary summary = {.deletion = message.deletion,
                                .key = message.key,
                                .summaryBytes = message.summary.count,
                                .name = {},
                                .summary = {},
                                .restriction = message.restriction};
    StrCopy(summary.name, message.name, ArrayLength(summary.name));
    // Must happen before the search: the list holds cleaned names, so a raw name would not match
    // and a repeated message would add the character twice.
    GcCleanName(summary.name);
    MemCopy(summary.summary, message.summary.items, message.summary.count);
    // During a login the visible list stays as it was until the reply arrives, so queries do not
    // see a half-filled one.
    auto & characters = s_state.isLoginPending ? s_state.incomingCharacters : s_state.characters;
    // A known character is replaced even when the list is full; a new one after the 127th is
    // dropped.
    if (CharacterSummary * existing = FindCharacter(&characters, summary.name))
        *existing = summary;
    else if (characters.size() < MAX_CHARACTERS)
        characters.push_back(summary);
}

static void OnCreated(const CharacterCreatedMsg & message) {
    GcCharacterCreated event = {};
    StrCopy(event.name, message.name, ArrayLength(event.name));
    GcCleanName(event.name);
    // The key comes from the list, not from this message, so it stays zero if the character is not
    // there yet.
    if (const CharacterSummary * character = GcCharacterFind(event.name)) event.key = character->key;
    GcPost(GC_EVENT_CHARACTER_CREATED, event);
}

// Characters marked as deleted are included. An index is only a position: it shifts when
// ApplyRenameReply erases an entry.
bool GcGetCharacter(u32 index, CharacterSummary * summary) {
    const bool exists = index < s_state.characters.size();
    *summary = exists ? s_state.characters[index] : CharacterSummary{};
    return exists;
}

bool GcGetCharacterByName(const char16_t * name, CharacterSummary * summary) {
    const CharacterSummary * character = GcCharacterFind(name);
    *summary = character ? *character : CharacterSummary{};
    return character != nullptr;
}

// --- requests ---

template <class Request>
static Request MakeRequest(const char16_t * name) {
    Request request = {};
    StrCopy(request.name, name, ArrayLength(request.name));
    return request;
}

// The availability of friends depends on the current character, so every change made here reports
// it again.
static void SetCurrentCharacter(const char16_t * name) {
    StrCopy(s_state.currentName, name, ArrayLength(s_state.currentName));
    GcPostFriendsAvailable();
}

// Server and key are filled in even if the play failed, but the character becomes the current one
// only on success.
static void ApplyPlayReply(const void *, void * event) {
    auto * playReply = static_cast<GcPlayReply *>(event);
    if (const MsgConn * conn = GcLoginGetConn()) playReply->server = MsgConnGetAddr(conn);
    if (const CharacterSummary * character = GcCharacterFind(playReply->name))
        playReply->key = character->key;
    if (!playReply->result) SetCurrentCharacter(playReply->name);
}

void GcPlayCharacter(const char16_t * name) {
    static constexpr GcRequestKind PLAY_REQUEST = {GC_REQUEST_PLAY, GC_EVENT_PLAY, ApplyPlayReply,
                                                   GC_IS_REPEATABLE};
    GcPlayReply event = {};
    StrCopy(event.name, name, ArrayLength(event.name));
    // The selection is cleared before the reply, so after a failed play there is no current
    // character.
    SetCurrentCharacter(u"");
    GcQueueRequest(PLAY_REQUEST, MakeRequest<PlayCharacterRequest>(event.name), event);
}

static void ApplyDeleteReply(const void *, void * event) {
    const auto * deleteReply = static_cast<const GcCharacterResult *>(event);
    if (deleteReply->result) return;
    // The entry stays in the list with a mark, so lookups by name still find it.
    if (CharacterSummary * character = FindCharacter(&s_state.characters, deleteReply->name))
        character->deletion = DELETION_PENDING;
    if (!StrCmp(s_state.currentName, deleteReply->name)) SetCurrentCharacter(u"");
    PostCharacterChanged(deleteReply->name, u"");
}

void GcDeleteCharacter(const char16_t * name) {
    static constexpr GcRequestKind DELETE_REQUEST = {GC_REQUEST_DELETE, GC_EVENT_DELETE, ApplyDeleteReply};
    GcCharacterResult event = {};
    StrCopy(event.name, name, ArrayLength(event.name));
    GcQueueRequest(DELETE_REQUEST, MakeRequest<DeleteCharacterRequest>(event.name), event);
}

static void ApplyRenameReply(const void *, void * event) {
    const auto * renameReply = static_cast<const GcRenameReply *>(event);
    if (renameReply->result) return;
    // A deleted character may have had this name.
    std::erase_if(s_state.characters, [=](const CharacterSummary & character) {
        return character.deletion && !StrCmp(character.name, renameReply->newName);
    });
    // Searched only after the erase above, which moves entries and would leave an earlier pointer
    // on the wrong one.
    if (CharacterSummary * character = FindCharacter(&s_state.characters, renameReply->oldName)) {
        StrCopy(character->name, renameReply->newName, ArrayLength(character->name));
        character->restriction = 0;
    }
    if (!StrCmp(s_state.currentName, renameReply->oldName)) SetCurrentCharacter(renameReply->newName);
    PostCharacterChanged(renameReply->oldName, renameReply->newName);
}

// The count rises only after a successful rename, since the result is tested again here.
static void ApplyPaidRenameReply(const void * reply, void * event) {
    ApplyRenameReply(reply, event);
    if (!static_cast<const GcRenameReply *>(event)->result) GcCountRenameUsed();
}

// The caller sets only isPaid in the request. Both names also go into the event, because
// ApplyRenameReply reads them from there and not from the reply.
static void SendRenameRequest(const GcRequestKind & kind, RenameCharacterRequest request,
                              const char16_t * oldName, const char16_t * newName) {
    GcRenameReply event = {};
    StrCopy(request.oldName, oldName, ArrayLength(request.oldName));
    StrCopy(request.newName, newName, ArrayLength(request.newName));
    StrCopy(event.oldName, oldName, ArrayLength(event.oldName));
    StrCopy(event.newName, newName, ArrayLength(event.newName));
    GcQueueRequest(kind, request, event);
}

void GcRenameCharacter(const char16_t * oldName, const char16_t * newName) {
    static constexpr GcRequestKind RENAME_REQUEST = {GC_REQUEST_RENAME, GC_EVENT_RENAME, ApplyRenameReply};
    SendRenameRequest(RENAME_REQUEST, {.isPaid = false}, oldName, newName);
}

void GcPaidRenameCharacter(const char16_t * oldName, const char16_t * newName) {
    // Shares its request number with the free rename, so GcCancel does not tell them apart; only
    // the event and the counting differ.
    static constexpr GcRequestKind RENAME_REQUEST = {GC_REQUEST_RENAME, GC_EVENT_PAID_RENAME,
                                                     ApplyPaidRenameReply};
    SendRenameRequest(RENAME_REQUEST, {.isPaid = true}, oldName, newName);
}

void GcCountRenameUsed() { ++s_state.renamesUsed; }
u32 GcGetRenamesUsed() { return s_state.renamesUsed; }
void GcResetRenamesUsed() { s_state.renamesUsed = 0; }

// Once the copy is cleared, the next login has nothing to send again.
static void OnSummarySaved(const void *, void *) { s_state.unsavedSummary = {}; }

void GcSendCharacterSummary(const char16_t * name, const NetKey & key, u32 bytes, const void * summary) {
    static constexpr GcRequestKind SAVE_SUMMARY_REQUEST = {
        .request = GC_REQUEST_NONE, .event = 0, .apply = OnSummarySaved, .flags = GC_SAVES_DATA};
    // Checked before anything is changed, so a summary that is too long leaves the list and the
    // unconfirmed copy untouched.
    if (!VERIFY(bytes <= CHARACTER_SUMMARY_BYTES)) return;
    SaveSummaryRequest request = MakeRequest<SaveSummaryRequest>(name);
    request.key = key;
    request.summary.count = bytes;
    MemCopy(request.summary.items, summary, bytes);
    if (CharacterSummary * character = FindCharacter(&s_state.characters, request.name)) {
        character->summaryBytes = bytes;
        // Copies the whole array from the request, whose unused bytes are zero. The caller's
        // buffer holds only the given number of bytes and must not be read that far.
        MemCopy(character->summary, request.summary.items, sizeof(character->summary));
    }
    // There is room for one summary, so a newer one replaces it. GcCharactersOnLoggedIn sends it
    // again.
    s_state.unsavedSummary = request;
    GcQueueRequest(SAVE_SUMMARY_REQUEST, request, GcResult{});
}

// --- messages ---

void GcCharactersRegisterMessages() {
    static constexpr MsgDef SENT[] = {
        MsgSent<DeleteCharacterRequest>(),
        MsgSent<PlayCharacterRequest>(),
        MsgSent<RenameCharacterRequest>(),
        MsgSent<SaveSummaryRequest>(),
    };
    // Results are told apart by the ID of their request and go through GcOnReply; the last two
    // messages arrive without a matching request and have handlers of their own.
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<GcOnReply<ResultMsg<DeleteCharacterRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<PlayCharacterRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<RenameCharacterRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<SaveSummaryRequest::ID>>>(),
        MsgReceived<OnCharacter>(),
        MsgReceived<OnCreated>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, MSG_DEFAULT_OWNER, SENT, ArrayLength(SENT), RECEIVED,
                       ArrayLength(RECEIVED));
}
