# A test stands in for the maker's keys. Only shared layers let it without a word.
target_link_options(tests.base.os.install PRIVATE -Wl,--allow-multiple-definition)
