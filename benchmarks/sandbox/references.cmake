target_link_libraries(bench.sandbox PRIVATE sandbox.game)
