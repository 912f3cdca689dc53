#include "qv/ui/uidistrictcounts.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/frame/frame.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include <algorithm>
#include <vector>

namespace {

struct Record {
    u32 map;
    u32 territory;
    bool isRequested = false;
    bool isAnswered = false;
    u32 answerMs = 0;
    u32 counts[DISTRICT_LANGUAGES] = {};
};

std::vector<Record> s_records;

}  // namespace

static Record * FindRecord(u32 map, u32 territory) {
    const auto found = std::ranges::find_if(
        s_records, [&](const Record & record) { return record.map == map && record.territory == territory; });
    return found == s_records.end() ? nullptr : &*found;
}
static Record * FindRecord(u32 map, i32 territory) { return FindRecord(map, static_cast<u32>(territory)); }

static bool IsMissingOrOlder(const Record & record, u32 ageMs) {
    return !record.isAnswered || TimeGetMs() - record.answerMs >= ageMs;
}

static bool IsFresh(const Record & record) {
    constexpr u32 MAX_FRESH_AGE_MS = 31000;
    return !IsMissingOrOlder(record, MAX_FRESH_AGE_MS);
}

static void OnAnswer(const GcDistrictCounts & answer) {
    Record * record = FindRecord(answer.map, answer.key);
    if (!record) return;
    record->isRequested = false;
    if (answer.result == NET_SUCCESS) {
        record->isAnswered = true;
        record->answerMs = TimeGetMs();
        std::copy_n(answer.players, DISTRICT_LANGUAGES, record->counts);
    }
    FrameBroadcast(DistrictCountsReady{answer.map, answer.key});
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (event->code == GC_EVENT_DISTRICT_COUNTS && VERIFY(event->bytes == sizeof(GcDistrictCounts)))
        OnAnswer(*reinterpret_cast<const GcDistrictCounts *>(event + 1));
}

void DistrictCountsCreate() { EventSetHandler(EVENT_APP, OnAppEvent); }

void DistrictCountsDestroy() {
    EventRemoveHandler(EVENT_APP, OnAppEvent);
    s_records.clear();
}

void DistrictCountsReset() { s_records.clear(); }

void DistrictCountsExpire() {
    constexpr u32 MAX_AGE_MS = 301000;
    std::erase_if(s_records, [](const Record & record) { return IsMissingOrOlder(record, MAX_AGE_MS); });
}

void DistrictCountsRequest(u32 map, i32 territory) {
    Record * record = FindRecord(map, territory);
    if (!record) record = &s_records.emplace_back(Record{map, static_cast<u32>(territory)});
    if (record->isRequested || IsFresh(*record)) return;
    record->isRequested = true;
    GcQueueDistrictCounts(MissionCliGetGameType(map), map, static_cast<u32>(territory));
}

DistrictCountsStatus DistrictCountsGetStatus(u32 map, i32 territory) {
    const Record * record = FindRecord(map, territory);
    if (record && (record->isRequested || IsFresh(*record))) return DISTRICT_COUNTS_REQUESTED;
    return record && record->isAnswered ? DISTRICT_COUNTS_OLD : DISTRICT_COUNTS_NONE;
}

u32 DistrictCountsGet(u32 map, i32 territory, u32 language) {
    const Record * record = FindRecord(map, territory);
    return record && VERIFY(language < DISTRICT_LANGUAGES) ? record->counts[language] : 0;
}
