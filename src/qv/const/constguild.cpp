#include "qv/const/constguild.h"

u32 ConstGuildGetEmblem(u32 emblem) {
    constexpr u32 FIRST_EMBLEM_FILE = 2200000;
    return FIRST_EMBLEM_FILE + (emblem < GUILD_EMBLEMS ? emblem : 0);
}

u32 ConstGuildGetServiceCost(u32 service) {
    static constexpr u32 GOLD_COSTS[GUILD_SERVICES] = {1000,   10000, 100000, 50000,  100000,
                                                       100000, 25000, 50000,  100000, 10000,
                                                       25000,  10000, 10000,  10000,  10000};
    return VERIFY(service < GUILD_SERVICES) ? GOLD_COSTS[service] : 0;
}
