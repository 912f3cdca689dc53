// textservices.h - a fake input method, whose candidate and reading windows the game draws.
//
//     CFakeTextServices services;
//     TextServicesRegister(&services);      // before the device window is created
//     services.client->OnUpdateElement(1);  // 1: candidates, 2: reading
#pragma once
#include "base/os/input/textservice.h"
#include "host/window/window.h"
#include "testlib/test.h"

// Plays both the input method and its candidate list, so that a test controls all that the game
// can query. The game hands over its client and store in Activate. The test then changes the
// public fields and calls the client, and the game reads the new state back through GetCandidates
// or GetReading. Calls from the game are recorded in the same fields.
class CFakeTextServices final : public ITextServices, public ICandidates {
public:
    bool Activate(ITextClient * newClient, ITextStore * newStore) override {
        client = newClient;
        store = newStore;
        return true;
    }
    // Needs an earlier Activate, because client is null until then. The pointer is kept
    // afterwards.
    void Deactivate() override { client->OnEndEdit(nullptr, 0); }  // some input methods call back this late
    void SetFocus(bool onStore) override { hasFocus = onStore; }
    bool ConsumeKey(const HostMessage & message) override { return message.wparam == VK_SPACE; }
    void EndComposition() override { ++endedCompositions; }
    // A test sets language to 0 to make the query fail.
    bool GetLanguage(u32 * id) override {
        *id = language;
        return language;
    }
    bool GetCompartment(TextCompartment which, i32 * value) override {
        *value = which == TEXT_COMPARTMENT_KOREAN ? 0 : 1;
        return true;
    }
    ICandidates * GetCandidates(u32 element) override { return element == 1 ? this : nullptr; }
    // Fills in the reading for whichever element is asked; only the result tells that element 2
    // has one.
    bool GetReading(u32 element, TextReading * reading) override {
        reading->text.AddArray(u"\u3105\u311a", 2);
        reading->error = 1;
        return element == 2;
    }
    TextGuid GetElementId(u32) override { return {}; }

    u32 GetCount() override { return count; }
    bool GetSelection(u32 * index) override {
        *index = selected;
        return true;
    }
    u32 GetCurrentPage() override { return page; }
    void GetPages(TArray<u32> * starts) override {
        starts->AddArray(pages.data(), static_cast<u32>(pages.size()));
    }
    void SetPages(const u32 * starts, u32 pageCount) override { pages.assign(starts, starts + pageCount); }
    bool HaveStringsChanged() override { return true; }
    // Index 9 gives a space, J and a tab, so the caller meets white space on both sides of the
    // text. The index is not checked against count.
    void GetString(u32 index, TArray<char16_t> * text) override {
        const char16_t string[] = {' ', static_cast<char16_t>('A' + index), '\t'};
        text->AddArray(string, 3);
    }
    void SetSelection(u32 index) override { selected = index; }
    void Abort() override { isAborted = true; }

    ITextClient * client = nullptr;
    ITextStore * store = nullptr;
    u32 language = 0x411;
    u32 count = 10, selected = 9, page = 1;
    // The index of each page's first candidate. With 10 candidates the pages hold 0 to 3, 4 to 7,
    // and 8 to 9, so the initial selection 9 lies outside the current page 1.
    std::vector<u32> pages = {0, 4, 8};
    bool hasFocus = false, isAborted = false;
    u32 endedCompositions = 0;
};

// Runs a function while it holds the lock of a text store.
class CTextStoreLock final : public ITextSink {
public:
    // The store must grant the lock within RequestLock: the sink is a local object, and is
    // unadvised before Run returns. The work may therefore capture the caller's variables by
    // reference.
    static void Run(ITextStore * store, std::function<void()> work) {
        CTextStoreLock sink;
        u32 result;
        sink.m_work = std::move(work);
        EXPECT_EQ(store->AdviseSink(&sink, 0), TEXT_SUCCESS);
        EXPECT_EQ(store->RequestLock(TEXT_LOCK_WRITE, &result), TEXT_SUCCESS);
        EXPECT_EQ(store->UnadviseSink(&sink), TEXT_SUCCESS);
    }

private:
    u32 OnLockGranted(u32) override {
        m_work();
        return TEXT_SUCCESS;
    }
    void OnTextChange(const TextChange &) override {}
    void OnSelectionChange() override {}
    void OnLayoutChange() override {}

    std::function<void()> m_work;
};
