// textservice.h - the interface to text services: input methods that read and change the text of the focused edit
// field.
//
// The program provides a text store, a copy of the focused edit field, which an input processor reads and changes
// under locks. The services report candidate lists, readings and the processor's status, and the program draws them
// itself.
//
// This system has no text services of its own. An implementation calls TextServicesRegister before the device window
// is created; without one, the host composes the text (ime.h). All data from text services is untrusted: check every
// count and position. Results and flags have the values that input processors expect. All calls are made on the
// device window's thread.
#pragma once
#include "base/rtl/array.h"
#include "host/window/window.h"
#include <memory>

enum TextResult : u32 {
    TEXT_SUCCESS = 0,
    TEXT_ASYNC = 0x00040300,  // the lock will be granted later
    TEXT_SAME_FORMAT = 0x00040130,
    TEXT_E_FAIL = 0x80004005,
    TEXT_E_UNEXPECTED = 0x8000FFFF,
    TEXT_E_ARGUMENT = 0x80070057,
    TEXT_E_POSITION = 0x80040200,
    TEXT_E_NO_LOCK = 0x80040201,
    TEXT_E_NO_LAYOUT = 0x80040206,
    TEXT_E_SYNCHRONOUS = 0x80040208,
    TEXT_E_SINK_LIMIT = 0x80040201,
    TEXT_E_NO_SINK = 0x80040200,
    TEXT_E_MEDIUM = 0x80040069,
    TEXT_E_FORMAT = 0x8004006A,
    TEXT_E_ASPECT = 0x8004006B,
    TEXT_E_MEDIUM_FULL = 0x80030070,
};

struct TextGuid {
    u32 a;
    u16 b, c;
    u8 d[8];
    bool operator==(const TextGuid &) const = default;
};

// --- text store, implemented by the program ---

enum TextLock : u32 {
    TEXT_LOCK_SYNC = 1,  // grant the lock immediately or not at all
    TEXT_LOCK_READ = 2,
    TEXT_LOCK_WRITE = 6,  // includes TEXT_LOCK_READ
};
enum TextInsert : u32 {
    TEXT_INSERT_NO_QUERY = 1,    // do not return the resulting range
    TEXT_INSERT_QUERY_ONLY = 2,  // only return the resulting range
};
enum TextActiveEnd : u32 {
    TEXT_ACTIVE_END_NONE,
    TEXT_ACTIVE_END_START,
    TEXT_ACTIVE_END_END,
};
enum TextSinkMask : u32 {  // changes that a sink is notified of
    TEXT_SINK_TEXT = 1,
    TEXT_SINK_SELECTION = 2,
    TEXT_SINK_LAYOUT = 4,
};

struct TextSelection {
    i32 start;
    i32 end;
    TextActiveEnd activeEnd;
    bool isInterim;
};
struct TextChange {
    i32 start;
    i32 oldEnd;
    i32 newEnd;
};
struct TextExtent {
    i32 start;
    i32 length;
};
struct TextAttribute {
    TextGuid id;
    i32 value;
};

class ITextSink {  // receives notifications for the input processor
public:
    virtual ~ITextSink() = default;
    virtual u32 OnLockGranted(u32 lock) = 0;
    virtual void OnTextChange(const TextChange & change) = 0;  // a change by the player
    virtual void OnSelectionChange() = 0;
    virtual void OnLayoutChange() = 0;
};

struct TextFormat {
    u32 format;
    u32 aspect;
    u32 medium;
};
constexpr TextFormat TEXT_FORMAT = {13, 1, 1};  // UTF-16 text, its content, in a memory block

class ITextData {  // a copy of a part of the text
public:
    virtual ~ITextData() = default;
    virtual u32 QueryGetData(const TextFormat & format) const = 0;
    virtual u32 GetCanonicalFormat(const TextFormat & format, TextFormat * canonical) const = 0;
    virtual u32 GetData(const TextFormat & format, TArray<u8> * block) const = 0;
    virtual u32 GetDataHere(const TextFormat & format, void * block, usize bytes) const = 0;
};

struct TextStatus {
    u32 dynamicFlags;  // read-only, loading: never set
    u32 staticFlags;
};
constexpr u32 TEXT_HAS_REGIONS = 2;

// Positions are in UTF-16 units; an end of -1 is the end of the text. Required output pointers must not be null. The
// text is plain and has a single view: GetText returns one run, and objects cannot be embedded.
class ITextStore {
public:
    virtual ~ITextStore() = default;
    // Only one sink is allowed; calling it again changes the mask.
    virtual u32 AdviseSink(ITextSink * sink, u32 mask) = 0;
    virtual u32 UnadviseSink(ITextSink * sink) = 0;
    // Calls OnLockGranted, during which the following functions can be used.
    virtual u32 RequestLock(u32 lock, u32 * result) = 0;

    virtual TextStatus GetStatus() const = 0;

    virtual u32 GetText(i32 start, i32 end, char16_t * dest, u32 chars, u32 * copied, i32 * next) const = 0;
    virtual u32 GetEnd(i32 * end) const = 0;
    virtual u32 GetFormattedText(i32 start, i32 end, std::unique_ptr<ITextData> * data) const = 0;
    virtual u32 GetSelection(TextSelection * selection) const = 0;
    virtual u32 SetSelection(const TextSelection & selection) = 0;

    virtual u32 QueryInsert(i32 start, i32 end, i32 * resultStart, i32 * resultEnd) const = 0;
    virtual u32 SetText(i32 start, i32 end, const char16_t * text, u32 chars, TextChange * change) = 0;
    virtual u32 InsertTextAtSelection(u32 flags, const char16_t * text, u32 chars, i32 * start, i32 * end,
                                      TextChange * change) = 0;

    virtual u32 RequestSupportedAttributes(const TextGuid * ids, u32 count) = 0;
    virtual u32 RequestAttributesAt(i32 position, const TextGuid * ids, u32 count) = 0;
    // Returns the number of attributes.
    virtual u32 RetrieveRequestedAttributes(TextAttribute * attributes, u32 count) = 0;

    virtual HWindow GetWindow() const = 0;
    virtual u32 GetScreenExtent(HostRect * rect) const = 0;
    virtual u32 GetTextExtent(i32 start, i32 end, HostRect * rect, bool * isClipped) const = 0;

    // Notifications about compositions. {-1, -1}: the processor does not know the range.
    virtual bool OnStartComposition() = 0;
    virtual void OnUpdateComposition(const TextExtent & previous, const TextExtent & current) = 0;
    virtual void OnEndComposition(const TextExtent & last) = 0;
};

// --- text services, implemented outside the program ---

enum TextCompartment : u32 {  // status values that a processor publishes
    TEXT_COMPARTMENT_OPEN,
    TEXT_COMPARTMENT_KOREAN,  // 1: composing Korean
};

class ICandidates {
public:
    virtual ~ICandidates() = default;
    virtual u32 GetCount() = 0;
    virtual bool GetSelection(u32 * index) = 0;
    virtual u32 GetCurrentPage() = 0;
    virtual void GetPages(TArray<u32> * starts) = 0;
    virtual void SetPages(const u32 * starts, u32 count) = 0;
    virtual bool HaveStringsChanged() = 0;
    virtual void GetString(u32 index, TArray<char16_t> * text) = 0;  // without terminator
    virtual void SetSelection(u32 index) = 0;
    virtual void Abort() = 0;
};
struct TextReading {
    TArray<char16_t> text;
    i32 error = -1;  // position of the first invalid character; -1: none
    bool isVertical = false;
};

struct TextProfile {   // the input method that the player has selected
    bool isProcessor;  // false: a keyboard layout without an input method
    u32 language;      // a Windows language id
    TextGuid id;
};
struct TextRange {  // display attribute of a part of the composition
    i32 start;
    i32 end;
    i32 attribute;  // an ImeAttribute; other values: unknown
};

class ITextClient {  // notifications from the services
public:
    virtual ~ITextClient() = default;
    virtual bool OnBeginElement(u32 element) = 0;  // true: the system should draw the element itself
    virtual void OnUpdateElement(u32 element) = 0;
    virtual void OnEndElement(u32 element) = 0;
    virtual void OnProfile(const TextProfile & profile) = 0;
    virtual void OnSwitch(TextCompartment compartment) = 0;
    virtual void OnEndEdit(const TextRange * changed, u32 count) = 0;
};

class ITextServices {
public:
    virtual ~ITextServices() = default;
    virtual bool Activate(ITextClient * client, ITextStore * store) = 0;
    virtual void Deactivate() = 0;            // releases client and store before it returns
    virtual void SetFocus(bool onStore) = 0;  // false: no edit field has the focus
    virtual bool ConsumeKey(const HostMessage & message) = 0;
    virtual void EndComposition() = 0;
    virtual bool GetLanguage(u32 * language) = 0;
    virtual bool GetCompartment(TextCompartment which, i32 * value) = 0;  // false: the value is not set
    virtual ICandidates * GetCandidates(u32 element) = 0;  // null: the element is not a candidate list
    virtual bool GetReading(u32 element, TextReading * reading) = 0;
    virtual TextGuid GetElementId(u32 element) = 0;
};

void TextServicesRegister(ITextServices * services);  // null: unregister
