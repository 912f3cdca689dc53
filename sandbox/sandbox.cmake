# What stands in for parts of the client that are not built yet, and the content that it runs on.
#
#   sandbox/scene    linked into the program in the place of the user interface's start
#   sandbox/session  runs the scene step by step, for tests and measurements
#   sandbox/content  makes sandbox.dat; Qv.dat beside the program leads there while nothing else has that name

foreach(folder scene session)
  file(GLOB sources CONFIGURE_DEPENDS sandbox/${folder}/*.cpp)
  add_library(sandbox.${folder} OBJECT ${sources})
  target_include_directories(sandbox.${folder} PUBLIC ${CMAKE_SOURCE_DIR})
endforeach()

file(GLOB sources CONFIGURE_DEPENDS sandbox/content/*.cpp)
file(GLOB materials CONFIGURE_DEPENDS sandbox/content/*.material)
add_executable(sandbox.content ${sources})
target_link_libraries(sandbox.content PRIVATE compile ${libraries})

set(streams ${CMAKE_BINARY_DIR}/sandbox.streams)
add_custom_command(
  OUTPUT ${CMAKE_BINARY_DIR}/sandbox.dat
  COMMAND ${CMAKE_COMMAND} -E rm -rf ${streams}
  COMMAND sandbox.content ${CMAKE_SOURCE_DIR}/sandbox/content ${streams}
  COMMAND content make ${streams} ${CMAKE_BINARY_DIR}/sandbox.dat
  WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
  DEPENDS sandbox.content content ${materials}
  COMMENT "Making the sandbox's data archive"
  VERBATIM)
add_custom_command(
  OUTPUT ${CMAKE_BINARY_DIR}/Qv.dat
  COMMAND sh -c "test -e Qv.dat || ln -sf sandbox.dat Qv.dat"
  WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
  VERBATIM)
add_custom_target(sandbox ALL DEPENDS ${CMAKE_BINARY_DIR}/sandbox.dat ${CMAKE_BINARY_DIR}/Qv.dat)
