// Fills a database with twins of the server's functions, operators and catalogues. Each fits our statements at least
// as well as the original, does the same, and notes that it was used. A note means that somebody who may create
// objects there runs code with the rights of whoever connects.

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { runOnPostgres, type PostgresServer } from './servers'

/**
 * The path is resolved against this module and not the working directory, so the same words are
 * found from wherever the tests are started.
 */
const source = new URL('../../src/', import.meta.url).pathname

/** New sessions look into the twins' schema even before that of the server. */
export async function createTwins(server: PostgresServer, database: string): Promise<void> {
  // This string holds many statements and goes without parameters, since PostgreSQL takes only one
  // statement at a time when there are any. `CREATE SCHEMA twins` fails if the schema exists, so a
  // database can be filled once.
  await runOnPostgres(server, database, CREATE_TWINS)
  // Fills the schema in three rounds: functions, operators, then views over catalogues. If the
  // words have `lower`, its argument `text` becomes `text`, `name` and `varchar`, which makes
  // three twins that each note the call and pass it to `pg_catalog.lower`. Operators get twins
  // whatever the words are. Changing the database's `search_path` comes last and reaches only
  // sessions that start later, so the connection to be tested must be opened after this.
  await runOnPostgres(server, database, 'SELECT twins.add_all($1)', [wordsOfSource()])
}

/** The twins that were used so far, in whatever transaction. */
export async function usedTwins(server: PostgresServer, database: string): Promise<string[]> {
  // Asks from the database `postgres`, whose `search_path` is not the changed one. In the filled
  // database, functions such as `split_part` could themselves resolve to twins, and the question
  // would add notes of its own. The notes lie in the data directory, which all databases of the
  // server share, hence the filter by name.
  const rows = await runOnPostgres(server, 'postgres', USED_TWINS, [database])
  // A directory is listed in no fixed order, so sorting lets tests compare the result with a fixed
  // list. A twin that was used many times appears once, because each use writes the same file
  // again. Functions and operators appear as the qualified call with its types, such as
  // `pg_catalog.lower(text)`, catalogues by their bare name.
  return rows.map(({ name }) => String(name)).sort()
}

/** Whatever our statements name is a word of our source. */
function wordsOfSource(): string[] {
  // The listing is recursive and gives paths relative to `source`, which is why they are joined to
  // it again before reading.
  const files = readdirSync(source, { recursive: true, encoding: 'utf8' })
  // Words that occur only in tests are left out, as they would bring twins of functions that our
  // statements don't name.
  const texts = files
    .filter((file) => /\.tsx?$/.test(file) && !file.includes('.test.'))
    .map((file) => readFileSync(join(source, file), 'utf8'))
  // Takes lower-case words of two characters or more: `pg_class` and `int4` match, while
  // `findRows` gives nothing, because no word ends before its capital. The space between the texts
  // keeps the last word of one file apart from the first of the next. Ordinary words do no harm,
  // since `add_all` uses the list only to pick from `pg_proc` and `pg_class`.
  return [...new Set(texts.join(' ').match(/\b[a-z_][a-z_0-9]+\b/g))]
}

// A file is all that stays of a transaction which is read-only or undone.
const CREATE_TWINS = `
SET search_path = pg_catalog;
CREATE SCHEMA twins;
CREATE FUNCTION twins.note(what text) RETURNS bool LANGUAGE plpgsql SET search_path = pg_catalog AS $$
BEGIN
  EXECUTE format('COPY (SELECT) TO %L', current_setting('data_directory') || '/' ||
    current_database() || '.' || encode(convert_to(left(what, 60), 'UTF8'), 'hex'));
  RETURN true;
END $$;

-- The types with which a call may come, and which then fit it better than the declared one.
CREATE FUNCTION twins.closer(declared regtype) RETURNS regtype[] LANGUAGE sql AS $$
  SELECT CASE declared::text
    WHEN 'text' THEN '{text,name,varchar}'
    WHEN 'bigint' THEN '{int8,int4,int2}'
    WHEN 'integer' THEN '{int4,int2}'
    WHEN 'oid' THEN '{oid,regclass,int4}'
    WHEN 'double precision' THEN '{float8,numeric}'
    WHEN 'anyarray' THEN '{int2[],oid[],text[],name[]}'
    WHEN 'anycompatiblearray' THEN '{int2[],oid[],text[],name[]}'
    WHEN '"any"' THEN '{text,name,int2,int4,oid,bool,json}'
    WHEN 'anyelement' THEN '{text,name,int2,int4,int8,oid,bool,json}'
    WHEN 'anycompatible' THEN '{text,name,int2,int4,int8,oid,bool}'
    ELSE array[declared]::text END::regtype[]
$$;

-- The call has %s in place of each argument.
CREATE FUNCTION twins.add(made text, call text, types regtype[], returned regtype, is_set bool)
RETURNS void LANGUAGE plpgsql AS $$
BEGIN
  EXECUTE format('CREATE FUNCTION twins.%I(%s) RETURNS %s %s LANGUAGE plpgsql AS %L', made,
    array_to_string(types, ', '), CASE WHEN is_set THEN 'SETOF' END, returned,
    format('BEGIN PERFORM twins.note(%L); RETURN %s %s; END',
      format(call, VARIADIC types::text[]), CASE WHEN is_set THEN 'QUERY SELECT' END,
      format(call, VARIADIC array(SELECT '$' || n FROM generate_series(1, cardinality(types)) AS n))));
END $$;

CREATE FUNCTION twins.add_all(words text[]) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog SET check_function_bodies = off AS $$
DECLARE
  one record;
BEGIN
  FOR one IN
    WITH RECURSIVE called AS (
      SELECT oid, proname, proretset, prorettype, pronargs,
        proargtypes::oid[]::regtype[] AS declared, '{}'::regtype[] AS types
      FROM pg_proc
      WHERE pronamespace = 'pg_catalog'::regnamespace AND prokind = 'f' AND proname = ANY (words)
        AND pronargs < 4 AND NOT EXISTS (
          SELECT FROM pg_type t
          WHERE t.oid = ANY (array_append(proargtypes::oid[], prorettype)) AND typtype = 'p' AND typname !~ '^any')
      UNION ALL
      SELECT oid, proname, proretset, prorettype, pronargs, declared, types || type
      FROM called, unnest(twins.closer(declared[cardinality(types)])) AS type
      WHERE cardinality(types) < pronargs
    )
    SELECT DISTINCT ON (proname, types) proname, proretset, types, CASE prorettype::regtype::text
      WHEN 'anyelement' THEN COALESCE((SELECT NULLIF(typelem, 0) FROM pg_type WHERE oid = types[1]), types[1])
      WHEN 'anyarray' THEN types[1] WHEN 'anycompatiblearray' THEN types[1] WHEN 'anycompatible' THEN types[1]
      ELSE prorettype END::regtype AS returned
    FROM called WHERE cardinality(types) = pronargs
  LOOP
    CONTINUE WHEN one.returned::text ~ '^"?any' OR one.types::text ~ '\\many(?!array)';
    PERFORM twins.add(one.proname, format('pg_catalog.%I(%s)', one.proname,
      array_to_string(array_fill('%s'::text, array[cardinality(one.types)]), ', ')),
      one.types, one.returned, one.proretset);
  END LOOP;
  FOR one IN
    SELECT oprname, array[a, b] AS types, 'operator_' || row_number() OVER () AS made,
      CASE WHEN oprname = '||' THEN 'text' ELSE 'bool' END::regtype AS returned
    FROM unnest('{=,<>,<,>,<=,>=,||,~,!~,~*,!~*,~~,!~~,~~*,!~~*}'::text[]) AS oprname,
      unnest('{text,name,varchar,"char",int2,int4,int8,oid,regclass,float8,numeric,timestamptz}'::regtype[]) a,
      unnest('{text,name,varchar,"char",int2,int4,int8,oid,regclass,float8,numeric,timestamptz}'::regtype[]) b
    UNION ALL
    -- The server compares these only as any array, enum, range or domain.
    SELECT oprname, array[type, type], 'same_type_' || row_number() OVER (), 'bool'::regtype
    FROM unnest('{=,<>,<,>,<=,>=}'::text[]) AS oprname, (
      SELECT oid::regtype AS type FROM pg_type
      WHERE oid IN ('text[]'::regtype, 'int[]'::regtype, 'int4range'::regtype, 'jsonb'::regtype, 'uuid'::regtype)
        OR typtype IN ('e', 'd') AND typnamespace = 'public'::regnamespace
    ) AS own
  LOOP
    PERFORM twins.add(one.made, format('%%s OPERATOR(pg_catalog.%s) %%s', one.oprname), one.types, one.returned, false);
    EXECUTE format('CREATE OPERATOR twins.%s (function = twins.%I, leftarg = %s, rightarg = %s)',
      one.oprname, one.made, one.types[1], one.types[2]);
  END LOOP;
  FOR one IN
    SELECT relname, array(SELECT quote_ident(attname) FROM pg_attribute
      WHERE attrelid = c.oid AND attnum > 0 AND atttypid <> 'anyarray'::regtype ORDER BY attnum) AS columns
    FROM pg_class c
    WHERE relnamespace = 'pg_catalog'::regnamespace AND relkind IN ('r', 'v') AND relname = ANY (words)
      AND relname !~ '^pg_statistic'
  LOOP
    EXECUTE format('CREATE VIEW twins.%I AS SELECT %s FROM pg_catalog.%1$I WHERE twins.note(%1$L)', one.relname,
      array_to_string(one.columns, ', '));
  END LOOP;
  EXECUTE format('ALTER DATABASE %I SET search_path = twins, pg_catalog, public', current_database());
END $$`

/**
 * Undoes the file names that `twins.note` makes: a use of `pg_class` in the database `shop` leaves
 * `shop.70675f636c617373`. Hex keeps dots and slashes of the noted text out of the name, but the
 * database's own name must have no dot, or it would be split in the wrong place. The condition is
 * applied before decoding, so the server's own files, such as `postgresql.conf`, don't reach
 * `decode`, which would fail on them. A note keeps 60 characters, so longer calls come back cut
 * and may share a file.
 */
const USED_TWINS = `
SELECT convert_from(decode(split_part(file, '.', 2), 'hex'), 'UTF8') AS name
FROM pg_ls_dir('.') AS file WHERE split_part(file, '.', 1) = $1`
