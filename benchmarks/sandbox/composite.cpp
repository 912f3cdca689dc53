// What it costs when somebody comes into sight, dressed, and his files have been used before.
#include "base/archive/file.h"
#include "base/rtl/prop.h"
#include "bench.h"
#include "host/system/clock.h"
#include "qv/composite/cps.h"
#include <algorithm>
#include <filesystem>

BENCH(Composite) {
    constexpr f64  WANTED_SECONDS = 0.016 * 0.03;  // a share of a frame
    std::u16string path = u"C:";
    for (const char c :
         (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sandbox.dat").string())
        path += c == '/' ? u'\\' : static_cast<char16_t>(c);
    const HArchive archive = FileOpenArchive(path.c_str(), FILE_OPEN_READ);
    FileSetDefaultArchive(archive);
    PropContext * const context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    PropContextSet(context);
    TArray<HGrModel> renderables;
    const auto       dress = [&] {
        HModel                 model;
        const HCompositePlayer person = CpsCreatePlayer(0, false, 0, {}, &model, nullptr);
        for (const u32 id : {6u, 7u, 8u, 9u, 127u}) CpsSetItem(person, id, 6, CPS_MATERIAL_DEFAULT);
        renderables.Clear();
        ModelAnimate(model, 0, &renderables, 0);
        HandleClose(model);
        return person;
    };
    const HCompositePlayer first = dress();  // keeps the files
    f64                    fastest = 1;
    for (u32 i = 0; i < 300; ++i) {
        const u64  start = HostCounter();
        const auto person = dress();
        fastest = std::min(fastest, static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY);
        HandleClose(person);
    }
    BenchReport("people_dressed_per_s", 1 / fastest, 1 / WANTED_SECONDS, 1);
    HandleClose(first);
    CpsShutdown();
    ModelShutdown();
    PropContextSet(nullptr);
    PropContextDestroy(context);
    FileSetDefaultArchive(nullptr);
    HandleClose(archive);
}
