find_package(GTest REQUIRED) # needed by the tests' Player class
file(GLOB sources CONFIGURE_DEPENDS tests/testlib/player/[pts]*.cpp)
target_sources(bench.game PRIVATE ${sources}
  tests/testlib/test.cpp tests/testlib/devicerecord.cpp tests/testlib/image.cpp tests/testlib/screen.cpp tests/testlib/process.cpp
  tests/testlib/reads.cpp)
set_source_files_properties(tests/testlib/test.cpp PROPERTIES COMPILE_DEFINITIONS FUZZ=1) # omits its main function
target_link_libraries(bench.game PRIVATE GTest::gtest sandbox.game png PkgConfig::HOST)
add_dependencies(bench.game sandbox.archive)
# Benchmarks replace these functions, to add table rows or to measure them.
foreach(symbol _Z15ConstMissionGetj _Z21ConstWorldGetMissionsj _Z24ConstColorHairGetChoicesj _Z13ConstStoreGetj
               _Z8DnUpdatev)
  target_link_options(bench.game PRIVATE -Wl,--wrap=${symbol})
endforeach()
