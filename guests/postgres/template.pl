# What initdb would take from itself, were it a guest.
in 'postgres.bki';
replace 'SIZEOF_POINTER' => '4', 2;
replace 'ALIGNOF_POINTER' => 'i', 2;
replace 'FLOAT8PASSBYVAL' => 'false', 8;
