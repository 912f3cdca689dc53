#include "qv/const/constguild.h"

// One file per emblem.
u32 ConstGuildGetEmblem(u32 emblem) { return 2200000 + (emblem < GUILD_EMBLEMS ? emblem : 0); }

u32 ConstGuildGetServiceCost(u32 service) {
    static constexpr u32 GOLD[GUILD_SERVICES] = {1000,   10000, 100000, 50000, 100000, 100000, 25000, 50000,
                                                 100000, 10000, 25000,  10000, 10000,  10000,  10000};
    return VERIFY(service < GUILD_SERVICES) ? GOLD[service] : 0;
}
