add_tables(${name} src/${layer}/${folder})
