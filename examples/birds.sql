-- The sample table. From the folder above: psql DATABASE -f examples/birds.sql
CREATE TABLE birds (
	id integer PRIMARY KEY,
	name text,
	about text,
	wingspan integer,
	months text,
	more json,
	changed timestamptz NOT NULL DEFAULT now()
);
\copy birds (id, name, about, wingspan, months, more) FROM 'examples/birds.tsv'
