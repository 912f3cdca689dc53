# What stands in for parts of the client that are not built yet, and the content that it runs on.
#
#   sandbox/scene          linked into the program in the place of the user interface's start
#   sandbox/peer           the servers, on the loopback address
#   sandbox/session        runs the scene step by step, for tests and measurements
#   sandbox/content/TOPIC  readable sources of content, and the code that makes pictures and the like
#   sandbox/builder        makes sandbox.dat of them; Qv.dat beside the program leads there while nothing else has
#                          that name
#
# Topics are made side by side, and only those of which a source or a generator's program has changed.

foreach(folder scene session)
  file(GLOB sources CONFIGURE_DEPENDS sandbox/${folder}/*.cpp)
  add_library(sandbox.${folder} OBJECT ${sources})
  target_include_directories(sandbox.${folder} PUBLIC ${CMAKE_SOURCE_DIR})
endforeach()

file(GLOB sources CONFIGURE_DEPENDS sandbox/peer/*.cpp)
add_library(sandbox.peer STATIC EXCLUDE_FROM_ALL ${sources})
target_include_directories(sandbox.peer PUBLIC ${CMAKE_SOURCE_DIR})
target_link_libraries(sandbox.peer PUBLIC net crypto)

add_library(tables STATIC $<TARGET_OBJECTS:qv.const.objects>) # of the game, without the rest of it
target_link_libraries(tables PUBLIC engine)

file(GLOB sources CONFIGURE_DEPENDS sandbox/builder/*.cpp sandbox/builder/model/*.cpp)
add_library(sandbox.builder STATIC ${sources})
target_include_directories(sandbox.builder PUBLIC ${CMAKE_SOURCE_DIR})
target_link_libraries(sandbox.builder PUBLIC tables compile PkgConfig::CAIRO)

set(topics ${CMAKE_BINARY_DIR}/topics)
file(MAKE_DIRECTORY ${topics})

# A program that stays the same when it is linked anew without a change: what it made stays too.
function(steady_program TARGET OUT)
  add_custom_command(
    OUTPUT ${OUT}
    COMMAND ${CMAKE_COMMAND} -E copy_if_different $<TARGET_FILE:${TARGET}> ${OUT}
    DEPENDS ${TARGET}
    VERBATIM)
endfunction()

# topic NAME, the folder of its sources, what they are; its code is all of CODE.
function(topic NAME FOLDER SOURCES CODE)
  add_executable(topic.${NAME} ${CODE})
  target_link_libraries(topic.${NAME} PRIVATE sandbox.builder)
  steady_program(topic.${NAME} ${topics}/${NAME}.program)
  add_custom_command(
    OUTPUT ${topics}/${NAME}.list
    COMMAND ${topics}/${NAME}.program ${FOLDER} ${topics}/${NAME}
    DEPENDS ${topics}/${NAME}.program ${SOURCES}
    WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
    COMMENT "Making the sandbox's ${NAME}"
    VERBATIM)
  add_custom_target(content.${NAME} DEPENDS ${topics}/${NAME}.list)
  set(lists ${lists} ${topics}/${NAME}.list PARENT_SCOPE)
endfunction()

set(lists)
file(GLOB folders CONFIGURE_DEPENDS LIST_DIRECTORIES true sandbox/content/*)
foreach(folder ${folders})
  get_filename_component(name ${folder} NAME)
  file(GLOB_RECURSE code CONFIGURE_DEPENDS ${folder}/*.cpp)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*)
  list(FILTER sources EXCLUDE REGEX "[.](cpp|h)$")
  if(code)
    topic(${name} sandbox/content/${name} "${sources}" "${code}")
  endif()
endforeach()

# Texts and forms of all topics go into files that they share.
file(GLOB sources CONFIGURE_DEPENDS sandbox/content/*/*.txt sandbox/content/*/forms.ini)
file(GLOB code CONFIGURE_DEPENDS sandbox/builder/joined/*.cpp)
topic(joined sandbox/content "${sources}" "${code}")

add_executable(sandbox.pack sandbox/builder/pack/main.cpp)
target_link_libraries(sandbox.pack PRIVATE sandbox.builder)
steady_program(sandbox.pack ${topics}/pack.program)
steady_program(content ${topics}/content.program)
add_custom_command(
  OUTPUT ${CMAKE_BINARY_DIR}/sandbox.dat
  COMMAND ${topics}/pack.program ${lists} sandbox
  COMMAND ${topics}/content.program make sandbox ${CMAKE_BINARY_DIR}/sandbox.dat
  DEPENDS ${lists} ${topics}/pack.program ${topics}/content.program
  WORKING_DIRECTORY ${topics}
  COMMENT "Packing the sandbox's data archive"
  VERBATIM)
add_custom_command(
  OUTPUT ${CMAKE_BINARY_DIR}/Qv.dat
  COMMAND sh -c "test -e Qv.dat || ln -sf sandbox.dat Qv.dat"
  WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
  VERBATIM)
add_custom_target(sandbox ALL DEPENDS ${CMAKE_BINARY_DIR}/sandbox.dat ${CMAKE_BINARY_DIR}/Qv.dat)
