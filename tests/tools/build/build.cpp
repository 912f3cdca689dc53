// Runs tools/build.sh, as ./run does, on a project with one target, and tools/setup.sh.
#include "testlib/process.h"
#include <filesystem>
#include <fstream>

// Creates missing parent folders first, so that tests can name deep paths at once.
static void Write(const std::filesystem::path & path, const std::string & text) {
    std::filesystem::create_directories(path.parent_path());
    TestWriteFile(path, text.data(), text.size());
}

// The only build step copies "source" to "made", so the content of "made" shows whether it ran.
// The project has no language and thus needs no compiler.
static void CreateProject(const std::filesystem::path & project) {
    Write(project / "CMakeLists.txt", "cmake_minimum_required(VERSION 3.20)\n"
                                      "project(small NONE)\n"
                                      "add_custom_command(OUTPUT made COMMAND ${CMAKE_COMMAND} -E copy\n"
                                      "  ${CMAKE_SOURCE_DIR}/source made DEPENDS source VERBATIM)\n"
                                      "add_custom_target(small DEPENDS made)\n");
    // These paths are relative, so the tests have to run in the root folder of the repository.
    std::filesystem::copy("CMakePresets.json", project);
    std::filesystem::copy("tools", project / "tools");
}

static std::string Build(const std::filesystem::path & project) {  // returns the content of the output file
    // The path travels in an environment variable, so the quote, spaces and brackets in it never
    // become part of the shell's text.
    TestProcess script("cd \"$PROJECT\" && exec tools/build.sh small", {"PROJECT=" + project.string()});
    EXPECT_EQ(script.Wait(), 0) << project << ": " << script.Output();
    const std::vector<u8> output = TestReadFile(project / "build/release/made");
    return {output.begin(), output.end()};
}

// The build folder also has the players' characters, which must survive. Copied folders may have names like "thalvenar (1)".
TEST(Build, WorksAfterProjectWasMovedOrCopied) {
    const TestFolder folder;
    const std::filesystem::path first = folder.File("it's (1)"), moved = folder.File("moved"),
                                copy = folder.File("copy & co");
    CreateProject(first);
    Write(first / "build/peer/accounts", "his");
    // Each build gets a new source text. An output left from before, or one written to another
    // folder, would therefore show.
    const auto build = [&](const std::filesystem::path & project, const std::string & source) {
        Write(project / "source", source);
        EXPECT_EQ(Build(project), source);
    };
    build(first, "one");
    // The build folder moves along, with everything CMake stored there about the old place.
    std::filesystem::rename(first, moved);
    build(moved, "two");
    std::filesystem::copy(moved, copy, std::filesystem::copy_options::recursive);
    build(copy, "three");
    // The copy was built in between, which must not have tied this project to the other folder.
    build(moved, "four");
    EXPECT_TRUE(std::filesystem::exists(moved / "build/peer/accounts"));
}

// After a power failure, the last files written have a name and a time, but no content. Ninja's log may still call them complete.
TEST(Build, RebuildsAllOnlyAfterPowerFailure) {
    const TestFolder folder;
    const std::filesystem::path project = folder.File("project"), release = project / "build/release",
                                unsaved = project / "build/release.unsaved";
    CreateProject(project);
    Write(project / "source", "one");
    EXPECT_EQ(Build(project), "one");
    EXPECT_FALSE(std::filesystem::exists(unsaved))
        << "the next build after a restart would rebuild everything";

    // With its old time the changed output looks finished. The source still says "one", so reading
    // "two" below proves that nothing was built.
    const auto time = std::filesystem::last_write_time(release / "made");
    Write(release / "made", "two");
    std::filesystem::last_write_time(release / "made", time);
    // The id changes with each start of the system. A marker with the current one means that the
    // system has run on since, so written files are whole.
    const std::vector<u8> boot = TestReadFile("/proc/sys/kernel/random/boot_id");
    Write(unsaved, {boot.begin(), boot.end()});
    EXPECT_EQ(Build(project), "two") << "rebuilt although the build was only killed";

    // Empties every output but keeps its time, as a power failure would. Ninja's log stays, so
    // Ninja alone would see nothing to do.
    for (const auto & entry : std::filesystem::recursive_directory_iterator(release)) {
        if (!entry.is_regular_file() || entry.path().filename() == ".ninja_log") continue;
        const auto written = entry.last_write_time();
        std::filesystem::resize_file(entry, 0);
        std::filesystem::last_write_time(entry, written);
    }
    // An empty marker can't match the current boot id, so this time all must be rebuilt.
    Write(unsaved, "");
    EXPECT_EQ(Build(project), "one");
}

TEST(Build, RebuildsAllAfterFailureOfUnmarkedBuild) {
    const TestFolder folder;
    const std::filesystem::path project = folder.File("project"), output = project / "build/release/made";
    CreateProject(project);
    std::ofstream(project / "CMakeLists.txt", std::ios::app)  // fails like a linker with an empty object file
        << "add_custom_command(TARGET small POST_BUILD COMMAND test -s made VERBATIM)\n";
    Write(project / "source", "one");
    EXPECT_EQ(Build(project), "one");
    const auto time = std::filesystem::last_write_time(output);
    // The empty output keeps its time and there is no marker. Only the failing test -s step tells
    // that something is wrong, and the script has to recover within the same call.
    std::filesystem::resize_file(output, 0);
    std::filesystem::last_write_time(output, time);
    Write(project / "build/release/part.o", "");
    EXPECT_EQ(Build(project), "one");
}

// apt installs no packages while another one is partially installed.
TEST(Setup, CompletesInterruptedInstallation) {
    const TestFolder folder;
    std::filesystem::copy("tools", folder.File("tools"));
    const std::pair<const char *, const char *> programs[] = {
        {"dpkg-query", "exit 1"},
        {"dpkg", "case \"$*\" in *--configure*) : >\"$STATE/whole\" ;; esac"},
        {"apt-get", "[ \"$1\" = update ] || [ -e \"$STATE/whole\" ]"},
        {"sudo", "exec \"$@\""}};
    for (const auto & [name, script] : programs) {
        const std::filesystem::path program = std::filesystem::path(folder.File("bin")) / name;
        Write(program, std::string("#!/bin/sh\n") + script + "\n");
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }
    TestProcess script("PATH=$STATE/bin:$PATH; exec sh $STATE/tools/setup.sh run",
                       {"STATE=" + folder.Path()});
    EXPECT_EQ(script.Wait(), 0) << script.Output();
}

// Without apt, setup.sh prints the packages, and CMake reports what is missing.
TEST(Setup, PrintsPackagesOnSystemsWithoutApt) {
    const TestFolder folder;
    std::filesystem::copy("tools", folder.File("tools"));
    std::filesystem::create_directory(folder.File("bin"));
    // PATH will hold nothing but these links, so apt stays hidden even on a system that has it.
    // Another program that setup.sh needs on this way has to be added here.
    for (const std::string program : {"awk", "dirname", "flock", "mkdir", "sh"})
        std::filesystem::create_symlink("/usr/bin/" + program, folder.Path() + "/bin/" + program);
    TestProcess script("export PATH=$STATE/bin; exec sh $STATE/tools/setup.sh run",
                       {"STATE=" + folder.Path()});
    EXPECT_EQ(script.Wait(), 0) << script.Output();
    // One package name stands for the whole printed list.
    EXPECT_NE(script.Output().find("libsdl2-dev"), std::string::npos) << script.Output();
}
