// A script is a row of instructions for a small stack machine: an opcode, and for some a number behind it. Whatever a
// file says there, it can only make sounds: all numbers are brought into their ranges, and a script that does not
// wait, jumps into nowhere or is cut off ends.
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "base/services/riff.h"
#include "engine/sound/sndint.h"
#include "engine/sound/sndopcode.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

constexpr u32 MOST_INSTRUCTIONS = 499;  // without a pause
constexpr u32 MOST_SCRIPTS = 1024, MOST_DEPTH = 8;
constexpr u32 CHILDREN_MS = 100, WAIT_SOUNDS_MS = 500;

struct SndScriptCode {
    bool isFromArchive = false;
    char16_t folder[MAX_PATH] = {};  // of a file on disk
    std::vector<u8> code;
    std::u16string chars;
    std::vector<u32> strings;  // where each begins
};

static RandomStream s_random = {1, 1};
void SndScriptsSeed(u32 seed) { RandomStreamInit(&s_random, seed); }

static i32 Random(i32 a, i32 b) {  // both can come
    const u32 low = static_cast<u32>(std::min(a, b)), span = static_cast<u32>(std::max(a, b)) - low;
    return static_cast<i32>(low + RandomStreamRange(&s_random, 0, std::min(span, 0x7FFFFFFEu)));
}

// --- Code ---------------------------------------------------------------------------------------------

std::shared_ptr<const SndScriptCode> SndScriptCompile(const char16_t * filename, const void * data,
                                                      u32 bytes) {
    const HandleOwner<HRiff> riff = RiffOpen(RIFF_OPEN_SHARED, bytes, data);
    const auto result = std::make_shared<SndScriptCode>();
    u32 count = 0;
    result->isFromArchive = ExtractArchiveFileId(filename) != 0;
    if (!result->isFromArchive) PathGetDir(result->folder, filename, MAX_PATH);
    if (!riff) return result;
    if (const void * const chars = RiffLockChunk(riff, SND_SCRIPT_STRINGS, &count)) {
        result->chars.resize(count / 2);
        std::memcpy(result->chars.data(), chars, count / 2 * 2);
        for (u32 at = 0; at < result->chars.size(); at += StrLen(result->chars.c_str() + at) + 1)
            result->strings.push_back(at);
    }
    if (const void * const code = RiffLockChunk(riff, SND_SCRIPT_CODE, &count)) {
        result->code.resize(count);
        std::memcpy(result->code.data(), code, count);
    }
    return result;
}

// A script of the archive plays what lies there, one from disk what lies beside or below it.
static bool GetFile(const SndScriptCode & code, i32 index, char16_t (&path)[MAX_PATH]) {
    if (index < 0 || static_cast<u32>(index) >= code.strings.size()) return false;
    const char16_t * const text = code.chars.c_str() + code.strings[static_cast<u32>(index)];
    if (code.isFromArchive) {
        StrCopy(path, text, MAX_PATH);
        return ExtractArchiveFileId(text) != 0;
    }
    char16_t folder[MAX_PATH], joined[MAX_PATH];
    if (!text[0] || !PathIsRelative(text)) return false;
    PathCombine(joined, code.folder, text, MAX_PATH);
    if (!PathFromString(folder, code.folder, MAX_PATH) || !PathFromString(path, joined, MAX_PATH))
        return false;
    u32 chars = StrLen(folder);
    while (chars && folder[chars - 1] == u'\\') --chars;
    return !StrCmpI(path, folder, chars) && path[chars] == u'\\';
}

static PriQ<CSound, &CSound::inScripts, PriQTime> s_scripts;
static CSound * s_running;                  // null also when it has ended itself
static std::unique_ptr<SndScript> s_ended;  // and its script, until it has returned

// --- A script that runs -------------------------------------------------------------------------------

SndScript::SndScript(std::shared_ptr<const SndScriptCode> code, const SndRequest & owner)
    : m_code(std::move(code)),
      m_baseFlags(
          (owner.flags & (SND_FLAG_HANDLELESS | SND_FLAG_AMPLITUDE | SND_FLAG_PATIENT | SND_FLAG_IMPORTANT)) |
          SND_TYPE_EFFECT) {
    m_request.flags = m_baseFlags;
    m_request.position = owner.position;
    m_request.distanceScale = owner.distanceScale;
    m_request.volume = owner.volume;
}

SndScript::~SndScript() { Close(); }

void SndScript::Close() {
    for (const HSound child : std::exchange(m_children, {})) HandleClose(child);
    SndMusicClose(std::exchange(m_music, 0));
}

void SndScript::Stop(u32 fadeMs) {
    m_counter = -1;
    for (const HSound child : m_children) SndSoundStop(child, fadeMs);
    Close();
}

void SndScript::Restart() {
    Close();
    m_counter = 0;
    m_stackCount = 0;
    std::fill(std::begin(m_stack), std::end(m_stack), 0);
    std::fill(std::begin(m_vars), std::end(m_vars), 0);
}

void SndScript::SetPosition(const Coord3f & position) {
    m_request.position = position;
    for (const HSound child : m_children) SndSoundSetPosition(child, position);
}
void SndScript::SetVolume(f32 volume) {
    m_request.volume = SndToLevel(volume);
    for (const HSound child : m_children) SndSoundSetVolume(child, volume);
    SndMusicSetVolume(m_music, volume);
}
void SndScript::SetVar(u32 key, i32 value) { m_namedVars.Set(key, value); }

f32 SndScript::GetAmplitude() const {
    for (const HSound child : m_children)
        if (const f32 amplitude = SndSoundGetAmplitude(child)) return amplitude;
    return 0;
}

void SndScript::CloseEnded() {
    std::erase_if(m_children, [](HSound child) {
        const bool isPlaying = SndSoundIsPlaying(child);
        if (!isPlaying) HandleClose(child);
        return !isPlaying;
    });
    if (m_music && !SndMusicIsAlive(m_music)) m_music = 0;
}

// --- Instructions -------------------------------------------------------------------------------------

struct SndInterpreter {
    SndScript & s;
    SndRequest & request = s.m_request;
    i32 next = 0;
    i32 operand = 0;
    u32 wait = 0;  // set: it pauses

    i32 Pop() { return s.m_stackCount ? s.m_stack[--s.m_stackCount] : s.m_stack[0]; }
    i32 & Top() { return s.m_stack[s.m_stackCount ? s.m_stackCount - 1 : 0]; }
    void Push(i32 value) {
        if (s.m_stackCount < std::size(s.m_stack)) s.m_stack[s.m_stackCount++] = value;
    }
    u32 PopUnsigned() { return static_cast<u32>(Pop()); }
    u32 PopMs() { return static_cast<u32>(std::max(Pop(), 0)); }
    // Outside its range a number is the least of it.
    i32 PopIn(i32 low, i32 high) {
        const i32 value = Pop();
        return value < low || value > high ? low : value;
    }
    f32 PopShare(f32 low, f32 high) {
        const f32 value = static_cast<f32>(Pop()) / 100;
        return value >= low && value <= high ? value : low;
    }
    f32 PopGain() { return std::clamp(static_cast<f32>(Pop()) / 100, 0.0f, 1.0f); }
    i32 & Var() { return s.m_vars[static_cast<u32>(operand) < std::size(s.m_vars) ? operand : 0]; }
    void Jump(bool doesJump) {
        if (doesJump) next = operand;
    }

    void AddKey(SndEnvelopeKind kind, f32 value, u32 ms, u32 flags) {
        constexpr usize MOST_KEYS = 1024;
        if (request.envelopes[kind].keys.size() < MOST_KEYS) request.envelopes[kind].Add(value, ms);
        request.flags |= flags;
    }

    void SetCategory(u32 id) {
        request.category = id;
        request.flags = (request.flags & ~SND_FLAG_TYPE) | SndCategoryGet(id)->type | SND_FLAG_CATEGORY;
    }

    void Play(i32 index) {
        char16_t path[MAX_PATH];
        if ((request.flags & SND_FLAG_TYPE) == SND_TYPE_MUSIC) {
            request.flags |= SND_FLAG_OWN_MUSIC;
            PlayMusic(index, 0, 0, 0);
        } else if (GetFile(*s.m_code, index, path)) {
            constexpr usize MOST_CHILDREN = 256;
            const u32 category = request.flags & SND_FLAG_CATEGORY ? request.category : SND_CATEGORY_DEFAULT;
            SndRequest child = request;
            child.flags |= SndCategoryGet(category)->flags3d;
            if (s.m_children.size() < MOST_CHILDREN)
                if (const HSound sound = SndPlayRequest(path, &child)) s.m_children.push_back(sound);
        }
        request.flags = s.m_baseFlags;
        for (SndEnvelope & envelope : request.envelopes) envelope = {};
    }
    void PlayMusic(i32 index, i32 x, i32 y, i32 z) {
        char16_t path[MAX_PATH];
        if (!GetFile(*s.m_code, index, path)) return;
        request.flags = (request.flags & ~SND_FLAG_TYPE) | SND_TYPE_MUSIC;
        SndMusicSetPluginValues(x, y, z);
        SndMusicClose(s.m_music);
        s.m_music = SndMusicOpen(path, request);
    }

    static i32 RandomOther(i32 a, i32 b, i32 other) {
        const i64 low = std::min(a, b), high = std::max(a, b);
        i64 value = Random(a, b);
        if (value != other) return static_cast<i32>(value);
        const i64 most = std::min<i64>(std::max<i64>(high - low - 1, 1), 0x7FFFFFFE);
        value += Random(1, static_cast<i32>(most));
        return static_cast<i32>(value > high ? std::max(value - (high - low + 1), low) : value);
    }

    void Run(u8 opcode);
    void RunSound(u8 opcode);
    void RunWorld(u8 opcode);
};

// Numbers and jumps. What is computed wraps.
void SndInterpreter::Run(u8 opcode) {
    switch (opcode) {
    case SND_OP_PUSH_VAR: return Push(Var());
    case SND_OP_STORE_VAR: Var() = Top(); return;
    case SND_OP_PUSH: return Push(operand);
    case SND_OP_DROP: Pop(); return;
    case SND_OP_ADD: {
        const u32 b = PopUnsigned();
        Top() = static_cast<i32>(static_cast<u32>(Top()) + b);
        return;
    }
    case SND_OP_SUB: {
        const u32 b = PopUnsigned();
        Top() = static_cast<i32>(static_cast<u32>(Top()) - b);
        return;
    }
    case SND_OP_LESS: {
        const i32 b = Pop();
        Top() = Top() < b;
        return;
    }
    case SND_OP_EQUAL: {
        const i32 b = Pop();
        Top() = Top() == b;
        return;
    }
    case SND_OP_NOT_EQUAL: {
        const i32 b = Pop();
        Top() = Top() != b;
        return;
    }
    case SND_OP_JUMP_IF_ZERO: return Jump(Pop() == 0);
    case SND_OP_JUMP_IF_NOT_ZERO: return Jump(Pop() != 0);
    case SND_OP_JUMP: return Jump(true);
    case SND_OP_END: next = -1; return;
    case SND_OP_WAIT: {
        constexpr i32 LONGEST = 300000;
        const bool hasTime = s.m_stackCount;
        const i32 ms = Pop();
        wait = hasTime && ms >= 1 && ms <= LONGEST ? static_cast<u32>(ms) : 1;
        if (wait != static_cast<u32>(ms) || !hasTime) next = -1;
        return;
    }
    case SND_OP_RANDOM: {
        const i32 b = Pop(), a = Pop();
        return Push(Random(a, b));
    }
    case SND_OP_RANDOM_OTHER: {
        const i32 a = Pop(), b = Pop(), other = Pop();
        return Push(RandomOther(a, b, other));
    }
    default: return RunSound(opcode);
    }
}

// How the next sound is played.
void SndInterpreter::RunSound(u8 opcode) {
    constexpr f32 LOWEST_PITCH = 0.2f, HIGHEST_PITCH = 2, SCALE_UNIT = 12;
    switch (opcode) {
    case SND_OP_PLAY: return Play(Pop());
    case SND_OP_PAN:
        request.pan = PopShare(-1, 1);
        request.flags |= SND_FLAG_PAN;
        return;
    case SND_OP_VOLUME:
        request.volumeOffset = SndToLevel(PopShare(0, 1));
        request.flags |= SND_FLAG_VOLUME;
        return;
    case SND_OP_VOLUME_LEVEL:
        request.volumeOffset = PopIn(SND_SILENT, 0);
        request.flags |= SND_FLAG_VOLUME;
        return;
    case SND_OP_PITCH:
        request.pitchScale = PopShare(LOWEST_PITCH, HIGHEST_PITCH);
        request.flags |= SND_FLAG_PITCH;
        return;
    case SND_OP_MODE_3D: {
        const i32 mode = Pop();
        if (request.flags & SND_FLAG_PAN || mode < 1 || mode > 2) return;
        request.flags |= SND_FLAG_3D | SND_FLAG_SCALE | (mode == 2 ? SND_FLAG_MOVING : 0);
        return;
    }
    case SND_OP_LOOP:
        request.durationMs = PopMs();
        if (request.durationMs)
            request.flags |= SND_FLAG_TIMED;
        else if (!(s.m_baseFlags & SND_FLAG_HANDLELESS))
            request.flags |= SND_FLAG_LOOPING;
        return;
    case SND_OP_VOLUME_KEY: {
        const i32 value = PopIn(SND_SILENT, 0);
        return AddKey(SND_ENVELOPE_VOLUME, static_cast<f32>(value), PopMs(),
                      SND_FLAG_VOLUME | SND_FLAG_VOLUME_ENVELOPE);
    }
    case SND_OP_PAN_KEY: {
        const f32 value = PopShare(-1, 1);
        return AddKey(SND_ENVELOPE_PAN, value, PopMs(), SND_FLAG_PAN | SND_FLAG_PAN_ENVELOPE);
    }
    case SND_OP_PITCH_KEY: {
        const f32 value = PopShare(LOWEST_PITCH, HIGHEST_PITCH);
        return AddKey(SND_ENVELOPE_PITCH, value, PopMs(), SND_FLAG_PITCH | SND_FLAG_PITCH_ENVELOPE);
    }
    case SND_OP_CATEGORY: return SetCategory(PopUnsigned());
    case SND_OP_AMPLITUDE: request.flags |= SND_FLAG_AMPLITUDE; return;
    case SND_OP_SCALE: request.distanceScale = static_cast<f32>(Pop()) * SCALE_UNIT; return;
    case SND_OP_PUSH_IMPORTANT: return Push(static_cast<i32>(request.flags & SND_FLAG_IMPORTANT));
    default: return RunWorld(opcode);
    }
}

// What others see: music, rooms, variables.
void SndInterpreter::RunWorld(u8 opcode) {
    switch (opcode) {
    case SND_OP_PUSH_MUSIC_MODE: return Push(SndGetMusicMode());
    case SND_OP_PUSH_MUSIC_TRACK: return Push(SndGetGlobalVar(SND_VAR_MUSIC_TRACK));
    case SND_OP_TEST_MUSIC_TRACK:
        return Push(static_cast<i32>(1u << (PopUnsigned() & 31)) & SndGetGlobalVar(SND_VAR_MUSIC_TRACK));
    case SND_OP_SET_MUSIC_MODE: return SndSetMusic(Pop(), 0);
    case SND_OP_MUSIC: {
        const i32 index = Pop(), x = Pop(), y = Pop(), z = Pop();
        return PlayMusic(index, x, y, z);
    }
    case SND_OP_PUSH_MUSIC_ALIVE: return Push(s.m_music && SndMusicIsAlive(s.m_music));
    case SND_OP_MUSIC_STOP_ALL: return SndMusicStopAll();
    case SND_OP_MUSIC_FADE_ALL: return SndMusicFadeAll(PopMs());
    case SND_OP_WAIT_SOUNDS:
        s.CloseEnded();
        if (!s.IsBusy()) return;
        wait = WAIT_SOUNDS_MS;
        --next;
        return;
    case SND_OP_ROOM:
        s.room = Pop();
        s.hasNewRoom = true;
        return;
    case SND_OP_CALLBACK: return SndCallbackInvoke(PopUnsigned());
    case SND_OP_FADE_TYPE: {
        const u32 type = PopUnsigned();
        const f32 scale = PopGain();
        const u32 ms = PopMs();
        if (type < SND_TYPES) SndFadeType(static_cast<SndType>(type), scale, ms);
        return;
    }
    case SND_OP_FADE_OCCLUSION: {
        const f32 gain = PopGain();
        return SndRoomsSetOcclusionLimit(gain, PopMs());
    }
    case SND_OP_SET_VAR: {
        const u32 key = PopUnsigned();
        return s.m_namedVars.Set(key, Pop());
    }
    case SND_OP_GET_VAR: return Push(s.m_namedVars.Get(PopUnsigned()));
    case SND_OP_SET_GLOBAL: {
        const u32 key = PopUnsigned();
        SndSetGlobalVar(key, Pop());
        return;
    }
    case SND_OP_GET_GLOBAL: return Push(SndGetGlobalVar(PopUnsigned()));
    default: Pop(); return;  // a type that nobody asks for
    }
}

u32 SndScript::Run() {
    CloseEnded();
    const std::vector<u8> & code = m_code->code;
    for (u32 count = 0; m_counter >= 0 && static_cast<u32>(m_counter) < code.size(); ++count) {
        const u32 at = static_cast<u32>(m_counter);
        const u8 opcode = code[at];
        const u32 operandBytes = opcode < SND_OPS ? SND_OP_BYTES[opcode] : 0;
        if (opcode >= SND_OPS || at + 1 + operandBytes > code.size() || count == MOST_INSTRUCTIONS) break;
        SndInterpreter interpreter{*this};
        interpreter.next = static_cast<i32>(at + 1 + operandBytes);
        std::memcpy(&interpreter.operand, code.data() + at + 1, operandBytes);
        interpreter.Run(opcode);
        if (m_isDropped) return 0;
        m_counter = interpreter.next;
        if (interpreter.wait) return interpreter.wait;
    }
    m_counter = -1;
    return IsBusy() ? CHILDREN_MS : 0;
}

// --- All of them --------------------------------------------------------------------------------------

void SndScriptsAdd(CSound * sound) { s_scripts.Insert(sound, SndGetNow()); }
void SndScriptsRemove(CSound * sound) {
    if (sound->inScripts.IsLinked()) s_scripts.Remove(sound);
    if (s_running != sound) return;
    s_running = nullptr;
    s_ended = std::move(sound->script);
    s_ended->m_isDropped = true;
}
u32 SndScriptsCount() { return s_scripts.Count(); }
CSound * SndScriptsHead() { return s_scripts.Head(); }
// Whatever they waited for, they run soon. One that begins again ends those that it has played, and the others change
// places: all are looked at anew.
void SndScriptsRestart() {
    static u32 s_round;
    ++s_round;
    for (u32 i = 0; i < s_scripts.Count(); ++i) {
        CSound * const sound = s_scripts.At(i);
        if (std::exchange(sound->script->restartRound, s_round) == s_round) continue;
        sound->script->Restart();
        s_scripts.Update(sound, SndGetNow());
        i = ~0u;
    }
}
u32 SndScriptsDepth() { return s_running ? s_running->depth + 1 : 0; }

static u32 RunOne(CSound * sound) {
    // Who has waited begins to count anew.
    if (std::exchange(sound->isStarted, true)) sound->depth = 0;
    if (sound->depth > MOST_DEPTH || s_scripts.Count() > MOST_SCRIPTS) return 0;
    return sound->script->Run();
}

void SndScriptsRun() {
    for (u32 runs = 0; runs < MOST_SCRIPTS && !s_scripts.IsEmpty(); ++runs) {
        if (TimeIsBefore(SndGetNow(), s_scripts.HeadKey())) return;
        CSound * const sound = s_running = s_scripts.Head();
        const u32 wait = RunOne(sound);
        s_ended.reset();
        if (!std::exchange(s_running, nullptr)) continue;
        if (std::exchange(sound->script->hasNewRoom, false)) SndRoomsAddEmitter(sound);
        if (wait)
            s_scripts.Update(sound, SndGetNow() + wait);
        else
            delete sound;
    }
}
