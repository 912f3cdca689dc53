#include "qv/pref/prupgrade.h"
#include "base/services/upgrade.h"
#include "qv/pref/prconst.h"
#include "qv/pref/prrecord.h"

// Each step reads a complete record, and writes a record of the next version. It fails at items that do not exist in
// its version.
template <class UpgradeItem>
static bool UpgradeItems(u32 bytes, const void * data, TArray<u8> * output, UpgradeItem upgradeItem) {
    PrefReader reader(data, bytes);
    PrefWriter writer(output);
    writer.Write<u16>(static_cast<u16>(reader.Read<u16>() + 1));  // the version
    while (reader.RemainingBytes()) {
        const char tag = static_cast<char>(reader.Read<u8>());
        if (!upgradeItem(tag, &reader, &writer) || reader.HasFailed()) return false;
    }
    return !reader.HasFailed();
}

// The old key map: a count, then pairs of bytes.
static bool CopyKeys(PrefReader * reader, PrefWriter * writer) {
    const u8 pairCount = reader->Read<u8>();
    const u8 * pairs = reader->ReadBytes(2u * pairCount);
    if (!pairs) return false;
    writer->Write<u8>(pairCount);
    writer->WriteBytes(pairs, 2u * pairCount);
    return true;
}

// For records with flags and keys, of which only the format of the flags changes.
static bool UpgradeFlags(u32 bytes, const void * data, TArray<u8> * output,
                         void (*upgradeFlags)(PrefReader * reader, PrefWriter * writer)) {
    return UpgradeItems(bytes, data, output,
                        [upgradeFlags](char tag, PrefReader * reader, PrefWriter * writer) {
                            writer->Write<u8>(static_cast<u8>(tag));
                            if (tag == TAG_SHORT_KEYS) return CopyKeys(reader, writer);
                            if (tag == TAG_FLAGS) upgradeFlags(reader, writer);
                            return tag == TAG_FLAGS;
                        });
}

// Size of the two pairs of numbers after the flags of a window.
static u32 WindowPairBytes(u8 flags) {
    constexpr u8 SHORT_X = 0x20, SHORT_Y = 0x40;
    constexpr u32 SHORT_PAIR_BYTES = 2, PAIR_BYTES = 4;
    return (flags & SHORT_X ? SHORT_PAIR_BYTES : PAIR_BYTES) +
           (flags & SHORT_Y ? SHORT_PAIR_BYTES : PAIR_BYTES);
}

static bool IncreaseVersion(u32 bytes, const void * data, void *, TArray<u8> * output) {
    if (bytes < sizeof(u16)) return false;
    output->AddArray(static_cast<const u8 *>(data), bytes);
    MemStore(output->Data(), static_cast<u16>(MemLoad<u16>(data) + 1));
    return true;
}

// --- Account records

static bool UpgradeAccountFrom1(u32 bytes, const void * data, void *, TArray<u8> * output) {
    return UpgradeFlags(bytes, data, output, [](PrefReader * reader, PrefWriter * writer) {
        constexpr u16 UNCHANGED_FLAGS = 0x38, INVERTED_FLAG = 0x40;
        const u16 flags = reader->Read<u16>();
        writer->Write<u16>(UNCHANGED_FLAGS | INVERTED_FLAG);  // mask of the stored flags
        writer->Write<u16>(static_cast<u16>((flags & UNCHANGED_FLAGS) | (~flags & INVERTED_FLAG)));
    });
}

static bool UpgradeAccountFrom2(u32 bytes, const void * data, void *, TArray<u8> * output) {
    return UpgradeFlags(bytes, data, output, [](PrefReader * reader, PrefWriter * writer) {
        writer->Write<u8>(sizeof(u16));
        writer->Write(reader->Read<u32>());  // mask of the stored flags, and their values
    });
}

// Some windows were visible by default before this version: this closes them.
static constexpr PrefWindow FIRST_CLOSED_WINDOW = PREF_WINDOW_ICON_MAP;
static constexpr PrefWindow LAST_CLOSED_WINDOW = PREF_WINDOW_PARTY;

static bool CloseWindows(PrefReader * reader, PrefWriter * writer) {
    constexpr u8 SHOWN = 1;
    const u8 maskBytes = reader->Read<u8>();
    const u8 * mask = reader->ReadBytes(maskBytes);
    if (!mask) return false;
    writer->Write<u8>(maskBytes);
    writer->WriteBytes(mask, maskBytes);
    for (u32 id = 0; id < 8u * maskBytes; ++id) {
        if (!PrefMaskHas(mask, id)) continue;
        const auto pref = PrefFindById<PrefWindow>(PREF_LOCATION_ACCT, id);
        const u8 flags = reader->Read<u8>();
        const u32 pairBytes = WindowPairBytes(flags);
        const u8 * pairs = reader->ReadBytes(pairBytes);
        if (!pairs) return false;
        const bool isClosed = pref >= FIRST_CLOSED_WINDOW && pref <= LAST_CLOSED_WINDOW;
        writer->Write<u8>(isClosed ? flags & ~SHOWN : flags);
        writer->WriteBytes(pairs, pairBytes);
    }
    return true;
}

static bool UpgradeAccountFrom3(u32 bytes, const void * data, void *, TArray<u8> * output) {
    return UpgradeItems(bytes, data, output, [](char tag, PrefReader * reader, PrefWriter * writer) {
        bool isValid = false;
        writer->BeginItem(tag);
        if (tag == TAG_WINDOWS) {
            isValid = CloseWindows(reader, writer);
        } else if (tag == TAG_SHORT_KEYS || tag == TAG_STRINGS) {  // both contain pairs of bytes
            isValid = CopyKeys(reader, writer);
        } else if (tag == TAG_FLAGS) {
            const u8 maskBytes = reader->Read<u8>();
            const u8 * masks = reader->ReadBytes(2u * maskBytes);
            isValid = masks != nullptr;
            writer->Write<u8>(maskBytes);
            if (masks) writer->WriteBytes(masks, 2u * maskBytes);
        }
        writer->EndItem();
        return isValid;
    });
}

u32 PrefUpgradeAccount(u32 version, u32 bytes, const void * data, TArray<u8> * output) {
    static constexpr VersionUpgradeProc STEPS[PREF_VERSION_ACCT] = {
        nullptr,         UpgradeAccountFrom1, UpgradeAccountFrom2, UpgradeAccountFrom3,
        IncreaseVersion, IncreaseVersion,     IncreaseVersion,     IncreaseVersion};
    return VersionUpgrade(bytes, data, version, PREF_VERSION_ACCT, STEPS, nullptr, output);
}

// --- Character records

static bool UpgradeCharacterFrom2(u32 bytes, const void * data, void *, TArray<u8> * output) {
    constexpr u32 FLAGS_MASK = 7, FLAGS_SHIFT = 3;
    PrefReader reader(data, bytes);
    PrefWriter writer(output);
    writer.Write<u16>(static_cast<u16>(reader.Read<u16>() + 1));  // the version
    const u8 flags = reader.Read<u8>();
    if (reader.HasFailed()) return false;
    writer.Write<u8>(TAG_FLAGS);
    writer.Write<u16>(static_cast<u16>((flags & FLAGS_MASK) << FLAGS_SHIFT));
    const u32 pairCount = reader.RemainingBytes() / 2;
    if (!pairCount) return true;
    if (pairCount > 0xFF) return false;
    writer.Write<u8>(TAG_SHORT_KEYS);
    writer.Write<u8>(static_cast<u8>(pairCount));
    writer.WriteBytes(reader.Position(), 2 * pairCount);
    return true;
}

static bool UpgradeCharacterFrom3(u32 bytes, const void * data, void *, TArray<u8> * output) {
    return UpgradeFlags(bytes, data, output, [](PrefReader * reader, PrefWriter * writer) {
        const u16 flags = reader->Read<u16>();
        writer->Write(flags);  // mask of the stored flags: only set flags are stored
        writer->Write(flags);
    });
}

// Keys and windows were moved to the account record.
static bool UpgradeCharacterFrom4(u32 bytes, const void * data, void *, TArray<u8> * output) {
    return UpgradeItems(bytes, data, output, [](char tag, PrefReader * reader, PrefWriter * writer) {
        switch (tag) {
        case TAG_FLAGS:
            writer->BeginItem(TAG_FLAGS);
            writer->Write<u8>(sizeof(u16));
            writer->Write(reader->Read<u32>());
            writer->EndItem();
            return true;
        case TAG_SHORT_KEYS: return reader->ReadBytes(2u * reader->Read<u8>()) != nullptr;
        case TAG_WINDOWS:
            for (u32 count = reader->Read<u8>(); count; --count) {
                reader->Read<u8>();  // the id
                reader->ReadBytes(WindowPairBytes(reader->Read<u8>()));
            }
            return true;
        }
        return false;
    });
}

u32 PrefUpgradeCharacter(u32 version, u32 bytes, const void * data, TArray<u8> * output) {
    static constexpr VersionUpgradeProc STEPS[PREF_VERSION_CHAR] = {
        nullptr, nullptr, UpgradeCharacterFrom2, UpgradeCharacterFrom3, UpgradeCharacterFrom4};
    return VersionUpgrade(bytes, data, version, PREF_VERSION_CHAR, STEPS, nullptr, output);
}
