# Derives all targets from the folders, so that no source file needs to be listed.
#
#   src/LAYER/...    every folder is one object library, every layer one static library
#   tests/LAYER/...  every folder is one test program, run from the top of the tree
#   benchmarks/LAYER/  one benchmark program per layer
#   src/**/NAME.material  a material that is compiled into the program
#   tools/NAME/      one program that runs during the build; tools/compile is a library, for them and for tests
#   sandbox/         see sandbox/sandbox.cmake

set(LAYERS host base qmix net engine qv) # each may use the previous ones
# With shared layers, a change in one source only relinks its library, not the test programs.
if(SHARED_LAYERS)
  set(LAYER_KIND SHARED)
  set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
  add_compile_options(-fPIC)
  add_link_options(-Wl,--allow-shlib-undefined) # functions may be declared but not defined yet
else()
  set(LAYER_KIND STATIC)
endif()
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})

include_directories(src)
include(cmake/Precompile.cmake)
find_package(PkgConfig REQUIRED)
pkg_check_modules(HOST REQUIRED IMPORTED_TARGET sdl2 x11 xrandr xkbcommon epoxy freetype2 libjpeg)
pkg_check_modules(CAIRO REQUIRED IMPORTED_TARGET cairo) # for tools that build content; not linked into the client
find_package(Threads REQUIRED)

# Returns the folders with sources below ROOT, relative to ROOT.
function(folders_with_sources ROOT OUT)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/${ROOT} ${ROOT}/*.cpp)
  set(folders)
  foreach(source ${sources})
    get_filename_component(folder ${source} DIRECTORY)
    list(APPEND folders ${folder})
  endforeach()
  list(REMOVE_DUPLICATES folders)
  list(SORT folders)
  set(${OUT} ${folders} PARENT_SCOPE)
endfunction()

# Records branches for the fuzzer, in folders whose tests have a fuzz target and in those that handle the servers'
# messages. All others are built as for `check`, so that ccache already has them.
function(follow_branches TARGET FOLDER)
  file(GLOB tests tests/${FOLDER}/*.cpp)
  set(found)
  foreach(test ${tests})
    file(STRINGS ${test} lines REGEX "^FUZZ_TARGET")
    list(APPEND found ${lines})
  endforeach()
  if(found OR FOLDER MATCHES "^qv/(account|char|chat|cinematic|comm|friend|gadget|guild|item|mission|party|state|trade)$")
    target_compile_options(${TARGET} PRIVATE -fsanitize-coverage=inline-8bit-counters,pc-table,indirect-calls,trace-cmp)
  endif()
endfunction()

# Converts the CSV files in each folder below FOLDER to rows for `#include <table/NAME.inc>` in the sources of TARGET.
function(add_tables TARGET FOLDER)
  file(GLOB tables CONFIGURE_DEPENDS LIST_DIRECTORIES true ${FOLDER}/*)
  foreach(table ${tables})
    file(GLOB rows CONFIGURE_DEPENDS ${table}/*.csv)
    if(rows)
      get_filename_component(name ${table} NAME)
      set(output ${CMAKE_BINARY_DIR}/rows/table/${name}.inc)
      add_custom_command(
        OUTPUT ${output}
        COMMAND table ${FOLDER}/${name} ${output}
        DEPENDS table ${rows}
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        COMMENT "Reading the rows of ${name}"
        VERBATIM)
      target_sources(${TARGET} PRIVATE ${output})
    endif()
  endforeach()
  file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/rows/table)
  target_include_directories(${TARGET} PRIVATE ${CMAKE_BINARY_DIR}/rows)
endfunction()

file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/materials)
set(libraries)
foreach(layer ${LAYERS})
  folders_with_sources(src/${layer} folders)
  set(objects)
  if(IS_DIRECTORY ${CMAKE_SOURCE_DIR}/src/${layer})
    file(GLOB top CONFIGURE_DEPENDS src/${layer}/*.cpp)
    if(top)
      list(PREPEND folders .)
      list(REMOVE_DUPLICATES folders)
    endif()
  endif()
  foreach(folder ${folders})
    if(layer STREQUAL qv AND folder STREQUAL main)
      file(GLOB sources CONFIGURE_DEPENDS src/${layer}/${folder}/*.cpp)
      list(FILTER sources EXCLUDE REGEX "/winmain.cpp$")
    else()
      file(GLOB sources CONFIGURE_DEPENDS src/${layer}/${folder}/*.cpp)
    endif()
    if(sources)
      string(REPLACE "/" "." name "${layer}.${folder}")
      string(REPLACE ".." "." name "${name}.objects")
      add_library(${name} OBJECT ${sources})
      precompile(${name} cmake/std.h)
      if(NOT SANITIZE AND name MATCHES "^engine[.](frame|gr[.]math)[.]objects$")
        # Short functions without buffers for data from servers: checking the stack would take up to 10 % of their time.
        target_compile_options(${name} PRIVATE -fno-stack-protector)
      endif()
      if(NOT SANITIZE AND name STREQUAL "qmix.effect.objects")
        # The reverb indexes its delay lines 50 times per sample: checking them would take 15 % of its time.
        target_compile_options(${name} PRIVATE -U_GLIBCXX_ASSERTIONS)
      endif()
      if(FUZZ)
        follow_branches(${name} ${layer}/${folder})
      endif()
      include(src/${layer}/${folder}/generated.cmake OPTIONAL) # sources generated during the build
      file(GLOB materials CONFIGURE_DEPENDS src/${layer}/${folder}/*.material)
      foreach(material ${materials}) # compiled into the program: see engine/gr/mat/grmatbuiltin.h
        get_filename_component(made ${material} NAME_WE)
        set(made ${CMAKE_BINARY_DIR}/materials/${made}.cpp)
        add_custom_command(OUTPUT ${made} COMMAND material ${material} ${made} DEPENDS material ${material} VERBATIM)
        target_sources(${name} PRIVATE ${made})
      endforeach()
      if(layer STREQUAL host)
        target_link_libraries(${name} PRIVATE PkgConfig::HOST)
      endif()
      list(APPEND objects $<TARGET_OBJECTS:${name}>)
    endif()
  endforeach()
  if(objects AND SHARED_LAYERS AND layer STREQUAL host)
    # This layer replaces functions of the system. Only an executable can do that, so each one links the complete layer.
    add_library(host.whole STATIC ${objects})
    add_library(host INTERFACE)
    set(program $<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>)
    target_link_libraries(host INTERFACE
      $<${program}:-Wl,--whole-archive,$<TARGET_FILE:host.whole>,--no-whole-archive,--export-dynamic>
      PkgConfig::HOST Threads::Threads ${CMAKE_DL_LIBS})
    set_property(TARGET host PROPERTY INTERFACE_LINK_DEPENDS $<${program}:$<TARGET_FILE:host.whole>>)
    add_dependencies(host host.whole)
  elseif(objects)
    add_library(${layer} ${LAYER_KIND} ${objects})
    target_link_libraries(${layer} PUBLIC ${libraries})
    if(layer STREQUAL host)
      target_link_libraries(${layer} PUBLIC PkgConfig::HOST Threads::Threads ${CMAKE_DL_LIBS})
    endif()
  endif()
  if(objects)
    list(PREPEND libraries ${layer})
  endif()
endforeach()

add_executable(Qv.exe src/qv/main/winmain.cpp)
target_link_libraries(Qv.exe PRIVATE ${libraries})

file(GLOB sources CONFIGURE_DEPENDS tools/compile/*.cpp)
add_library(compile STATIC EXCLUDE_FROM_ALL ${sources})
target_include_directories(compile PUBLIC ${CMAKE_SOURCE_DIR})
target_link_libraries(compile PUBLIC engine) # without qv, so that changes there do not rebuild the content

file(GLOB tools CONFIGURE_DEPENDS LIST_DIRECTORIES true tools/*)
list(FILTER tools EXCLUDE REGEX "/compile$")
foreach(tool ${tools})
  file(GLOB sources CONFIGURE_DEPENDS ${tool}/*.cpp)
  if(sources)
    get_filename_component(name ${tool} NAME)
    add_executable(${name} ${sources})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
    set(TOOL_LIBRARIES compile ${libraries})
    include(${tool}/libraries.cmake OPTIONAL) # may change the tool's libraries
    target_link_libraries(${name} PRIVATE ${TOOL_LIBRARIES})
  endif()
endforeach()

include(sandbox/sandbox.cmake)

if(TESTS)
  enable_testing()
  include(GoogleTest)
  find_package(GTest REQUIRED)
  file(GLOB sources CONFIGURE_DEPENDS tests/testlib/*.cpp)
  add_library(testlib STATIC ${sources})
  target_compile_options(testlib PRIVATE -O0)
  target_include_directories(testlib PUBLIC tests)
  target_link_libraries(testlib PUBLIC GTest::gtest host png)
  if(FUZZ)
    target_compile_definitions(testlib PUBLIC FUZZ=1)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS tests/testlib/player/*.cpp)
  add_library(player STATIC ${sources}) # the complete client, and servers for it
  target_compile_options(player PRIVATE -O0)
  target_link_libraries(player PUBLIC sandbox.game testlib)

  add_custom_target(tests_all)
  folders_with_sources(tests folders)
  foreach(folder ${folders})
    if(NOT folder MATCHES "^testlib")
      string(REPLACE "/" "." name ${folder})
      file(GLOB sources CONFIGURE_DEPENDS tests/${folder}/*.cpp)
      add_executable(tests.${name} ${sources})
      target_compile_options(tests.${name} PRIVATE -O0) # compiling takes longer than running them
      precompile(tests.${name} cmake/testing.h -O0 -DGTEST_HAS_PTHREAD=1 -D_REENTRANT)
      set_target_properties(tests.${name} PROPERTIES OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
      include(tests/${folder}/libraries.cmake OPTIONAL) # additional libraries of these tests
      if(name MATCHES "^(qv.ui|journeys)")
        target_link_libraries(tests.${name} PRIVATE player)
      endif()
      set(tested ${libraries})
      if(name MATCHES "^(host|base|qmix|net|engine)") # not linked with the game, to halve their build time
        list(REMOVE_ITEM tested qv)
      endif()
      target_link_libraries(tests.${name} PRIVATE testlib compile ${tested})
      if(FUZZ)
        target_link_options(tests.${name} PRIVATE -fsanitize=fuzzer)
      else()
        gtest_discover_tests(tests.${name}
          TEST_PREFIX "${name}/" WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} DISCOVERY_MODE PRE_TEST
          DISCOVERY_TIMEOUT 300 # on a busy machine, starting one takes more than the default of 5 seconds
          PROPERTIES TIMEOUT 600 # seconds; longer than the time limit of TestUntil, which reports the missing condition
            # Without intercept_tls_get_addr=0, the leak checker can crash in the thread-local variables of a loaded driver.
            ENVIRONMENT "ASAN_OPTIONS=detect_stack_use_after_return=0:allocator_may_return_null=1:intercept_tls_get_addr=0:allocator_release_to_os_interval_ms=-1:quarantine_size_mb=32:malloc_context_size=12"
            # Separate, because a list in ENVIRONMENT would be flattened.
            ENVIRONMENT_MODIFICATION "LSAN_OPTIONS=set:suppressions=${CMAKE_SOURCE_DIR}/tests/lsan.supp:print_suppressions=0")
      endif()
      if(name MATCHES "^(qv|sandbox|journeys)" AND NOT FUZZ)
        add_dependencies(tests.${name} Qv.exe sandbox) # some tests run the program
      endif()
      # tests_base, tests_base.rtl: the programs of one library or folder.
      set(group)
      string(REPLACE "." ";" parts ${name})
      foreach(part ${parts})
        string(APPEND group ${part})
        if(NOT TARGET tests_${group})
          add_custom_target(tests_${group})
        endif()
        add_dependencies(tests_${group} tests.${name})
        string(APPEND group .)
      endforeach()
    endif()
  endforeach()
endif()

if(TARGET tests.sandbox)
  target_link_libraries(tests.sandbox PRIVATE PkgConfig::CAIRO) # also checks content
endif()

if(BENCH)
  file(GLOB folders CONFIGURE_DEPENDS LIST_DIRECTORIES true benchmarks/*)
  foreach(folder ${folders})
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    if(sources)
      get_filename_component(name ${folder} NAME)
      add_executable(bench.${name} ${sources} benchmarks/bench.cpp)
      target_include_directories(bench.${name} PRIVATE ${CMAKE_SOURCE_DIR}/benchmarks ${CMAKE_SOURCE_DIR}/tests)
      include(${folder}/references.cmake OPTIONAL) # libraries for the comparisons
      target_link_libraries(bench.${name} PRIVATE compile ${libraries})
    endif()
  endforeach()
endif()
