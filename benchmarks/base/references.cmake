target_link_libraries(bench.base PRIVATE z deflate crypto gmp)
