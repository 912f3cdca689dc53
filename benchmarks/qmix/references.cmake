target_link_libraries(bench.qmix PRIVATE samplerate)
