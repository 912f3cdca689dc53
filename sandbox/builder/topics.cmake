# Builds the topics of sandbox/content in parallel, each with a program of its own, and packs their files.

set(topics ${CMAKE_BINARY_DIR}/topics)
file(MAKE_DIRECTORY ${topics})

# Copies a program only if its content has changed, so that relinking alone does not remake its output.
function(copy_program TARGET OUT)
  add_custom_command(
    OUTPUT ${OUT}
    COMMAND ${CMAKE_COMMAND} -E copy_if_different $<TARGET_FILE:${TARGET}> ${OUT}
    DEPENDS ${TARGET}
    VERBATIM)
endfunction()

# Topics that render models of other topics are built after them.
set(maps_after objects)
set(pregame_after people)

# topic(NAME FOLDER SOURCES CODE): SOURCES are the data files in FOLDER, CODE the files of the topic's program.
function(topic NAME FOLDER SOURCES CODE)
  list(TRANSFORM ${NAME}_after PREPEND ${topics}/ OUTPUT_VARIABLE others)
  list(TRANSFORM others APPEND .list OUTPUT_VARIABLE made)
  add_executable(topic.${NAME} ${CODE})
  target_link_libraries(topic.${NAME} PRIVATE sandbox.builder)
  copy_program(topic.${NAME} ${topics}/${NAME}.program)
  # The list of sources is a dependency, too, so that removing a source also remakes the topic.
  file(CONFIGURE OUTPUT ${topics}/${NAME}.sources CONTENT "${SOURCES}")
  add_custom_command(
    OUTPUT ${topics}/${NAME}.list
    COMMAND ${topics}/${NAME}.program ${FOLDER} ${topics}/${NAME} ${others}
    DEPENDS ${topics}/${NAME}.program ${topics}/${NAME}.sources ${SOURCES} ${made}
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

# Merges the texts and forms of all topics.
file(GLOB sources CONFIGURE_DEPENDS sandbox/content/*/*.txt sandbox/content/*/forms.ini)
file(GLOB code CONFIGURE_DEPENDS sandbox/builder/merged/*.cpp)
topic(merged sandbox/content "${sources}" "${code}")

add_executable(sandbox.pack sandbox/builder/pack/main.cpp)
target_link_libraries(sandbox.pack PRIVATE sandbox.builder)
copy_program(sandbox.pack ${topics}/pack.program)
copy_program(content ${topics}/content.program)
add_custom_command(
  OUTPUT ${CMAKE_BINARY_DIR}/sandbox.dat
  BYPRODUCTS ${CMAKE_BINARY_DIR}/start.dat ${CMAKE_BINARY_DIR}/sandbox.list
  COMMAND ${topics}/pack.program ${lists} sandbox
  COMMAND ${topics}/content.program make sandbox.start ${CMAKE_BINARY_DIR}/start.dat
  COMMAND ${CMAKE_COMMAND} -E copy sandbox.list ${CMAKE_BINARY_DIR}
  COMMAND ${topics}/content.program make sandbox ${CMAKE_BINARY_DIR}/sandbox.dat
  DEPENDS ${lists} ${topics}/pack.program ${topics}/content.program
  WORKING_DIRECTORY ${topics}
  COMMENT "Packing the sandbox's data archive"
  VERBATIM)

# The game server needs the maps in the form that clients load.
add_executable(sandbox.prepare sandbox/builder/prepare/main.cpp)
target_link_libraries(sandbox.prepare PRIVATE sandbox.builder)
copy_program(sandbox.prepare ${topics}/prepare.program)
add_custom_command(
  OUTPUT ${topics}/prepared.stamp
  COMMAND ${topics}/prepare.program ${CMAKE_BINARY_DIR}/sandbox.dat ${topics}/prepared
  COMMAND ${CMAKE_COMMAND} -E touch ${topics}/prepared.stamp
  DEPENDS ${CMAKE_BINARY_DIR}/sandbox.dat ${topics}/prepare.program
  COMMENT "Preparing the sandbox's maps"
  VERBATIM)
add_custom_target(sandbox.archive DEPENDS ${CMAKE_BINARY_DIR}/sandbox.dat ${topics}/prepared.stamp)
