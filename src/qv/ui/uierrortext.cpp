// The texts for all failures. Codes without a text of their own share a general one; the dialog adds the
// code, which players can report to the support.
#include "base/os/system/netaddr.h"
#include "base/rtl/str.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"
#include <algorithm>

namespace {

constexpr TextId TEXT_WITH_ADDRESS{1241}, TEXT_WITH_TWO_ADDRESSES{38864};
constexpr TextId TEXT_TERRITORY{1295}, TEXT_TERRITORY_AND_ADDRESS{1296}, TEXT_HELP_LINK{17};
constexpr TextId TEXT_GENERAL{1272}, TEXT_SUSPENDED{1271};

// A row of the tables below, which map a result code to its text. The first matching row wins, so
// within one table a second row for the same code has no effect.
struct CodeText {
    u32 code;
    TextId text;
    TextId argument = TEXT_EMPTY;  // replaces the text's placeholder
};

// The last table to be tried. A code without a row gets TEXT_GENERAL, so new codes work before
// they have a text. Tables for single requests take precedence: NET_WRONG_CODE gives 1335 for a
// login or a matrix card, but 1262 for other requests.
constexpr CodeText GENERAL_CODES[] = {
    {3, TextId{1262}},
    {4, TextId{1262}},
    {NET_NO_CONNECTION, TextId{1258}},
    {6, TextId{1255}},
    {NET_CONNECTION_LOST, TextId{1257}},
    {9, TextId{1283}},
    {10, TextId{1262}},
    {NET_WRONG_PASSWORD, TextId{1265}},
    {12, TextId{1256}},
    {13, TextId{1262}},
    {15, TextId{1262}},
    {16, TextId{1262}},
    {17, TextId{1279}},
    {NET_DESTINATION_UNAVAILABLE, TextId{1262}},
    {20, TextId{1262}},
    {24, TextId{1262}},
    {26, TextId{1264}},
    {NET_NAME_INCOMPLETE, TextId{1286}},
    {NET_NAME_BAD_CHARACTER, TextId{1287}},
    {NET_NAME_TOO_LONG, TextId{1292}},
    {34, TextId{1302}},
    {35, TextId{1282}},
    {40, TextId{1262}},
    {41, TextId{1266}},
    {NET_WRONG_CODE, TextId{1262}},
    {43, TextId{1267}},
    {44, TextId{1268}},
    {NET_SUSPENDED, TEXT_SUSPENDED},
    {46, TextId{1262}},
    {47, TextId{1281}},
    {48, TextId{1262}},
    {49, TextId{1263}},
    {50, TextId{1262}},
    {56, TextId{1262}},
    {57, TextId{1262}},
    {58, TextId{1253}},
    {72, TextId{1262}},
    {93, TextId{1284}},
    {94, TextId{1299}},
    {NET_NO_GUILD_HALL, TextId{1300}},
    {102, TextId{1244}},
    {103, TextId{1243}},
    {NET_ACCOUNT_IN_USE, TextId{1246}},
    {NET_LOGGED_IN_ELSEWHERE, TextId{1247}},
    {NET_RENAME_REQUIRED, TextId{1254}},
    {109, TextId{1262}},
    {NET_NO_CAMPAIGN, TextId{1288}},
    {119, TextId{1250}},
    {120, TextId{1248}},
    {121, TextId{1249}},
    {122, TextId{1251}},
    {125, TextId{1297}},
    {126, TextId{1298}},
    {127, TextId{1262}},
    {128, TextId{81872}, TextId{81862}},
    {133, TextId{1245}},
    {140, TextId{1306}},
    {141, TextId{1305}},
    {164, TextId{1259}},
    {165, TextId{1260}},
    {167, TextId{31413}, TextId{31412}},
    {180, TextId{61773}},
    {181, TextId{41983}},
    {NET_RECONNECT_EXPIRED, TextId{47358}},
    {207, TextId{59815}},
    {223, TextId{81475}},
    {241, TextId{1262}},
    {NET_WRONG_SECURITY_CHARACTER, TextId{99707}},
    {NET_NO_SERVER_KEY, TextId{1285}},
    {NET_DISK_FULL, TextId{1339}},
};

// --- texts for the answers to single requests, preferred to those above
constexpr CodeText LOGIN_CODES[] = {
    {18, TextId{1280}},
    {32, TextId{1261}},
    {NET_WRONG_CODE, TextId{1335}},
    {224, TextId{81871}},
    {225, TextId{81873}, TextId{81864}},
    {226, TextId{82873}},
    {227, TextId{89055}},
    {249, TEXT_GENERAL},
};
// This table and the next are tried only after the table with names for the same event has no row.
constexpr CodeText EMAIL_CODES[] = {{70, TextId{1252}}};
constexpr CodeText RESET_CODES[] = {{68, TextId{1269}}};

// --- texts with a name, %str1%
constexpr CodeText EMAIL_TAKEN_CODES[] = {{NET_EMAIL_TAKEN, TextId{1270}}};
// The texts in the tables with names need a value for their placeholder, so these tables must be
// searched with FindEncodedTextWithName. FindEncodedText would leave the name out.
constexpr CodeText LOGIN_NAME_CODES[] = {{21, TextId{1277}}, {244, TextId{99708}}};
constexpr CodeText RESET_NAME_CODES[] = {{21, TextId{1277}}, {67, TextId{1278}}};
constexpr CodeText CHARACTER_NAME_CODES[] = {
    {NET_NAME_REFUSED, TextId{1273}}, {NET_NAME_TAKEN, TextId{1274}}, {NET_NAME_RESERVED, TextId{1275}}};
// Repeats the rows of CHARACTER_NAME_CODES, because a search covers a single table. A change to
// one of these three texts has to be made in both.
constexpr CodeText PAID_RENAME_CODES[] = {{NET_NAME_REFUSED, TextId{1273}},
                                          {NET_NAME_TAKEN, TextId{1274}},
                                          {NET_NAME_RESERVED, TextId{1275}},
                                          {232, TextId{88054}},
                                          {235, TextId{87738}}};

// The size is deduced from the array, so a table can grow without further changes. The result
// points into the table and stays valid.
template <usize N>
const CodeText * FindCodeText(const CodeText (&codeTexts)[N], u32 code) {
    const CodeText * codeText = std::find_if(
        codeTexts, codeTexts + N, [&](const CodeText & candidate) { return candidate.code == code; });
    return codeText == codeTexts + N ? nullptr : codeText;
}

// An argument is a text of its own, encoded first and then inserted: code 128 gives text 81872
// with text 81862 in its placeholder.
const CodedChar * EncodeCodeText(const CodeText & codeText) {
    return codeText.argument ? TextEncode(codeText.text, {{TEXT_CODED1, TextEncode(codeText.argument)}})
                             : TextEncode(codeText.text);
}

// Null means that the table has no row for the code. Callers pass this on to a further table or to
// BuildErrorText, which supplies the usual text.
template <usize N>
const CodedChar * FindEncodedText(const CodeText (&codeTexts)[N], u32 code) {
    const CodeText * codeText = FindCodeText(codeTexts, code);
    return codeText ? EncodeCodeText(*codeText) : nullptr;
}

// Ignores the row's argument, since the name fills the placeholder. The name must be terminated by
// a zero, because its length is measured here.
template <usize N>
const CodedChar * FindEncodedTextWithName(const CodeText (&codeTexts)[N], u32 code, const char16_t * name) {
    const CodeText * codeText = FindCodeText(codeTexts, code);
    // The number of characters prevents the name from being parsed as markup.
    return codeText ? TextEncode(codeText->text, {{TEXT_STR1, name}, {TEXT_NUM1, StrLen(name)}}) : nullptr;
}

// --- answers of the store's library: the details of each range have consecutive texts

constexpr struct {
    // Both ends belong to the range. Details between the ranges, such as 1033 to 1035, have no
    // text.
    u32 firstDetail;
    u32 lastDetail;
    u32 firstTextId;
} STORE_CODE_RANGES[] = {
    {1001, 1008, 39379}, {1009, 1021, 39388}, {1022, 1022, 38529}, {1023, 1032, 39401}, {1036, 1049, 39411},
    {1051, 1071, 39425}, {1072, 1072, 40463}, {1073, 1078, 39446}, {1079, 1080, 38534}, {1081, 1082, 39452},
    {1083, 1087, 39372}, {1088, 1089, 39454}, {1090, 1090, 39377}, {1091, 1092, 39456}, {1093, 1093, 39378},
    {1094, 1110, 39458}, {1111, 1111, 39387}, {1112, 1125, 39475}, {1126, 1126, 40833}, {1129, 1129, 78168},
    {1131, 1131, 38529}, {1132, 1132, 77601}, {1133, 1133, 77643}, {1175, 1175, 58887}, {1187, 1187, 68153},
    {1188, 1188, 77602}, {1189, 1189, 81086}, {1190, 1203, 81326}, {1204, 1204, 81088}, {1205, 1238, 81340},
    {1239, 1240, 81089}, {1241, 1252, 81374}, {1253, 1253, 81091}, {1254, 1255, 81386}, {1256, 1257, 81092},
    {1258, 1288, 81388}, {1289, 1289, 81094}, {1290, 1296, 81419}, {1297, 1297, 81095}, {1298, 1322, 81426},
    {1323, 1323, 81096}, {1324, 1338, 81451}, {1339, 1339, 81087}, {1340, 1346, 81466},
};

// Read straight from the event's record, so the order and size of these fields must match it.
struct StoreReply {
    u32 result;
    u32 detail;
};

// Null if the result is not one of the store's, or if its detail has no text; the caller then uses
// the usual text for the result. The shown code is replaced only for STORE_REFUSED and
// STORE_FAILED and otherwise keeps the plain result.
const CodedChar * FindStoreText(const StoreReply & reply, u32 * shownCode) {
    constexpr u32 STORE_LOCKED = 173, STORE_PENDING = 174, STORE_REFUSED = 175, STORE_FAILED = 179;
    constexpr u32 DETAIL_RANGE = 10000;
    constexpr TextId TEXT_LOCKED{40825}, TEXT_PENDING{41252};
    if (reply.result == STORE_LOCKED) return TextEncode(TEXT_LOCKED);
    if (reply.result == STORE_PENDING) return TextEncode(TEXT_PENDING);
    // Joins result and detail into one number: 175 with detail 1003 gives 1751003. The remainder
    // limits the detail to four digits, so that it cannot run into the result. The number is set
    // before the search and thus identifies even a detail without a text.
    if (reply.result == STORE_REFUSED || reply.result == STORE_FAILED) {
        *shownCode = reply.result * DETAIL_RANGE + reply.detail % DETAIL_RANGE;
        // The distance from the start of the range is added to its first text: detail 1003 gives
        // 39379 + 1003 - 1001 = 39381.
        for (const auto & range : STORE_CODE_RANGES)
            if (reply.detail >= range.firstDetail && reply.detail <= range.lastDetail)
                return TextEncode(TextId{range.firstTextId + reply.detail - range.firstDetail});
    }
    return nullptr;
}

// --- the address of the server that answered, for the support

const CodedChar * EncodeAddress(const NetAddr & address) {  // null: unknown
    constexpr u32 WITH_PORT = 1;
    char16_t text[32];
    // Zero stands for an unknown address, which must not be formatted and shown as if it were
    // real.
    if (!address.address) return nullptr;
    AddrToString(address, text, ArrayLength(text), WITH_PORT);
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
}

// Adds up to two addresses to the text. Other codes than NET_CONNECTION_LOST show at most the one
// that came with the answer; without any address the text is returned unchanged.
const CodedChar * AppendAddresses(u32 code, const NetAddr & address, const CodedChar * text) {
    const CodedChar * firstAddress = EncodeAddress(address);
    const CodedChar * secondAddress = nullptr;
    NetAddr gameServer;
    // The order of the conditions matters: gameServer may be compared only after
    // MissionCliGetServerAddress has filled it. A zero from AddrCompare means the same server,
    // which is not listed twice.
    if (code == NET_CONNECTION_LOST && MissionCliGetServerAddress(&gameServer) &&
        AddrCompare(gameServer, address))
        // The first one may be unknown.
        (firstAddress ? secondAddress : firstAddress) = EncodeAddress(gameServer);
    // The second address is set only when there is a first one, so both can be used here.
    if (secondAddress)
        return TextEncode(TEXT_WITH_TWO_ADDRESSES,
                          {{TEXT_CODED1, text}, {TEXT_CODED2, firstAddress}, {TEXT_CODED3, secondAddress}});
    return firstAddress ? TextEncode(TEXT_WITH_ADDRESS, {{TEXT_CODED1, text}, {TEXT_CODED2, firstAddress}})
                        : text;
}

// Builds a complete text with the address already in it. Its results must not go through
// BuildErrorText, which would add the address again.
const CodedChar * EncodeWrongTerritory(i32 territory, const NetAddr & address) {
    const CodedChar * territoryName = TextEncode(UiTerritoryGetTextId(territory));
    const CodedChar * helpLink = TextEncode(TEXT_HELP_LINK);
    if (const CodedChar * serverText = EncodeAddress(address))
        return TextEncode(TEXT_TERRITORY_AND_ADDRESS,
                          {{TEXT_CODED1, territoryName}, {TEXT_CODED2, serverText}, {TEXT_CODED3, helpLink}});
    return TextEncode(TEXT_TERRITORY, {{TEXT_CODED1, territoryName}, {TEXT_CODED2, helpLink}});
}

// specificText: null for the code's usual text
const CodedChar * BuildErrorText(u32 code, const CodedChar * specificText, const NetAddr & server = {}) {
    // Because null is replaced here, callers can pass on the result of a search without a check.
    // The address is added in either case, to specific and usual texts alike.
    return AppendAddresses(code, server, specificText ? specificText : UiErrorGetCodeText(code));
}

// --- answers by request

const CodedChar * EncodeLoginError(const LoginReply & reply) {
    // Tries the sources from the most specific to the most general: territory or suspension,
    // LOGIN_CODES, the texts with the account name, and finally the usual text in BuildErrorText.
    const CodedChar * text = nullptr;
    if (reply.result == NET_WRONG_TERRITORY)
        text = EncodeWrongTerritory(reply.territory, reply.server);
    else {
        // A suspension needs its duration and kind from the reply, which no table can supply.
        text = reply.result == NET_SUSPENDED
                   ? UiErrorGetSuspensionText(reply.suspendedMinutes, reply.suspensionKind)
                   : FindEncodedText(LOGIN_CODES, reply.result);
        if (!text) text = FindEncodedTextWithName(LOGIN_NAME_CODES, reply.result, reply.accountName);
        text = BuildErrorText(reply.result, text, reply.server);
    }
    // Code 0 means that the reply carries no report. Otherwise its numbers follow in a paragraph
    // of their own, whatever the error was.
    if (!reply.report.code) return text;
    char16_t report[64];
    // Code 5 with the values 1, 2 and 3 gives [5:1:2:3]. Four 32-bit numbers with signs and
    // punctuation take at most 47 characters, so the buffer suffices.
    StrPrintf(report, ArrayLength(report), u"[%d:%u:%u:%d]", reply.report.code, reply.report.values[0],
              reply.report.values[1], reply.report.values[2]);
    return TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_PLAIN, {{TEXT_STR1, report}});
}

// Null for all codes but two, so that BuildErrorText falls back to the usual text. A caller that
// does not know whether a district was chosen gets the text about the full location.
const CodedChar * FindTravelText(u32 code, bool wasDistrictChosen = false) {
    constexpr TextId TEXT_LOCATION_FULL{1289}, TEXT_DISTRICT_FULL{1290}, TEXT_NO_TRAVEL_YET{1291};
    if (code == NET_DESTINATION_UNAVAILABLE)
        return TextEncode(wasDistrictChosen ? TEXT_DISTRICT_FULL : TEXT_LOCATION_FULL);
    return code == NET_TRAVEL_NOT_ALLOWED ? TextEncode(TEXT_NO_TRAVEL_YET) : nullptr;
}

// The cast checks nothing: the event's number must determine the type of the record.
template <class Record>
const Record & ReadAs(const void * record) {
    return *static_cast<const Record *>(record);
}

}  // namespace

const CodedChar * UiErrorGetCodeText(u32 code) {
    // The general text covers unknown codes, so callers need no fallback of their own.
    const CodedChar * text = FindEncodedText(GENERAL_CODES, code);
    return text ? text : TextEncode(TEXT_GENERAL);
}

const CodedChar * UiErrorGetEventText(u32 event, const void * record, u32 * code) {
    // The code is not written on this path, so the caller must have initialized it.
    if (!VERIFY(record)) return TextEncode(TEXT_GENERAL);
    // Read before the event is examined, so every record passed in must be readable as GcResult.
    // The copy in `result` goes on selecting the text even if the store's branch replaces the
    // shown code.
    const u32 result = *code = ReadAs<GcResult>(record).result;
    switch (event) {
    case GC_EVENT_ACCOUNT_CREATED: {
        const auto & reply = ReadAs<GcAccountCreated>(record);
        return BuildErrorText(result, FindEncodedTextWithName(EMAIL_TAKEN_CODES, result, reply.accountName),
                              reply.server);
    }
    case GC_EVENT_LOGIN: return EncodeLoginError(ReadAs<LoginReply>(record));
    // Shares the login's table but passes no server, as only the result is read from this record.
    case GC_EVENT_MATRIX_CARD: return BuildErrorText(result, FindEncodedText(LOGIN_CODES, result));
    case GC_EVENT_EMAIL_CHANGED: {
        const CodedChar * specificText =
            FindEncodedTextWithName(EMAIL_TAKEN_CODES, result, ReadAs<GcEmailChanged>(record).newAddress);
        // The texts without a name come second, and only if both tables fail does BuildErrorText
        // use the general ones.
        return BuildErrorText(result, specificText ? specificText : FindEncodedText(EMAIL_CODES, result));
    }
    case GC_EVENT_PASSWORD_RESET: {
        const CodedChar * specificText =
            FindEncodedTextWithName(RESET_NAME_CODES, result, ReadAs<GcPasswordReset>(record).address);
        return BuildErrorText(result, specificText ? specificText : FindEncodedText(RESET_CODES, result));
    }
    case GC_EVENT_TRAVEL:
        return BuildErrorText(result, FindTravelText(result), ReadAs<GcTravelReply>(record).server);
    case GC_EVENT_GAME_CONNECTED:
    // There are no special texts for these two events, but the server's address is added. If the
    // connection was lost, that of the current game server can follow.
    case GC_EVENT_GAME_ENDED: return BuildErrorText(result, nullptr, ReadAs<GcGameConnection>(record).server);
    case GC_EVENT_PLAY: {
        const auto & reply = ReadAs<GcPlayReply>(record);
        // The territory comes from the account here, whereas a login takes it from the reply.
        if (result == NET_WRONG_TERRITORY) return EncodeWrongTerritory(GcGetAccountTerritory(), reply.server);
        return BuildErrorText(result, nullptr, reply.server);
    }
    case GC_EVENT_RENAME:
        return BuildErrorText(result, FindEncodedTextWithName(CHARACTER_NAME_CODES, result,
                                                              ReadAs<GcRenameReply>(record).newName));
    case GC_EVENT_PAID_RENAME:
        return BuildErrorText(result, FindEncodedTextWithName(PAID_RENAME_CODES, result,
                                                              ReadAs<GcRenameReply>(record).newName));
    case GC_EVENT_STORE_OPENED:
    case GC_EVENT_STORE_PURCHASE:
    case GC_EVENT_STORE_SUBTOTAL:
        // Passes `code` on, so that FindStoreText can replace the plain result by the longer
        // number with the detail.
        return BuildErrorText(result, FindStoreText(ReadAs<StoreReply>(record), code));
    default: return BuildErrorText(result, nullptr);
    }
}

const CodedChar * UiErrorGetTravelText(const TravelFailed & failed) {
    // Unlike the reply of GC_EVENT_TRAVEL, this record tells whether the player chose the
    // district, so the text can say which of the two is full.
    return BuildErrorText(failed.code, FindTravelText(failed.code, failed.wasDistrictChosen), failed.server);
}

const CodedChar * UiErrorGetNameText(u32 code, const char16_t * name) {
    // Uses the same table as GC_EVENT_RENAME but adds no address, as the caller has only the code
    // and the name.
    const CodedChar * specificText = FindEncodedTextWithName(CHARACTER_NAME_CODES, code, name);
    return specificText ? specificText : UiErrorGetCodeText(code);
}

// --- suspensions, for some hours or permanently

const CodedChar * UiErrorGetSuspensionText(u32 minutes, u32 kind) {
    // The row with kind 0 must stay last: it ends the search below and serves every kind that is
    // not listed.
    constexpr struct {
        u32 kind;
        TextId forHours;  // %num1%
        TextId permanent;
    } KINDS[] = {
        {1, TextId{1319}, TextId{1310}},    {2, TextId{1321}, TextId{1310}},
        {4, TextId{1322}, TextId{1315}},    {5, TextId{1318}, TextId{1309}},
        {6, TextId{1317}, TextId{1308}},    {7, TextId{1316}, TextId{1307}},
        {10, TextId{1320}, TextId{1310}},   {12, TextId{1324}, TextId{1310}},
        {13, TextId{1325}, TextId{1310}},   {14, TextId{1326}, TextId{1310}},
        {15, TextId{1327}, TextId{1310}},   {16, TextId{1328}, TextId{1311}},
        {17, TextId{1329}, TextId{1312}},   {18, TextId{1330}, TextId{1313}},
        {19, TextId{1331}, TextId{1314}},   {20, TextId{1323}, TextId{81870}},
        {21, TextId{1333}, TextId{1310}},   {22, TextId{1334}, TextId{1310}},
        {25, TextId{79423}, TextId{1310}},  {26, TextId{1323}, TextId{81875}},
        {27, TextId{1323}, TextId{81874}},  {28, TextId{85985}, TextId{1310}},
        {29, TextId{88053}, TextId{88053}}, {30, TextId{88053}, TextId{88053}},
        {0, TextId{1323}, TextId{1310}},  // all other kinds
    };
    // From a year on, a suspension is called permanent. With the rounding below, this starts at
    // 525541 minutes, which give 8760 hours.
    constexpr u32 MINUTES_PER_HOUR = 60, PERMANENT_HOURS = 365 * 24, KIND_WITH_REASON = 25;
    constexpr TextId TEXT_REASON{81877};
    // Without a duration, neither the text with hours nor the permanent one would be true, so the
    // kind is disregarded.
    if (!minutes) return TextEncode(TEXT_SUSPENDED);
    // Rounds up, so that 60 minutes give 1 hour and 61 give 2, and a short suspension is not shown
    // as 0 hours. Adding 59 before the division could overflow for very large values.
    const u32 hours = minutes / MINUTES_PER_HOUR + (minutes % MINUTES_PER_HOUR != 0);
    // Kind 5 stops at its own row; kind 3 has none and stops at the last row, with the texts 1323
    // and 1310.
    const auto * texts = KINDS;
    while (texts->kind && texts->kind != kind) ++texts;
    // Comes before the kind with a reason, so the permanent text is encoded without arguments for
    // every kind.
    if (hours >= PERMANENT_HOURS) return TextEncode(texts->permanent);
    // The text of this kind takes the reason as an additional argument; the hours keep the same
    // placeholder as in the other texts.
    if (kind == KIND_WITH_REASON)
        return TextEncode(texts->forHours, {{TEXT_CODED1, TextEncode(TEXT_REASON)}, {TEXT_NUM1, hours}});
    return TextEncode(texts->forHours, {{TEXT_NUM1, hours}});
}
