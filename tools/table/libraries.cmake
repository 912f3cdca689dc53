set(TOOL_LIBRARIES) # what it makes becomes part of the game
