#include "sandbox/content/sounds/sounds.h"
#include "sandbox/builder/sound/wave.h"

// Lists sound files with the names by which scripts refer to them.
static std::string FormatScriptFileList(const char * name, u32 firstFileId, u32 count) {
    std::string files;
    for (u32 i = 0; i < count; ++i)
        files += "file " + std::string(name) + (count > 1 ? std::to_string(i) : "") + " " +
                 std::to_string(firstFileId + i) + "\n";
    return files;
}

static void WriteWorldSoundScripts() {
    constexpr u32 FILE_PREGAME_MUSIC = 134812;
    const std::string music = FormatScriptFileList("login", SOUND_MUSIC + MUSIC_LOGIN, 1) +
                              FormatScriptFileList("town", SOUND_MUSIC + MUSIC_TOWN, 1) +
                              FormatScriptFileList("wilds", SOUND_MUSIC + MUSIC_WILDS, 1) +
                              FormatScriptFileList("fight", SOUND_MUSIC + MUSIC_FIGHT, 1) +
                              FormatScriptFileList("creation", SOUND_MUSIC + MUSIC_CREATION, CREATION_MOODS);
    std::string nature;
    const struct {
        const char * name;
        NatureSound first;
        u32 count;
    } NATURE[] = {{"sea", NATURE_SEA, 1},       {"wind", NATURE_WIND, 1},   {"surf", NATURE_SURF, 1},
                  {"fire", NATURE_FIRE, 1},     {"crowd", NATURE_CROWD, 1}, {"crickets", NATURE_CRICKETS, 1},
                  {"gull", NATURE_GULL, 3},     {"bird", NATURE_BIRD, 3},   {"creak", NATURE_CREAK, 3},
                  {"hammer", NATURE_HAMMER, 3}, {"frog", NATURE_FROG, 3},   {"bell", NATURE_BELL, 3}};
    for (const auto & [name, first, count] : NATURE)
        nature += FormatScriptFileList(name, SOUND_NATURE + first, count);
    SoundWriteScript(SOUND_WORLD_MUSIC, music + ContentReadSource("world.script"));
    SoundWriteScript(SOUND_TOWN, nature + ContentReadSource("town.script"));
    SoundWriteScript(SOUND_WILDS, nature + ContentReadSource("wilds.script"));
    SoundWriteScript(SOUND_SHORE, nature + ContentReadSource("shore.script"));
    SoundWriteScript(SOUND_FORGE, nature + ContentReadSource("forge.script"));
    SoundWriteScript(SOUND_MARKET, nature + ContentReadSource("market.script"));
    ContentSetDownloadTime(DOWNLOAD_AT_START);
    SoundWriteScript(FILE_PREGAME_MUSIC, music + ContentReadSource("pregame.script"));
    for (const auto & [file, name] : {std::pair{175192, "categories.ini"}, std::pair{175191, "rooms.ini"}}) {
        const std::string text = ContentReadSource(name);
        ContentWrite(static_cast<u32>(file), text);
    }
}

void ContentWriteAll() {
    WriteMusic();  // first, since it writes files that new clients need
    WriteNatureSounds(), WriteFootstepSounds(), WriteHitSounds(), WriteVoiceSounds();
    WriteWorldSoundScripts();
    WriteInterfaceSounds();
}
