# The build fills the first data directory as whoever it runs as.
in 'src/bin/initdb/initdb.c', 'get_id';
replace 'geteuid() == 0' => 'false';
