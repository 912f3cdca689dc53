# Content for the client, and its servers.
#
#   sandbox/peer           the servers, on the loopback address: connections here, login and files in `server`, the
#                          game's rules in `game`, the program of ./run in `program`; `release` signs the files
#                          that they offer
#   sandbox/content/TOPIC  readable sources of content, and the code that creates images, models and sounds
#   sandbox/sound          plays a file or an address with the audio library
#   sandbox/store          the client with an entrance to the store, which it otherwise lacks: ./run store
#   sandbox/builder        builds sandbox.dat from the content, start.dat with the files that are part of a new client, and
#                          sandbox.list, a list of all files. The link Qv.dat beside the client points to sandbox.dat,
#                          unless there is another file of that name

file(GLOB sources CONFIGURE_DEPENDS sandbox/peer/*.cpp)
add_library(sandbox.peer STATIC EXCLUDE_FROM_ALL ${sources})
target_include_directories(sandbox.peer PUBLIC ${CMAKE_SOURCE_DIR})
target_link_libraries(sandbox.peer PUBLIC net crypto)

add_library(tables STATIC $<TARGET_OBJECTS:qv.const.objects> # the game's tables without other code
  ${CMAKE_SOURCE_DIR}/src/qv/char/chsummary.cpp)
target_link_libraries(tables PUBLIC engine)

file(GLOB_RECURSE sources CONFIGURE_DEPENDS sandbox/peer/game/*.cpp sandbox/peer/server/*.cpp)
add_library(sandbox.game STATIC EXCLUDE_FROM_ALL ${sources})
target_link_libraries(sandbox.game PUBLIC sandbox.peer tables)
foreach(folder item party people)
  add_tables(sandbox.game sandbox/peer/game/${folder})
endforeach()

add_executable(qvpeer EXCLUDE_FROM_ALL sandbox/peer/program/main.cpp)
target_link_libraries(qvpeer PRIVATE sandbox.game)

add_executable(qvrelease EXCLUDE_FROM_ALL sandbox/peer/release/main.cpp)
target_link_libraries(qvrelease PRIVATE sandbox.game)

add_executable(qmixplay EXCLUDE_FROM_ALL sandbox/sound/main.cpp) # plays a sound file for checking by ear
target_link_libraries(qmixplay PRIVATE qmix)

add_executable(QvStore.exe EXCLUDE_FROM_ALL sandbox/store/main.cpp)
target_include_directories(QvStore.exe PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(QvStore.exe PRIVATE ${libraries})

file(GLOB sources CONFIGURE_DEPENDS sandbox/builder/*.cpp sandbox/builder/model/*.cpp
     sandbox/builder/map/*.cpp sandbox/builder/render/*.cpp sandbox/builder/sound/*.cpp)
add_library(sandbox.builder STATIC ${sources})
target_include_directories(sandbox.builder PUBLIC ${CMAKE_SOURCE_DIR})
target_link_libraries(sandbox.builder PUBLIC tables compile PkgConfig::CAIRO mp3lame)

if(CMAKE_BINARY_DIR STREQUAL ${CMAKE_SOURCE_DIR}/build/release)
  include(sandbox/builder/topics.cmake)
else() # one archive serves all builds: with sanitizers it would take minutes
  add_custom_target(sandbox.archive
    COMMAND tools/build.sh sandbox
    COMMAND ${CMAKE_COMMAND} -E copy_if_different
      build/release/sandbox.dat build/release/start.dat build/release/sandbox.list ${CMAKE_BINARY_DIR}
    WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
    VERBATIM)
endif()
add_custom_target(sandbox ALL
  COMMAND sh -c "test -e Qv.dat || ln -sf sandbox.dat Qv.dat || cp sandbox.dat Qv.dat"
  WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
  VERBATIM)
add_dependencies(sandbox sandbox.archive)
