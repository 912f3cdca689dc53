// Decodes a sentence with a number, a plural and a name. Reference: ICU's message formatter.
#include "base/archive/file.h"
#include "bench.h"
#include "tools/compile/textcompile.h"
#include <cstdio>
#include <filesystem>
#include <thread>
#include <unicode/msgfmt.h>
#include <unistd.h>

// Compares the time to decode one encoded sentence with the time ICU needs to format the same
// words. WriteTexts builds a text file inside a temporary archive and registers it for English,
// one untimed decode then waits until that text has loaded, and only afterwards does BenchCompare
// get the two lambdas. Decoded text goes to AddToChecksum, whose sum also tells the set-up that
// loading has finished.
static constexpr TextId OFFER{10};

static u32 s_checksum;
// Adds only the first character, so an empty text leaves the sum unchanged.
static void AddToChecksum(void *, const char16_t * text) { s_checksum += *text; }

static void WriteTexts() {
    constexpr u32 FILE_ID = 1000, TEXTS_PER_FILE = 64;
    const TextSentences sentences = {{OFFER, {u"%str1% offers %num1% coin[s] for the lantern."}}};
    const std::vector<u8> content = TextCompileFile(sentences, 0, TEXTS_PER_FILE);
    const HFile file = FileOpenId(FILE_ID, FILE_OPEN_WRITE);
    FileWrite(file, content.data(), static_cast<u32>(content.size()));
    HandleClose(file);
    TextSetDownloadFunc(nullptr, TEXTS_PER_FILE);
    TextSetLanguageFiles(TEXT_ENGLISH, 1, &FILE_ID);
}

BENCH(TextDecode) {
    const std::string name = "bench-text-" + std::to_string(getpid()) + ".dat";
    const std::u16string path = u"C:\\tmp\\" + std::u16string(name.begin(), name.end());
    FileSetDefaultArchive(FileOpenArchive(path.c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
    // On Linux the open archive stays usable without its name, and nothing is left behind after
    // the run.
    std::filesystem::remove("/tmp/" + name);
    WriteTexts();
    u32 coins = 1234;
    TextDecode(TextEncode(OFFER), AddToChecksum, nullptr);
    // The callback runs only once the text is there, so a sum other than zero ends the wait.
    for (; !s_checksum; std::this_thread::yield()) TextUpdate(16);

    UErrorCode status = U_ZERO_ERROR;
    const icu::MessageFormat format(u"{0} offers {1, plural, one{# coin} other{# coins}} for the lantern.",
                                    icu::Locale::getUS(), status);
    BenchCompare(
        "TextDecode", 2,
        [&] {
            TextDecode(TextEncode(OFFER, {{TEXT_STR1, u"Maren"}, {TEXT_NUM1, coins}}), AddToChecksum,
                       nullptr);
            TextBufferRecycle();
        },
        [&] {
            const icu::Formattable arguments[] = {icu::UnicodeString(u"Maren"), static_cast<i32>(coins)};
            icu::UnicodeString text;
            icu::FieldPosition ignored;
            DoNotOptimize(format.format(arguments, 2, text, ignored, status).length());
        });
}
