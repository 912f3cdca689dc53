set(TOOL_LIBRARIES) # what it makes becomes part of the game
if(TESTS)
  cmake_language(DEFER CALL add_dependencies tests.tools.table table) # they run the program
endif()
