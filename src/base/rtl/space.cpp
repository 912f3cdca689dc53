#include "base/rtl/space.h"
#include "base/os/system/lock.h"
#include "base/rtl/hash.h"
#include "base/rtl/priq.h"

static constexpr u32 MAX_KEPT_BYTES = 65536;

struct Space {
    void * buffer;
    u32 bytes;
    PriQLink free;
    THashLink link;
};

struct Spaces {
    THash<Space, &Space::link, &Space::buffer> all;  // free or handed out
    PriQ<Space, &Space::free, PriQMaxU32> free;      // the largest serves most requests without growing
};

static CritSect s_lock;

static Spaces & Get() {  // immortal: other modules give buffers back while the process ends
    static Spaces * const s_spaces = new Spaces;
    return *s_spaces;
}

static void Resize(Space * space, u32 bytes) {
    if (!MemRealloc(space->buffer, bytes, MEM_FLAG_IN_PLACE)) {  // the old content is of no use: no copy
        MemFree(space->buffer);
        space->buffer = MemAlloc(bytes);
    }
    space->bytes = bytes;
}

void * SpaceAlloc(u32 bytes, bool zero) {
    ASSERT(bytes > 0);
    Space * space = nullptr;
    {
        const CritSectGuard guard(&s_lock);
        Spaces & spaces = Get();
        if (bytes <= MAX_KEPT_BYTES) space = spaces.free.PopHead();
        if (!space) {
            space = new Space{MemAlloc(bytes), bytes, {}, {}};
            spaces.all.Add(space);
        } else if (space->bytes < bytes) {
            spaces.all.Remove(space);
            Resize(space, bytes);
            spaces.all.Add(space);
        }
    }
    if (zero) MemZero(space->buffer, bytes);
    return space->buffer;
}

void SpaceFree(void * buffer) {
    const CritSectGuard guard(&s_lock);
    Spaces & spaces = Get();
    Space * space = spaces.all.Find(buffer);
    ASSERT(space);
    if (space->bytes <= MAX_KEPT_BYTES) return spaces.free.Insert(space, space->bytes);
    spaces.all.Remove(space);
    MemFree(space->buffer);
    delete space;
}

void SpaceShutdown() {
    const CritSectGuard guard(&s_lock);
    Spaces & spaces = Get();
    for (Space * space : spaces.all) {
        const bool spaceReleased = space->free.IsLinked();
        ASSERT(spaceReleased);
        spaces.free.Remove(space);
        spaces.all.Remove(space);
        MemFree(space->buffer);
        delete space;
    }
}
