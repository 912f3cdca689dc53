target_link_libraries(tests.${name} PRIVATE mp3lame mpg123)
add_library(composerplugin MODULE tests/engine/sound/composerplugin.cc)
set_target_properties(composerplugin PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
add_dependencies(tests.${name} composerplugin)
