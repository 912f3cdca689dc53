#include "net/services/netconfig.h"
#include "base/os/system/path.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"

static char16_t s_path[MAX_PATH];  // empty: beside the program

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

static bool GetKey(RsaKey * key, const char16_t * section, const char16_t * name, const char16_t * makers) {
    const HProfile profile = OpenConfig();
    const bool isKey = RsaKeyFromText(key, ProfileGetString(profile, section, name, makers));
    HandleClose(profile);
    return isKey;
}

bool NetConfigGetServerKey(RsaKey * key) { return GetKey(key, u"Auth", u"ServerKey", ProductGetServerKey()); }
bool NetConfigGetReleaseKey(RsaKey * key) {
    return GetKey(key, u"File", u"ReleaseKey", ProductGetReleaseKey());
}

u16 NetConfigGetClientPort() {
    constexpr u32 DEFAULT_PORT = 6112;
    const HProfile profile = OpenConfig();
    const u32 port = ProfileGetUnsigned(profile, u"File", u"ClientPort", DEFAULT_PORT);
    HandleClose(profile);
    return static_cast<u16>(port - 1 < 0xFFFF ? port : DEFAULT_PORT);
}

void NetConfigSetPath(const char16_t * path) { StrCopy(s_path, path, ArrayLength(s_path)); }
