# A test replaces the publisher's keys. Static libraries only allow duplicate definitions with this option.
target_link_options(tests.base.os.install PRIVATE -Wl,--allow-multiple-definition)
