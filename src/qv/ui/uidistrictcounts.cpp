/*
 * Caches district counts, one entry for each pair of map and territory. A request adds the entry,
 * marks it pending and queues the query; the answer arrives as an application event, updates the
 * entry and is broadcast. An answer whose entry is gone is dropped without a broadcast. Answers
 * arrive only between DistrictCountsCreate and DistrictCountsDestroy, while the handler is set.
 */
#include "qv/ui/uidistrictcounts.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/frame/frame.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include <algorithm>
#include <vector>

namespace {

struct MapCounts {
    u32 map;
    u32 territory;
    bool isPending = false;
    bool isAnswered = false;
    u32 answerMs = 0;
    u32 counts[DISTRICT_LANGUAGES] = {};
};

std::vector<MapCounts> s_cache;

}  // namespace

// The result points into the vector, so it must not be kept across a call that adds or removes
// entries.
static MapCounts * FindCached(u32 map, u32 territory) {
    const auto it = std::ranges::find_if(s_cache, [&](const MapCounts & cached) {
        return cached.map == map && cached.territory == territory;
    });
    return it == s_cache.end() ? nullptr : &*it;
}
static MapCounts * FindCached(u32 map, i32 territory) { return FindCached(map, static_cast<u32>(territory)); }

static bool IsMissingOrOlderThan(const MapCounts & cached, u32 ageMs) {
    // The unsigned difference stays right when the millisecond counter wraps: answered at
    // 4294967000 and asked at 704 gives an age of 1000.
    return !cached.isAnswered || TimeGetMs() - cached.answerMs >= ageMs;
}

static bool IsFresh(const MapCounts & cached) {
    constexpr u32 MAX_FRESH_AGE_MS = 31000;
    return !IsMissingOrOlderThan(cached, MAX_FRESH_AGE_MS);
}

static void OnCountsReceived(const GcDistrictCounts & answer) {
    MapCounts * cached = FindCached(answer.map, answer.territory);
    if (!cached) return;
    cached->isPending = false;
    // A refusal only ends the pending state. Older counts keep their old time, so they do not pass
    // for fresh.
    if (answer.result == NET_SUCCESS) {
        cached->isAnswered = true;
        cached->answerMs = TimeGetMs();
        std::copy_n(answer.counts, DISTRICT_LANGUAGES, cached->counts);
    }
    FrameBroadcast(DistrictCountsReady{answer.map, answer.territory});
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    // The answer follows directly after the EventApp header; its size is checked before the cast.
    if (event->code == GC_EVENT_DISTRICT_COUNTS && VERIFY(event->bytes == sizeof(GcDistrictCounts)))
        OnCountsReceived(*reinterpret_cast<const GcDistrictCounts *>(event + 1));
}

void DistrictCountsCreate() { EventSetHandler(EVENT_APP, OnAppEvent); }

void DistrictCountsDestroy() {
    EventRemoveHandler(EVENT_APP, OnAppEvent);
    s_cache.clear();
}

void DistrictCountsReset() { s_cache.clear(); }

void DistrictCountsExpire() {
    constexpr u32 MAX_AGE_MS = 301000;
    std::erase_if(s_cache, [](const MapCounts & cached) { return IsMissingOrOlderThan(cached, MAX_AGE_MS); });
}

void DistrictCountsRequest(u32 map, i32 territory) {
    MapCounts * cached = FindCached(map, territory);
    if (!cached) cached = &s_cache.emplace_back(MapCounts{map, static_cast<u32>(territory)});
    // An answer 30999 ms old still suppresses the query, one of 31000 ms does not.
    if (cached->isPending || IsFresh(*cached)) return;
    cached->isPending = true;
    GcQueueDistrictCounts(MissionCliGetGameType(map), map, static_cast<u32>(territory));
}

DistrictCountsStatus DistrictCountsGetStatus(u32 map, i32 territory) {
    const MapCounts * cached = FindCached(map, territory);
    // A pending answer will be recent, too.
    if (cached && (cached->isPending || IsFresh(*cached))) return DISTRICT_COUNTS_RECENT;
    return cached && cached->isAnswered ? DISTRICT_COUNTS_OUTDATED : DISTRICT_COUNTS_NONE;
}

u32 DistrictCountsGet(u32 map, i32 territory, u32 language) {
    const MapCounts * cached = FindCached(map, territory);
    // Age does not matter here: outdated counts are returned until their entry is removed.
    return cached && VERIFY(language < DISTRICT_LANGUAGES) ? cached->counts[language] : 0;
}
