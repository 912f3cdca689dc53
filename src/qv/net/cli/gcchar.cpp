// The account's characters.
#include "base/rtl/str.h"
#include "host/system/text.h"
#include "qv/net/cli/gcconn.h"
#include <algorithm>
#include <vector>

static constexpr usize MOST_CHARACTERS = 127;
static constexpr u32 DELETION = 3600;  // what a character has that has just been deleted

static struct {
    std::vector<CharacterSummary> all;
    std::vector<CharacterSummary> next;  // of a login whose reply has not come yet
    bool isExpecting;
    char16_t current[CHARACTER_NAME_CHARS];
    u32 renamesUsed;
    SaveSummaryRequest unsaved;  // until the server has it; without a name: none
} s_state;

void GcCleanName(char16_t * name) {
    const char16_t * const end = name + StrLen(name);
    for (const char16_t * at = name; at != end;) {
        const char16_t * next = at;
        const char32_t point = TextNext(&next, end);
        if (point < ' ' || (point >= 0x7F && point < 0xA0) || point == TEXT_INVALID) name[at - name] = '#';
        at = next;
    }
}

static CharacterSummary * Find(std::vector<CharacterSummary> * list, const char16_t * name) {
    const auto found = std::find_if(list->begin(), list->end(),
                                    [=](const CharacterSummary & one) { return !StrCmp(one.name, name); });
    return found == list->end() ? nullptr : &*found;
}

const CharacterSummary * GcCharacterFind(const char16_t * name) {
    return Find(&s_state.all, name ? name : s_state.current);
}

// --- the list ---

void GcCharactersExpect() {
    s_state.next.clear();
    s_state.isExpecting = true;
}

static void TellChanged(const char16_t * oldName, const char16_t * newName) {
    GcCharacterChanged changed = {};
    StrCopy(changed.oldName, oldName, ArrayLength(changed.oldName));
    StrCopy(changed.newName, newName, ArrayLength(changed.newName));
    GcPost(GC_EVENT_CHARACTER_CHANGED, changed);
}

// The answer to a change may have been lost with the previous connection.
static void TellWhoHasGone(const std::vector<CharacterSummary> & previous) {
    const auto isThere = [](const CharacterSummary & one) { return !one.deletion; };
    for (const CharacterSummary & one : previous) {
        const CharacterSummary * same = GcCharacterFind(one.name);
        if (!isThere(one) || (same && isThere(*same))) continue;
        const auto renamed =
            std::find_if(s_state.all.begin(), s_state.all.end(),
                         [&](const CharacterSummary & each) { return each.key == one.key && isThere(each); });
        TellChanged(one.name, renamed == s_state.all.end() ? u"" : renamed->name);
    }
}

void GcCharactersAccept(const char16_t * current, bool isSameAccount) {
    const std::vector<CharacterSummary> previous =
        std::exchange(s_state.all, std::exchange(s_state.next, {}));
    if (isSameAccount) TellWhoHasGone(previous);
    if (const SaveSummaryRequest unsaved = s_state.unsaved; isSameAccount && unsaved.name[0])
        GcSendCharacterSummary(unsaved.name, unsaved.key, unsaved.summary.count, unsaved.summary.items);
    s_state.isExpecting = false;
    const bool isNamed = current[0] || s_state.all.empty();
    StrCopy(s_state.current, isNamed ? current : s_state.all[0].name, ArrayLength(s_state.current));
}

void GcCharactersClear() { s_state = {}; }

static void OnCharacter(const CharacterMsg & message) {
    CharacterSummary summary = {message.deletion,   message.key, message.summary.count, {}, {},
                                message.restriction};
    StrCopy(summary.name, message.name, ArrayLength(summary.name));
    GcCleanName(summary.name);
    MemCopy(summary.summary, message.summary.items, message.summary.count);
    auto & list = s_state.isExpecting ? s_state.next : s_state.all;
    if (CharacterSummary * known = Find(&list, summary.name))
        *known = summary;
    else if (list.size() < MOST_CHARACTERS)
        list.push_back(summary);
}

static void OnCreated(const CharacterCreatedMsg & message) {
    GcCharacterCreated event = {};
    StrCopy(event.name, message.name, ArrayLength(event.name));
    GcCleanName(event.name);
    if (const CharacterSummary * known = GcCharacterFind(event.name)) event.key = known->key;
    GcPost(GC_EVENT_CHARACTER_CREATED, event);
}

bool GcGetCharacter(u32 index, CharacterSummary * summary) {
    const bool isThere = index < s_state.all.size();
    *summary = isThere ? s_state.all[index] : CharacterSummary{};
    return isThere;
}

bool GcGetCharacterByName(const char16_t * name, CharacterSummary * summary) {
    const CharacterSummary * found = GcCharacterFind(name);
    *summary = found ? *found : CharacterSummary{};
    return found != nullptr;
}

// --- requests ---

template <class Ask>
static Ask MakeAsk(const char16_t * name) {
    Ask ask = {};
    StrCopy(ask.name, name, ArrayLength(ask.name));
    return ask;
}

static void SetCurrent(const char16_t * name) {
    StrCopy(s_state.current, name, ArrayLength(s_state.current));
    GcFriendsChanged();
}

static void ApplyPlay(const void *, void * event) {
    auto * play = static_cast<GcPlayReply *>(event);
    if (const MsgConn * conn = GcLoginGetConn()) play->server = MsgConnGetAddr(conn);
    if (const CharacterSummary * known = GcCharacterFind(play->name)) play->key = known->key;
    if (!play->result) SetCurrent(play->name);
}

void GcPlayCharacter(const char16_t * name) {
    static constexpr GcRequestKind PLAY = {GC_REQUEST_PLAY, GC_EVENT_PLAY, ApplyPlay, GC_REPEATS};
    GcPlayReply event = {};
    StrCopy(event.name, name, ArrayLength(event.name));
    SetCurrent(u"");
    GcTransact(PLAY, MakeAsk<PlayCharacterRequest>(event.name), event);
}

static void ApplyDelete(const void *, void * event) {
    const auto * done = static_cast<const GcCharacterResult *>(event);
    if (done->result) return;
    if (CharacterSummary * known = Find(&s_state.all, done->name)) known->deletion = DELETION;
    if (!StrCmp(s_state.current, done->name)) SetCurrent(u"");
    TellChanged(done->name, u"");
}

void GcDeleteCharacter(const char16_t * name) {
    static constexpr GcRequestKind DELETE = {GC_REQUEST_DELETE, GC_EVENT_DELETE, ApplyDelete};
    GcCharacterResult event = {};
    StrCopy(event.name, name, ArrayLength(event.name));
    GcTransact(DELETE, MakeAsk<DeleteCharacterRequest>(event.name), event);
}

static void ApplyRename(const void *, void * event) {
    const auto * done = static_cast<const GcRenameReply *>(event);
    if (done->result) return;
    std::erase_if(s_state.all, [=](const CharacterSummary & one) {  // who had this name
        return one.deletion && !StrCmp(one.name, done->newName);
    });
    if (CharacterSummary * known = Find(&s_state.all, done->oldName)) {
        StrCopy(known->name, done->newName, ArrayLength(known->name));
        known->restriction = 0;
    }
    if (!StrCmp(s_state.current, done->oldName)) SetCurrent(done->newName);
    TellChanged(done->oldName, done->newName);
}

static void ApplyPaidRename(const void * reply, void * event) {
    ApplyRename(reply, event);
    if (!static_cast<const GcRenameReply *>(event)->result) GcCountRenameUsed();
}

static void Rename(const GcRequestKind & kind, const char16_t * oldName, const char16_t * newName,
                   bool isPaid) {
    RenameCharacterRequest ask = {.isPaid = isPaid};
    GcRenameReply event = {};
    StrCopy(ask.oldName, oldName, ArrayLength(ask.oldName));
    StrCopy(ask.newName, newName, ArrayLength(ask.newName));
    StrCopy(event.oldName, oldName, ArrayLength(event.oldName));
    StrCopy(event.newName, newName, ArrayLength(event.newName));
    GcTransact(kind, ask, event);
}

void GcRenameCharacter(const char16_t * oldName, const char16_t * newName) {
    static constexpr GcRequestKind RENAME = {GC_REQUEST_RENAME, GC_EVENT_RENAME, ApplyRename};
    Rename(RENAME, oldName, newName, false);
}

void GcPaidRenameCharacter(const char16_t * oldName, const char16_t * newName) {
    static constexpr GcRequestKind RENAME = {GC_REQUEST_RENAME, GC_EVENT_PAID_RENAME, ApplyPaidRename};
    Rename(RENAME, oldName, newName, true);
}

void GcCountRenameUsed() { ++s_state.renamesUsed; }
u32 GcGetRenamesUsed() { return s_state.renamesUsed; }
void GcForgetRenamesUsed() { s_state.renamesUsed = 0; }

static void ApplySummary(const void *, void *) { s_state.unsaved = {}; }

void GcSendCharacterSummary(const char16_t * name, const NetKey & key, u32 bytes, const void * summary) {
    static constexpr GcRequestKind SUMMARY = {GC_REQUEST_NONE, 0, ApplySummary, GC_SAVES};
    if (!VERIFY(bytes <= CHARACTER_SUMMARY_BYTES)) return;
    SaveSummaryRequest ask = MakeAsk<SaveSummaryRequest>(name);
    ask.key = key;
    ask.summary.count = bytes;
    MemCopy(ask.summary.items, summary, bytes);
    if (CharacterSummary * known = Find(&s_state.all, ask.name)) {
        known->summaryBytes = bytes;
        MemCopy(known->summary, ask.summary.items, sizeof(known->summary));
    }
    s_state.unsaved = ask;
    GcTransact(SUMMARY, ask, GcResult{});
}

// --- messages ---

void GcCharactersRegister() {
    static constexpr MsgDef SENT[] = {
        MsgSent<DeleteCharacterRequest>(),
        MsgSent<PlayCharacterRequest>(),
        MsgSent<RenameCharacterRequest>(),
        MsgSent<SaveSummaryRequest>(),
    };
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<GcOnReply<ResultMsg<DeleteCharacterRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<PlayCharacterRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<RenameCharacterRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<SaveSummaryRequest::ID>>>(),
        MsgReceived<OnCharacter>(),
        MsgReceived<OnCreated>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
}
