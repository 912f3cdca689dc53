/*
 * Converts the current preferences to the records of the account and the character and back, and
 * does the same with the local profile. PrefDataBuild and PrefDataLoad treat a record as a series
 * of tagged items, and the Write and Read functions of an item must agree byte for byte. Loading
 * stores each preference as soon as it is read, so what precedes damage stays applied. In the
 * records, flags, values and windows are matched by id, but texts by the order of their rows. Enum
 * preferences pass only through the local profile, and window placements only through the records.
 */
#include "qv/pref/prdata.h"
#include "base/archive/filepath.h"
#include "base/rtl/bitio.h"
#include "base/rtl/log.h"
#include "base/rtl/rtlmath.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"
#include "qv/const/constkey.h"
#include "qv/pref/prrecord.h"
#include "qv/pref/prstore.h"
#include "qv/pref/prupgrade.h"

// --- Masks of ids. Their size is a multiple of 4 bytes.

static constexpr u32 MASK_BYTES_MAX = 16;  // ids stay below 128

// A set of preference ids with one bit for each, starting at the lowest bit of the first byte. The
// length depends on the highest id, and an empty set has length 0.
struct IdMask {
    u8 bits[MASK_BYTES_MAX] = {};
    u8 bytes = 0;

    void Add(u32 id) {
        constexpr u32 WORD_BITS = 32, WORD_BYTES = 4;
        ASSERT(id / 8 < MASK_BYTES_MAX);
        // Id 37 sets bit 5 of bits[4], since 37 / 8 is 4 and 37 % 8 is 5.
        bits[id / 8] |= static_cast<u8>(1u << id % 8);
        // Id 37 lies in the second word, so the mask needs 4 * (37 / 32 + 1) = 8 bytes. The
        // maximum keeps a smaller id added later from shortening it.
        bytes = std::max(bytes, static_cast<u8>(WORD_BYTES * (id / WORD_BITS + 1)));
    }
};

// --- Windows
//
// Each pair of opposite edges is stored as a position and a size, in one byte each if they are small.

static constexpr u32 ENTRY_SHOWN = 1;
static constexpr u32 ENTRY_EDGES = 0x1E;  // PREF_PLACEMENT_... edge flags, shifted right by one
// Set separately for each axis, so a wide but low window can still save bytes on its vertical
// pair.
static constexpr u32 ENTRY_SHORT_X = 0x20;
static constexpr u32 ENTRY_SHORT_Y = 0x40;

// One axis of a window in stored form. The edge flags of the entry decide which edge the position
// belongs to.
struct EdgePair {
    i16 position;
    u16 size;

    // Sizes up to 254 and positions from -126 to 126 fit. The writer sets the ENTRY_SHORT flags
    // from this test and WriteEdges repeats it, so both must see the same pair.
    bool IsShort() const { return size < 0xFF && position > -0x7F && position < 0x7F; }
};

// The start edge is the left or top one. isAnchoredToStart, isAnchoredToEnd: both edges are relative to that side of
// the parent; if neither or both are set, each edge is relative to its own side.
static EdgePair PackEdges(f32 startEdge, f32 endEdge, bool isAnchoredToStart, bool isAnchoredToEnd) {
    // Rounding comes before the subtraction, so that position and size are whole numbers that give
    // back the same rounded edges.
    const i32 start = MathRoundToInt(startEdge), end = MathRoundToInt(endEdge);
    // Without anchors, both edges are distances from the parent's centre, so their sum is the size.
    const i16 size = static_cast<i16>(isAnchoredToStart ? end - start
                                      : isAnchoredToEnd ? start - end
                                                        : start + end);
    // The position is the edge nearer to the anchoring side. A window anchored to the right with
    // edges 300 and 20 gets position 20 and size 280. Inverted edges would give a negative size,
    // which becomes 0.
    return {static_cast<i16>(!isAnchoredToStart && isAnchoredToEnd ? end : start),
            static_cast<u16>(std::max<i16>(size, 0))};
}

// Reverses PackEdges, with the same choice of cases. Anchored to the start, position 10 and size
// 190 give the edges 10 and 200. Anchored to the end, 20 and 280 give 300 and 20. Without anchors,
// 100 and 250 give 100 and 150, whose sum is the size again.
static void UnpackEdges(EdgePair pair, bool isAnchoredToStart, bool isAnchoredToEnd, f32 * startEdge,
                        f32 * endEdge) {
    const f32 position = pair.position, size = pair.size;
    *startEdge = !isAnchoredToStart && isAnchoredToEnd ? position + size : position;
    *endEdge = isAnchoredToStart ? position + size : isAnchoredToEnd ? position : size - position;
}

static void WriteEdges(PrefWriter * writer, EdgePair pair) {
    if (pair.IsShort()) {
        writer->Write(static_cast<i8>(pair.position));
        writer->Write(static_cast<u8>(pair.size));
    } else {
        writer->Write(pair.position);
        writer->Write(pair.size);
    }
}

// The data does not reveal its own width, so isShort must come from the flag of this axis in the
// entry. The short position is read as signed to keep negative values.
static EdgePair ReadEdges(PrefReader * reader, bool isShort) {
    EdgePair pair;
    pair.position = isShort ? reader->Read<i8>() : reader->Read<i16>();
    pair.size = isShort ? reader->Read<u8>() : reader->Read<u16>();
    return pair;
}

// An entry takes 5 bytes if both axes are short, and 9 if neither is.
static void WriteWindow(PrefWriter * writer, const PrefPlacement & placement) {
    const u32 flags = placement.flags;
    EdgePair x = {}, y = {};
    // Windows in their default placement are stored with an empty rectangle.
    if (!(flags & PREF_PLACEMENT_DEFAULT)) {
        x = PackEdges(placement.x1, placement.x2, flags & PREF_PLACEMENT_LEFT, flags & PREF_PLACEMENT_RIGHT);
        y = PackEdges(placement.y1, placement.y2, flags & PREF_PLACEMENT_TOP, flags & PREF_PLACEMENT_BOTTOM);
    }
    // A shown window anchored left and top has flags 1 + 4 + 8 = 13. Shifted and masked this gives
    // 6, and with the shown bit and two short axes the byte is 0x67. The mask also removes
    // PREF_PLACEMENT_DEFAULT, which would otherwise land on the shown bit.
    writer->Write(static_cast<u8>((flags & PREF_PLACEMENT_SHOWN) | (flags >> 1 & ENTRY_EDGES) |
                                  (x.IsShort() ? ENTRY_SHORT_X : 0) | (y.IsShort() ? ENTRY_SHORT_Y : 0)));
    WriteEdges(writer, x);
    WriteEdges(writer, y);
}

static PrefPlacement ReadWindow(PrefReader * reader) {
    const u32 entryFlags = reader->Read<u8>();
    const EdgePair x = ReadEdges(reader, entryFlags & ENTRY_SHORT_X),
                   y = ReadEdges(reader, entryFlags & ENTRY_SHORT_Y);
    PrefPlacement placement = {(entryFlags & ENTRY_SHOWN) | (entryFlags & ENTRY_EDGES) << 1, 0, 0, 0, 0};
    // The entry has no bit for the default placement, so it is recognized by missing edge flags
    // and two sizes of 0. The byte 0x61 followed by four zeros gives a shown window in its default
    // position.
    const bool isDefault = !(entryFlags & ENTRY_EDGES) && !x.size && !y.size;  // stored as an empty rectangle
    if (isDefault) {
        placement.flags = (entryFlags & ENTRY_SHOWN) | PREF_PLACEMENT_DEFAULT;
        return placement;
    }
    UnpackEdges(x, placement.flags & PREF_PLACEMENT_LEFT, placement.flags & PREF_PLACEMENT_RIGHT,
                &placement.x1, &placement.x2);
    UnpackEdges(y, placement.flags & PREF_PLACEMENT_TOP, placement.flags & PREF_PLACEMENT_BOTTOM,
                &placement.y1, &placement.y2);
    return placement;
}

// --- Items

static void WriteMask(PrefWriter * writer, const IdMask & mask) {
    writer->Write(mask.bytes);
    writer->WriteBytes(mask.bits, mask.bytes);
}

// Writes two masks of equal length. The first names all flags of this location, so that a reader
// can tell a flag that is off from one that the record does not know.
static void WriteFlags(PrefWriter * writer, PrefLocation location) {
    IdMask storedIds, setIds;
    PrefForEachIn<PrefFlag>(location, [&](PrefFlag pref, const PrefFlagInfo & info) {
        storedIds.Add(info.id);
        if (PrefGetFlag(pref)) setIds.Add(info.id);
    });
    WriteMask(writer, storedIds);
    // Uses the length of storedIds, because setIds is shorter when the highest ids are off. The
    // unused bytes of its array are 0.
    writer->WriteBytes(setIds.bits, storedIds.bytes);
}

static bool ReadFlags(PrefReader * reader, PrefLocation location) {
    const u8 maskBytes = reader->Read<u8>();
    const u8 * storedIds = reader->ReadBytes(maskBytes);
    const u8 * setIds = reader->ReadBytes(maskBytes);
    // Both masks have the same length, so if the first does not fit into the rest of the record,
    // the second does not either.
    if (!setIds) return false;
    for (u32 id = 0; id < 8u * maskBytes; ++id) {
        // Ids without a row at this location yield PREF_FLAGS and are ignored. Flags whose id is
        // not in the record keep their current value.
        const PrefFlag pref = PrefMaskHas(storedIds, id) ? PrefFindById<PrefFlag>(location, id) : PREF_FLAGS;
        if (pref < PREF_FLAGS) PrefStoreFlag(pref, PrefMaskHas(setIds, id));
    }
    return true;
}

static void WriteKeys(PrefWriter * writer) {
    const u32 *keyMap = PrefGetKeyMap(), *defaultMap = ConstKeyGetDefaultMap();
    u16 count = 0;
    // The count precedes the pairs, so the differences are counted in a pass of their own. Both
    // loops must use the same comparison.
    for (u32 key = 0; key < OS_KEYS; ++key) count += keyMap[key] != defaultMap[key];
    writer->Write(count);
    for (u32 key = 0; key < OS_KEYS; ++key) {
        if (keyMap[key] == defaultMap[key]) continue;
        ASSERT(keyMap[key] <= 0xFFFF);
        writer->Write(static_cast<u16>(key));
        writer->Write(static_cast<u16>(keyMap[key]));
    }
}

template <class T>  // T: u8 in old records, u16 in current ones
static bool ReadKeys(PrefReader * reader, PrefLocation location) {
    u32 keyMap[OS_KEYS];
    // The record holds only differences from the default map, and all other slots keep their
    // current keys. The saved map is therefore restored exactly only if the current one is the
    // default when loading starts.
    MemCopy(keyMap, PrefGetKeyMap(), sizeof(keyMap));
    bool isValid = true;
    for (u32 count = reader->Read<T>(); count && isValid; --count) {
        const u32 key = reader->Read<T>(), value = reader->Read<T>();
        // Checked before the write, since the slot comes from the record and indexes a local
        // array.
        isValid = !reader->HasFailed() && key < OS_KEYS;
        if (isValid) keyMap[key] = value;
    }
    // Keys read before an invalid pair are still stored. In a character record the item is parsed
    // to get past it, but its keys are dropped.
    if (location == PREF_LOCATION_ACCT) PrefStoreKeyMap(keyMap);
    return isValid;
}

// Texts are written without ids, in the order of their rows. Adding, removing or moving a row of
// this location changes the layout of the item.
static void WriteStrings(PrefWriter * writer, PrefLocation location) {
    PrefForEachIn<PrefString>(location, [&](PrefString pref, const auto &) {
        const char16_t * text = PrefGetString(pref);
        // The length with the terminator must fit into a byte.
        const u32 length = std::min(StrLen(text), 0xFFu - 1);
        writer->Write(static_cast<u8>(length + 1));
        for (u32 i = 0; i < length; ++i) writer->Write(text[i]);
        writer->Write(u'\0');
    });
}

static bool ReadStrings(PrefReader * reader, PrefLocation location) {
    PrefForEachIn<PrefString>(location, [&](PrefString pref, const auto &) {
        const u32 length = reader->Read<u8>();
        const u8 * data = reader->ReadBytes(length * sizeof(char16_t));
        if (!data) return;
        // The length byte allows at most 255 characters, so the last of the 256 elements stays 0.
        char16_t text[0xFF + 1] = {};  // terminated even if the text in the record is not
        MemCopy(text, data, length * sizeof(char16_t));
        // A length of 0 leaves the preference as it is. An empty text has length 1 because of its
        // terminator, and is stored.
        if (length) PrefStoreString(pref, text);
    });
    return !reader->HasFailed();
}

// Each value is stored with a code for its number of bits: 4, 8, 16 or 32.
static constexpr u32 WIDTH_CODE_BITS = 2, MAX_WIDTH_CODE = 3, MIN_VALUE_BITS = 4;

static void WriteValues(PrefWriter * writer, PrefLocation location) {
    IdMask storedIds;
    PrefForEachIn<PrefValue>(location, [&](PrefValue, const auto & info) { storedIds.Add(info.id); });
    WriteMask(writer, storedIds);
    BitWriter bitWriter;
    BitWriterInitArray(&bitWriter, writer->Output());
    // Goes through the ids in ascending order rather than the rows, because ReadValues has only
    // the mask to tell which value comes next.
    for (u32 id = 0; id < 8u * storedIds.bytes; ++id) {
        if (!PrefMaskHas(storedIds.bits, id)) continue;
        const u32 value = PrefGetValueStored(PrefFindById<PrefValue>(location, id));
        // Value 7 fits code 0 with 4 bits, but 8 would set the top bit and takes code 1 with 8
        // bits. 200 takes 16 bits for the same reason.
        u32 widthCode = 0;  // the top bit of the value stays 0, except in 32 bits
        while (widthCode < MAX_WIDTH_CODE && value >> ((MIN_VALUE_BITS << widthCode) - 1)) ++widthCode;
        BitWriterWrite(&bitWriter, WIDTH_CODE_BITS, widthCode);
        BitWriterWrite(&bitWriter, MIN_VALUE_BITS << widthCode, value);
    }
    // The last value may end within a byte, which has to be completed before the next item starts.
    BitWriterFlush(&bitWriter);
}

static bool ReadValues(PrefReader * reader, PrefLocation location) {
    const u8 maskBytes = reader->Read<u8>();
    const u8 * storedIds = reader->ReadBytes(maskBytes);
    if (!storedIds) return false;
    BitReader bitReader;
    BitReaderInit(&bitReader, reader->Position(), reader->RemainingBytes());
    for (u32 id = 0; id < 8u * maskBytes; ++id) {
        if (!PrefMaskHas(storedIds, id)) continue;
        const u32 widthCode = BitReaderRead(&bitReader, WIDTH_CODE_BITS);
        // Values with unknown ids must be read too, as their width is needed to find the next one.
        const u32 value = BitReaderRead(&bitReader, MIN_VALUE_BITS << widthCode);
        // Checked before the value is used, so a truncated one is never stored.
        if (bitReader.error) return false;
        const auto pref = PrefFindById<PrefValue>(location, id);
        if (pref < PREF_VALUES) PrefLoadValue(pref, value);
    }
    // The bit reader works on its own position. This moves the record reader past the same bytes,
    // to the tag of the next item.
    reader->ReadBytes(BitReaderBytesRead(bitReader));
    return true;
}

// Windows in their default state are left out. On loading they keep what they have, so they must
// be reset before a record of another account or character is loaded.
static void WriteWindows(PrefWriter * writer, PrefLocation location) {
    IdMask storedIds;
    PrefForEachIn<PrefWindow>(location, [&](PrefWindow pref, const auto & info) {
        if (!PrefIsWindowDefault(pref)) storedIds.Add(info.id);
    });
    WriteMask(writer, storedIds);
    for (u32 id = 0; id < 8u * storedIds.bytes; ++id) {
        if (!PrefMaskHas(storedIds.bits, id)) continue;
        PrefPlacement placement;
        PrefGetWindow(PrefFindById<PrefWindow>(location, id), &placement);
        WriteWindow(writer, placement);
    }
}

static bool ReadWindows(PrefReader * reader, PrefLocation location) {
    const u8 maskBytes = reader->Read<u8>();
    const u8 * storedIds = reader->ReadBytes(maskBytes);
    if (!storedIds) return false;
    for (u32 id = 0; id < 8u * maskBytes; ++id) {
        if (!PrefMaskHas(storedIds, id)) continue;
        // The entry is read even if its id is unknown, since its length depends on its own flags.
        const PrefPlacement placement = ReadWindow(reader);
        if (reader->HasFailed()) return false;
        const auto pref = PrefFindById<PrefWindow>(location, id);
        if (pref < PREF_WINDOWS) PrefStoreWindow(pref, placement);
    }
    return true;
}

// --- Records

void PrefDataBuild(PrefLocation location, TArray<u8> * record) {
    ASSERT(location == PREF_LOCATION_ACCT || location == PREF_LOCATION_CHAR);
    PrefWriter writer(record);
    writer.Write(location == PREF_LOCATION_ACCT ? PREF_VERSION_ACCT : PREF_VERSION_CHAR);
    const auto writeItem = [&](char tag, auto writeData) {
        writer.BeginItem(tag);
        writeData();
        writer.EndItem();
    };
    // The order of the items does not matter to PrefDataLoad, which goes by the tags.
    writeItem(TAG_FLAGS, [&] { WriteFlags(&writer, location); });
    if (location == PREF_LOCATION_ACCT) writeItem(TAG_KEYS, [&] { WriteKeys(&writer); });
    writeItem(TAG_STRINGS, [&] { WriteStrings(&writer, location); });
    writeItem(TAG_VALUES, [&] { WriteValues(&writer, location); });
    writeItem(TAG_WINDOWS, [&] { WriteWindows(&writer, location); });
}

// The stored length serves only to skip unknown tags. A known item must consume exactly its own
// data, or the next tag is read from the wrong place.
static bool ReadItem(PrefReader * reader, PrefLocation location) {
    const char tag = static_cast<char>(reader->Read<u8>());
    const u16 bytes = reader->Read<u16>();
    if (reader->HasFailed()) return false;
    switch (tag) {
    case TAG_FLAGS: return ReadFlags(reader, location);
    case TAG_KEYS: return ReadKeys<u16>(reader, location);
    case TAG_SHORT_KEYS: return ReadKeys<u8>(reader, location);
    case TAG_STRINGS: return ReadStrings(reader, location);
    case TAG_VALUES: return ReadValues(reader, location);
    case TAG_WINDOWS: return ReadWindows(reader, location);
    default: return reader->ReadBytes(bytes) != nullptr;
    }
}

// Windows whose layout has changed: records of that version reset them to their default placement.
static void ResetChangedWindows(u32 version) {
    static constexpr struct {
        u32 version;
        PrefWindow pref;
    } CHANGED_WINDOWS[] = {{4, PREF_WINDOW_OBSERVE_AUTO},
                           {4, PREF_WINDOW_DECK_BUILDER},
                           {5, PREF_WINDOW_COMPASS},
                           {6, PREF_WINDOW_PARTY_SEARCH},
                           {7, PREF_WINDOW_TOURNAMENT}};
    for (const auto & window : CHANGED_WINDOWS)
        if (window.version == version) PrefStoreDefaultWindow(window.pref);
}

// Only a version above the current one returns false. Missing, damaged or not upgradable data
// returns true, just like a complete load.
bool PrefDataLoad(PrefLocation location, u32 bytes, const void * data) {
    ASSERT(location == PREF_LOCATION_ACCT || location == PREF_LOCATION_CHAR);
    const u32 currentVersion = location == PREF_LOCATION_ACCT ? PREF_VERSION_ACCT : PREF_VERSION_CHAR;
    if (!data || bytes < sizeof(u16)) return true;
    const u32 version = MemLoad<u16>(data);
    if (version > currentVersion) return false;
    TArray<u8> record;
    const u32 upgradedVersion = location == PREF_LOCATION_ACCT
                                    ? PrefUpgradeAccount(version, bytes, data, &record)
                                    : PrefUpgradeCharacter(version, bytes, data, &record);
    if (upgradedVersion != currentVersion) return true;

    PrefReader reader(record.Data(), record.Count());
    // Skips the version, which was already taken from the original data.
    reader.Read<u16>();
    while (reader.RemainingBytes())
        if (!ReadItem(&reader, location)) return true;
    // Runs after the items, or the placements in the record would replace the defaults again. It
    // needs the version from before the upgrade, as the upgraded one is always current.
    if (location == PREF_LOCATION_ACCT) ResetChangedWindows(version);
    return true;
}

// --- The local profile

static constexpr const char16_t * SECTION = u"Prefs";
static constexpr u32 PROFILE_FILE_ID = 3;

// The current value serves as the default for each entry, so a name missing from the file changes
// nothing. If the file cannot be added, all preferences stay as they are.
void PrefLoadLocal() {
    const HProfile profile = ProfileCreate();
    const FilePath path(PROFILE_FILE_ID);
    if (ProfileAddFile(profile, path)) {
        const auto readValue = [&](const char16_t * name, u32 defaultValue) {
            return ProfileGetUnsigned(profile, SECTION, name, defaultValue);
        };
        PrefForEachIn<PrefFlag>(PREF_LOCATION_LOCAL, [&](PrefFlag pref, const auto & info) {
            PrefStoreFlag(pref, readValue(info.name, PrefGetFlag(pref)));
        });
        PrefForEachIn<PrefEnum>(PREF_LOCATION_LOCAL, [&](PrefEnum pref, const auto & info) {
            PrefStoreEnumIndex(pref, readValue(info.name, PrefGetEnumIndex(pref)));
        });
        PrefForEachIn<PrefValue>(PREF_LOCATION_LOCAL, [&](PrefValue pref, const auto & info) {
            PrefLoadValue(pref, readValue(info.name, PrefGetValueStored(pref)));
        });
        PrefForEachIn<PrefString>(PREF_LOCATION_LOCAL, [&](PrefString pref, const auto & info) {
            PrefStoreString(pref, ProfileGetString(profile, SECTION, info.name, PrefGetString(pref)));
        });
    }
    HandleClose(profile);
}

// Fills a new profile from the tables and returns whether it was written. The profile is closed in
// either case.
bool PrefSaveLocal() {
    const HProfile profile = ProfileCreate();
    const auto writeValue = [&](const char16_t * name, u32 value) {
        ProfileSetUnsigned(profile, SECTION, name, value);
    };
    PrefForEachIn<PrefFlag>(PREF_LOCATION_LOCAL, [&](PrefFlag pref, const auto & info) {
        writeValue(info.name, PrefGetFlag(pref) != 0);
    });
    PrefForEachIn<PrefEnum>(PREF_LOCATION_LOCAL, [&](PrefEnum pref, const auto & info) {
        writeValue(info.name, PrefGetEnumIndex(pref));
    });
    PrefForEachIn<PrefValue>(PREF_LOCATION_LOCAL, [&](PrefValue pref, const auto & info) {
        writeValue(info.name, PrefGetValue(pref));
    });
    PrefForEachIn<PrefString>(PREF_LOCATION_LOCAL, [&](PrefString pref, const auto & info) {
        ProfileSetString(profile, SECTION, info.name, PrefGetString(pref));
    });
    const FilePath path(PROFILE_FILE_ID);
    const bool isSaved = ProfileSave(profile, path);
    if (!isSaved) LogMsg(LOG_ERROR, "Failed to write preferences file to archive.");
    HandleClose(profile);
    return isSaved;
}
