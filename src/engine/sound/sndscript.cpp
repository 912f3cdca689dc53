// Interpreter for the bytecode of sound scripts (sndopcode.h). Faulty scripts can do no harm: operands are limited to
// valid ranges, and a script ends when it runs too long without waiting, jumps out of its code or is truncated.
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

constexpr u32 MAX_INSTRUCTIONS_PER_RUN = 499;
constexpr u32 MAX_SCRIPTS = 1024, MAX_NESTING_DEPTH = 8;
constexpr u32 END_CHECK_INTERVAL_MS = 100, SOUNDS_CHECK_INTERVAL_MS = 500;
constexpr u32 INHERITED_FLAGS =
    SND_FLAG_HANDLELESS | SND_FLAG_AMPLITUDE | SND_FLAG_NO_INTERRUPT | SND_FLAG_IMPORTANT;

struct SndScriptCode {
    bool isFromArchive = false;
    char16_t baseFolder[MAX_PATH] = {};  // empty for archive files
    std::vector<u8> bytecode;
    std::u16string stringTable;
    std::vector<u32> stringOffsets;
};

static RandomStream s_random = {1, 1};
void SndScriptsSeedRandom(u32 seed) { RandomStreamInit(&s_random, seed); }

static i32 GetRandomInRange(i32 a, i32 b) {  // both included, in any order
    const u32 low = static_cast<u32>(std::min(a, b)), span = static_cast<u32>(std::max(a, b)) - low;
    return static_cast<i32>(low + RandomStreamRange(&s_random, 0, std::min(span, 0x7FFFFFFEu)));
}

// --- Loading ------------------------------------------------------------------------------------------

std::shared_ptr<const SndScriptCode> SndScriptLoad(const char16_t * filename, const void * data, u32 bytes) {
    const HandleOwner<HRiff> riff = RiffOpen(RIFF_OPEN_NO_COPY, bytes, data);
    const auto script = std::make_shared<SndScriptCode>();
    u32 chunkBytes = 0;
    script->isFromArchive = ExtractArchiveFileId(filename) != 0;
    if (!script->isFromArchive) PathGetDir(script->baseFolder, filename, MAX_PATH);
    if (!riff) return script;
    if (const void * const strings = RiffLockChunk(riff, SND_SCRIPT_STRINGS, &chunkBytes)) {
        script->stringTable.resize(chunkBytes / 2);
        std::memcpy(script->stringTable.data(), strings, chunkBytes / 2 * 2);
        for (u32 offset = 0; offset < script->stringTable.size();
             offset += StrLen(script->stringTable.c_str() + offset) + 1)
            script->stringOffsets.push_back(offset);
    }
    if (const void * const instructions = RiffLockChunk(riff, SND_SCRIPT_CODE, &chunkBytes)) {
        script->bytecode.resize(chunkBytes);
        std::memcpy(script->bytecode.data(), instructions, chunkBytes);
    }
    return script;
}

// Scripts in the archive can only play archive files. Scripts on disk can only play files in or below their folder.
static bool GetSoundPath(const SndScriptCode & code, i32 stringIndex, char16_t (&path)[MAX_PATH]) {
    if (stringIndex < 0 || static_cast<u32>(stringIndex) >= code.stringOffsets.size()) return false;
    const char16_t * const name =
        code.stringTable.c_str() + code.stringOffsets[static_cast<u32>(stringIndex)];
    if (code.isFromArchive) {
        StrCopy(path, name, MAX_PATH);
        return ExtractArchiveFileId(name) != 0;
    }
    char16_t folder[MAX_PATH], joinedPath[MAX_PATH];
    if (!name[0] || !PathIsRelative(name)) return false;
    PathCombine(joinedPath, code.baseFolder, name, MAX_PATH);
    if (!PathFromString(folder, code.baseFolder, MAX_PATH) || !PathFromString(path, joinedPath, MAX_PATH))
        return false;
    u32 folderChars = StrLen(folder);
    while (folderChars && folder[folderChars - 1] == u'\\') --folderChars;
    return !StrCmpI(path, folder, folderChars) && path[folderChars] == u'\\';
}

static PriQ<CSound, &CSound::scriptLink, PriQTime> s_scriptQueue;
static CSound * s_runningSound;                     // null when its own script has deleted it
static std::unique_ptr<SndScript> s_deletedScript;  // keeps the script of the deleted sound until it returns

// --- SndScript ----------------------------------------------------------------------------------------

SndScript::SndScript(std::shared_ptr<const SndScriptCode> code, const SndPlayRequest & ownerRequest)
    : m_code(std::move(code)), m_baseFlags((ownerRequest.flags & INHERITED_FLAGS) | SND_TYPE_EFFECT) {
    m_nextSound.flags = m_baseFlags;
    m_nextSound.position = ownerRequest.position;
    m_nextSound.distanceScale = ownerRequest.distanceScale;
    m_nextSound.volume = ownerRequest.volume;
}

SndScript::~SndScript() { CloseSounds(); }

void SndScript::CloseSounds() {
    for (const HSound child : std::exchange(m_childSounds, {})) HandleClose(child);
    SndMusicClose(std::exchange(m_musicId, 0));
}

void SndScript::Stop(u32 fadeMs) {
    m_programCounter = -1;
    for (const HSound child : m_childSounds) SndSoundStop(child, fadeMs);
    CloseSounds();
}

void SndScript::Restart() {
    CloseSounds();
    m_programCounter = 0;
    m_stackSize = 0;
    std::fill(std::begin(m_stack), std::end(m_stack), 0);
    std::fill(std::begin(m_localVars), std::end(m_localVars), 0);
}

void SndScript::SetPosition(const Coord3f & position) {
    m_nextSound.position = position;
    for (const HSound child : m_childSounds) SndSoundSetPosition(child, position);
}
void SndScript::SetVolume(f32 volume) {
    m_nextSound.volume = SndGainToMillibels(volume);
    for (const HSound child : m_childSounds) SndSoundSetVolume(child, volume);
    SndMusicSetVolume(m_musicId, volume);
}
void SndScript::SetVar(u32 key, i32 value) { m_namedVars.Set(key, value); }

f32 SndScript::GetAmplitude() const {
    for (const HSound child : m_childSounds)
        if (const f32 amplitude = SndSoundGetAmplitude(child)) return amplitude;
    return 0;
}

void SndScript::CloseEndedSounds() {
    std::erase_if(m_childSounds, [](HSound child) {
        const bool isPlaying = SndSoundIsPlaying(child);
        if (!isPlaying) HandleClose(child);
        return !isPlaying;
    });
    if (m_musicId && !SndMusicIsAlive(m_musicId)) m_musicId = 0;
}

// --- Instructions -------------------------------------------------------------------------------------

struct SndInterpreter {
    SndScript & script;
    SndPlayRequest & nextSound = script.m_nextSound;
    i32 programCounter = 0;  // offset of the next instruction
    i32 operand = 0;
    u32 waitMs = 0;  // not 0: the script pauses

    i32 Pop() { return script.m_stackSize ? script.m_stack[--script.m_stackSize] : script.m_stack[0]; }
    i32 & Top() { return script.m_stack[script.m_stackSize ? script.m_stackSize - 1 : 0]; }
    void Push(i32 value) {
        if (script.m_stackSize < std::size(script.m_stack)) script.m_stack[script.m_stackSize++] = value;
    }
    u32 PopUnsigned() { return static_cast<u32>(Pop()); }
    u32 PopMs() { return static_cast<u32>(std::max(Pop(), 0)); }
    // A value outside the range becomes the minimum.
    i32 PopInRange(i32 low, i32 high) {
        const i32 value = Pop();
        return value < low || value > high ? low : value;
    }
    f32 PopFraction(f32 low, f32 high) {  // from an operand in percent
        const f32 value = static_cast<f32>(Pop()) / 100;
        return value >= low && value <= high ? value : low;
    }
    f32 PopGain() { return std::clamp(static_cast<f32>(Pop()) / 100, 0.0f, 1.0f); }
    i32 & GetLocalVar() {
        return script.m_localVars[static_cast<u32>(operand) < std::size(script.m_localVars) ? operand : 0];
    }
    void JumpIf(bool condition) {
        if (condition) programCounter = operand;
    }

    void AddEnvelopeKey(SndEnvelopeKind kind, f32 value, u32 timeMs, u32 flags) {
        constexpr usize MAX_KEYS = 1024;
        if (nextSound.envelopes[kind].keys.size() < MAX_KEYS) nextSound.envelopes[kind].AddKey(value, timeMs);
        nextSound.flags |= flags;
    }

    void SetCategory(u32 id) {
        nextSound.category = id;
        nextSound.flags = (nextSound.flags & ~SND_TYPE_MASK) | SndCategoryGet(id)->type | SND_FLAG_CATEGORY;
    }

    void PlaySound(i32 stringIndex) {
        char16_t path[MAX_PATH];
        if ((nextSound.flags & SND_TYPE_MASK) == SND_TYPE_MUSIC) {
            nextSound.flags |= SND_FLAG_NO_PLUGIN;
            PlayMusic(stringIndex, 0, 0, 0);  // no plugin, so its values do not matter
        } else if (GetSoundPath(*script.m_code, stringIndex, path)) {
            constexpr usize MAX_CHILDREN = 256;
            const u32 category =
                nextSound.flags & SND_FLAG_CATEGORY ? nextSound.category : SND_CATEGORY_DEFAULT;
            SndPlayRequest childRequest = nextSound;
            childRequest.flags |= SndCategoryGet(category)->flags3d;
            if (script.m_childSounds.size() < MAX_CHILDREN)
                if (const HSound sound = SndPlayWithParams(path, &childRequest))
                    script.m_childSounds.push_back(sound);
        }
        nextSound.flags = script.m_baseFlags;
        for (SndEnvelope & envelope : nextSound.envelopes) envelope = {};
    }
    void PlayMusic(i32 stringIndex, i32 value1, i32 value2, i32 value3) {
        char16_t path[MAX_PATH];
        if (!GetSoundPath(*script.m_code, stringIndex, path)) return;
        nextSound.flags = (nextSound.flags & ~SND_TYPE_MASK) | SND_TYPE_MUSIC;
        SndMusicSetPluginValues(value1, value2, value3);
        SndMusicClose(script.m_musicId);
        script.m_musicId = SndMusicOpen(path, nextSound);
    }

    static i32 GetRandomExcept(i32 a, i32 b, i32 excluded) {
        const i64 low = std::min(a, b), high = std::max(a, b);
        i64 value = GetRandomInRange(a, b);
        if (value != excluded) return static_cast<i32>(value);
        const i64 maxOffset = std::min<i64>(std::max<i64>(high - low - 1, 1), 0x7FFFFFFE);
        value += GetRandomInRange(1, static_cast<i32>(maxOffset));
        return static_cast<i32>(value > high ? std::max(value - (high - low + 1), low) : value);
    }

    void Execute(u8 opcode);
    void ExecuteSoundInstruction(u8 opcode);
    void ExecuteGlobalInstruction(u8 opcode);
};

// Arithmetic, which wraps on overflow, and control flow.
void SndInterpreter::Execute(u8 opcode) {
    switch (opcode) {
    case SND_OP_PUSH_VAR: return Push(GetLocalVar());
    case SND_OP_STORE_VAR: GetLocalVar() = Top(); return;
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
    case SND_OP_JUMP_IF_ZERO: return JumpIf(Pop() == 0);
    case SND_OP_JUMP_IF_NOT_ZERO: return JumpIf(Pop() != 0);
    case SND_OP_JUMP: return JumpIf(true);  // always
    case SND_OP_END: programCounter = -1; return;
    case SND_OP_WAIT: {
        constexpr i32 MAX_WAIT_MS = 300000;
        const bool hasOperand = script.m_stackSize;
        const i32 ms = Pop();
        waitMs = hasOperand && ms >= 1 && ms <= MAX_WAIT_MS ? static_cast<u32>(ms) : 1;
        if (waitMs != static_cast<u32>(ms) || !hasOperand) programCounter = -1;
        return;
    }
    case SND_OP_RANDOM: {
        const i32 b = Pop(), a = Pop();
        return Push(GetRandomInRange(a, b));
    }
    case SND_OP_RANDOM_OTHER: {
        const i32 a = Pop(), b = Pop(), excluded = Pop();
        return Push(GetRandomExcept(a, b, excluded));
    }
    default: return ExecuteSoundInstruction(opcode);
    }
}

// Playback and the settings of the next sound.
void SndInterpreter::ExecuteSoundInstruction(u8 opcode) {
    constexpr f32 MIN_PITCH = 0.2f, MAX_PITCH = 2, UNITS_PER_FOOT = 12;
    switch (opcode) {
    case SND_OP_PLAY: return PlaySound(Pop());
    case SND_OP_PAN:
        nextSound.pan = PopFraction(-1, 1);
        nextSound.flags |= SND_FLAG_PAN;
        return;
    case SND_OP_VOLUME:
        nextSound.volumeOffset = SndGainToMillibels(PopFraction(0, 1));
        nextSound.flags |= SND_FLAG_VOLUME;
        return;
    case SND_OP_VOLUME_LEVEL:
        nextSound.volumeOffset = PopInRange(SND_SILENT, 0);
        nextSound.flags |= SND_FLAG_VOLUME;
        return;
    case SND_OP_PITCH:
        nextSound.pitchScale = PopFraction(MIN_PITCH, MAX_PITCH);
        nextSound.flags |= SND_FLAG_PITCH;
        return;
    case SND_OP_MODE_3D: {
        const i32 mode = Pop();
        if (nextSound.flags & SND_FLAG_PAN || mode < 1 || mode > 2) return;
        nextSound.flags |= SND_FLAG_3D | SND_FLAG_SCALE | (mode == 2 ? SND_FLAG_MOVING : 0);
        return;
    }
    case SND_OP_LOOP:
        nextSound.durationMs = PopMs();
        if (nextSound.durationMs)
            nextSound.flags |= SND_FLAG_TIMED;
        else if (!(script.m_baseFlags & SND_FLAG_HANDLELESS))
            nextSound.flags |= SND_FLAG_LOOPING;
        return;
    case SND_OP_VOLUME_KEY: {
        const i32 value = PopInRange(SND_SILENT, 0);
        return AddEnvelopeKey(SND_ENVELOPE_VOLUME, static_cast<f32>(value), PopMs(),
                              SND_FLAG_VOLUME | SND_FLAG_VOLUME_ENVELOPE);
    }
    case SND_OP_PAN_KEY: {
        const f32 value = PopFraction(-1, 1);
        return AddEnvelopeKey(SND_ENVELOPE_PAN, value, PopMs(), SND_FLAG_PAN | SND_FLAG_PAN_ENVELOPE);
    }
    case SND_OP_PITCH_KEY: {
        const f32 value = PopFraction(MIN_PITCH, MAX_PITCH);
        return AddEnvelopeKey(SND_ENVELOPE_PITCH, value, PopMs(), SND_FLAG_PITCH | SND_FLAG_PITCH_ENVELOPE);
    }
    case SND_OP_CATEGORY: return SetCategory(PopUnsigned());
    case SND_OP_AMPLITUDE: nextSound.flags |= SND_FLAG_AMPLITUDE; return;
    case SND_OP_SCALE: nextSound.distanceScale = static_cast<f32>(Pop()) * UNITS_PER_FOOT; return;
    case SND_OP_PUSH_IMPORTANT: return Push(static_cast<i32>(nextSound.flags & SND_FLAG_IMPORTANT));
    default: return ExecuteGlobalInstruction(opcode);
    }
}

// Music, rooms, fades, callbacks and variables.
void SndInterpreter::ExecuteGlobalInstruction(u8 opcode) {
    switch (opcode) {
    case SND_OP_PUSH_MUSIC_MODE: return Push(SndGetMusicMode());
    case SND_OP_PUSH_MUSIC_TRACK: return Push(SndGetGlobalVar(SND_VAR_MUSIC_TRACK));
    case SND_OP_TEST_MUSIC_TRACK:
        return Push(static_cast<i32>(1u << (PopUnsigned() & 31)) & SndGetGlobalVar(SND_VAR_MUSIC_TRACK));
    case SND_OP_SET_MUSIC_MODE: return SndSetMusic(Pop());
    case SND_OP_MUSIC: {
        const i32 stringIndex = Pop(), value1 = Pop(), value2 = Pop(), value3 = Pop();
        return PlayMusic(stringIndex, value1, value2, value3);
    }
    case SND_OP_PUSH_MUSIC_ALIVE: return Push(script.m_musicId && SndMusicIsAlive(script.m_musicId));
    case SND_OP_MUSIC_STOP_ALL: return SndMusicStopAll();
    case SND_OP_MUSIC_FADE_ALL: return SndMusicFadeOutAll(PopMs());
    case SND_OP_WAIT_SOUNDS:
        if (!script.HasActiveSounds()) return;
        waitMs = SOUNDS_CHECK_INTERVAL_MS;
        --programCounter;
        return;
    case SND_OP_ROOM:
        script.roomPreset = Pop();
        script.hasRoomChanged = true;
        return;
    case SND_OP_CALLBACK: return SndCallbackInvoke(PopUnsigned());
    case SND_OP_FADE_TYPE: {
        const u32 type = PopUnsigned();
        const f32 scale = PopGain();
        const u32 ms = PopMs();
        if (type < SND_NUM_TYPES) SndFadeType(static_cast<SndType>(type), scale, ms);
        return;
    }
    case SND_OP_FADE_OCCLUSION: {
        const f32 gain = PopGain();
        return SndSetOcclusionLimit(gain, PopMs());
    }
    case SND_OP_SET_VAR: {
        const u32 key = PopUnsigned();
        return script.m_namedVars.Set(key, Pop());
    }
    case SND_OP_GET_VAR: return Push(script.m_namedVars.Get(PopUnsigned()));
    case SND_OP_SET_GLOBAL: {
        const u32 key = PopUnsigned();
        SndSetGlobalVar(key, Pop());
        return;
    }
    case SND_OP_GET_GLOBAL: return Push(SndGetGlobalVar(PopUnsigned()));
    default: Pop(); return;  // SND_OP_TYPE
    }
}

u32 SndScript::Run() {
    CloseEndedSounds();
    const std::vector<u8> & bytecode = m_code->bytecode;
    for (u32 instructionCount = 0;
         m_programCounter >= 0 && static_cast<u32>(m_programCounter) < bytecode.size(); ++instructionCount) {
        const u32 offset = static_cast<u32>(m_programCounter);
        const u8 opcode = bytecode[offset];
        const u32 operandBytes = opcode < SND_NUM_OPS ? SND_OPERAND_BYTES[opcode] : 0;
        if (opcode >= SND_NUM_OPS || offset + 1 + operandBytes > bytecode.size() ||
            instructionCount == MAX_INSTRUCTIONS_PER_RUN)
            break;
        SndInterpreter interpreter{*this};
        interpreter.programCounter = static_cast<i32>(offset + 1 + operandBytes);
        std::memcpy(&interpreter.operand, bytecode.data() + offset + 1, operandBytes);
        interpreter.Execute(opcode);
        if (m_isSoundDeleted) return 0;
        m_programCounter = interpreter.programCounter;
        if (interpreter.waitMs) return interpreter.waitMs;
    }
    m_programCounter = -1;
    return HasActiveSounds() ? END_CHECK_INTERVAL_MS : 0;
}

// --- Scheduler ----------------------------------------------------------------------------------------

void SndScriptsAdd(CSound * sound) { s_scriptQueue.Insert(sound, SndGetNow()); }
void SndScriptsRemove(CSound * sound) {
    if (sound->scriptLink.IsLinked()) s_scriptQueue.Remove(sound);
    if (s_runningSound != sound) return;
    s_runningSound = nullptr;
    s_deletedScript = std::move(sound->script);
    s_deletedScript->m_isSoundDeleted = true;
}
u32 SndScriptsGetCount() { return s_scriptQueue.Count(); }
CSound * SndScriptsGetFirst() { return s_scriptQueue.Head(); }
// All scripts are due immediately, even those that were waiting. A restart can delete other scripts and reorders the
// queue, so the loop starts again after each one.
void SndScriptsRestart() {
    static u32 s_restartId;
    ++s_restartId;
    for (u32 i = 0; i < s_scriptQueue.Count(); ++i) {
        CSound * const sound = s_scriptQueue.At(i);
        if (std::exchange(sound->script->lastRestartId, s_restartId) == s_restartId) continue;
        sound->script->Restart();
        s_scriptQueue.Update(sound, SndGetNow());
        i = ~0u;  // starts again, as the queue has changed
    }
}
u32 SndScriptsGetNestingDepth() { return s_runningSound ? s_runningSound->nestingDepth + 1 : 0; }

static u32 RunSoundScript(CSound * sound) {
    // The nesting level only counts scripts that start each other within one frame. It is 0 again after a wait.
    if (std::exchange(sound->hasStarted, true)) sound->nestingDepth = 0;
    if (sound->nestingDepth > MAX_NESTING_DEPTH || s_scriptQueue.Count() > MAX_SCRIPTS) return 0;
    return sound->script->Run();
}

void SndScriptsRun() {
    for (u32 runs = 0; runs < MAX_SCRIPTS && !s_scriptQueue.IsEmpty(); ++runs) {
        if (TimeIsBefore(SndGetNow(), s_scriptQueue.HeadKey())) return;
        CSound * const sound = s_runningSound = s_scriptQueue.Head();
        const u32 waitMs = RunSoundScript(sound);
        s_deletedScript.reset();
        if (!std::exchange(s_runningSound, nullptr)) continue;
        if (std::exchange(sound->script->hasRoomChanged, false)) SndEnvEmitterAdd(sound);
        if (waitMs)
            s_scriptQueue.Update(sound, SndGetNow() + waitMs);
        else
            delete sound;
    }
}
