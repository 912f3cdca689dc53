#include "base/services/profile.h"
#include "bench.h"
#include <glib.h>
#include <malloc.h>
#include <string>

// Parses a chat filter list of 1 MB.
BENCH(ProfileParse) {
    // GLib reuses its memory in the next round. Without these settings, ours would return to the system, and only our side would
    // pay for new pages.
    constexpr int REUSED_BYTES = 32 << 20;
    mallopt(M_TRIM_THRESHOLD, REUSED_BYTES);
    mallopt(M_MMAP_THRESHOLD, REUSED_BYTES);

    std::string list = "[ChatFilter]\n";
    for (u32 i = 0; list.size() < 1 << 20; ++i)
        list += "word" + std::to_string(i * 2654435761u) + " = Censor,Word\n";
    const std::u16string text = u"\uFEFF" + std::u16string(list.begin(), list.end());
    BenchCompare(
        "profile_1m", 1.5,
        [&] {
            const HProfile profile = ProfileCreate();
            ProfileParse(profile, text.data(), static_cast<u32>(text.size()));
            HandleClose(profile);
        },
        [&] {
            GKeyFile * file = g_key_file_new();
            g_key_file_load_from_data(file, list.data(), list.size(), G_KEY_FILE_NONE, nullptr);
            g_key_file_free(file);
        });
}
