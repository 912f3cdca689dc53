/*
 * Supplies the two keys and the client port from a profile, with the product's built-in values as
 * defaults. The first getter reads the profile under s_lock and caches the result in s_config;
 * later getters copy from that cache. NetConfigSetPath changes the source and empties the cache,
 * so the next getter reads again.
 */
#include "net/services/netconfig.h"
#include "base/os/system/lock.h"
#include "base/os/system/path.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"
#include <optional>

namespace {
struct Config {
    std::optional<RsaKey> serverKey, releaseKey;
    u16 clientPort;
};
}  // namespace

static CritSect s_lock;
static char16_t s_path[MAX_PATH];  // empty: the file beside the program
static std::optional<Config> s_config;

static HProfile OpenConfig() {
    char16_t path[MAX_PATH];
    if (s_path[0]) {
        StrCopy(path, s_path, ArrayLength(path));
    } else {
        PathGetProgramDir(path, ArrayLength(path));
        StrAppend(path, ProductGetShortName(), ArrayLength(path));
        StrAppend(path, u".ini", ArrayLength(path));
    }
    const HProfile profile = ProfileCreate();
    ProfileAddFile(profile, path);
    return profile;
}

static std::optional<RsaKey> ReadKey(HProfile profile, const char16_t * section, const char16_t * name,
                                     const char16_t * builtInKey) {
    RsaKey key;
    // A value that is present but malformed gives no key at all; it does not fall back to the
    // built-in one.
    if (!RsaKeyFromText(&key, ProfileGetString(profile, section, name, builtInKey))) return {};
    return key;
}

static Config ReadConfig() {
    constexpr u32 DEFAULT_PORT = 6112;
    const HandleOwner<HProfile> profile(OpenConfig());
    const u32 port = ProfileGetUnsigned(profile, u"File", u"ClientPort", DEFAULT_PORT);
    return {ReadKey(profile, u"Auth", u"ServerKey", ProductGetServerKey()),
            ReadKey(profile, u"File", u"ReleaseKey", ProductGetReleaseKey()),
            static_cast<u16>(port - 1 < 0xFFFF ? port : DEFAULT_PORT)};  // valid: 1 to 65535
}

static Config GetConfig() {
    const CritSectGuard guard(&s_lock);
    if (!s_config) s_config = ReadConfig();
    // Returns a copy made under the lock, so a concurrent NetConfigSetPath cannot change what the
    // caller reads.
    return *s_config;
}

static bool CopyKey(RsaKey * dest, const std::optional<RsaKey> & key) {
    if (key) *dest = *key;
    return key.has_value();
}

bool NetConfigGetServerKey(RsaKey * key) { return CopyKey(key, GetConfig().serverKey); }
bool NetConfigGetReleaseKey(RsaKey * key) { return CopyKey(key, GetConfig().releaseKey); }
u16 NetConfigGetClientPort() { return GetConfig().clientPort; }

void NetConfigSetPath(const char16_t * path) {
    const CritSectGuard guard(&s_lock);
    StrCopy(s_path, path, ArrayLength(s_path));
    s_config.reset();
}
