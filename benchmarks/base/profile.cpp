#include "base/services/profile.h"
#include "bench.h"
#include <glib.h>
#include <malloc.h>
#include <string>

// The chat filter's list of words, a megabyte of it.
BENCH(ProfileParse) {
    // GLib keeps its memory from one round to the next. Ours would go back to the system, and be the only
    // one to pay for fresh pages.
    constexpr int KEPT_BYTES = 32 << 20;
    mallopt(M_TRIM_THRESHOLD, KEPT_BYTES);
    mallopt(M_MMAP_THRESHOLD, KEPT_BYTES);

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
