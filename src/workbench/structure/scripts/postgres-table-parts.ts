// What every script of a PostgreSQL table reads from the catalogs in the same way. In these pieces of a
// query, $1 is the quoted name of the table.

import { SEQUENCE_OPTIONS } from './postgres-sequence-options'

const OPTIONS = (list: string) => `\
(SELECT 'OPTIONS (' || string_agg(quote_ident(option_name) || ' ' || quote_literal(option_value), ', ')
      || ')' FROM pg_options_to_table(${list}))`

/** `a` is the column's row of pg_attribute. */
export const COLUMN_TYPE = `\
concat_ws(' ', format_type(a.atttypid, a.atttypmod), ${OPTIONS('a.attfdwoptions')})`

/** Where the rows of a foreign table are; `c` is its row of pg_class. */
export const FOREIGN_SERVER = `\
(SELECT concat_ws(' ', 'SERVER ' || quote_ident(s.srvname), ${OPTIONS('f.ftoptions')})
   FROM pg_foreign_table f JOIN pg_foreign_server s ON s.oid = f.ftserver
  WHERE f.ftrelid = c.oid)`

/** `k` is a row of pg_constraint, which also holds triggers, NOT NULL and the copies of a key for partitions. */
export const IS_OWN_CONSTRAINT = `\
k.contype IN ('p', 'u', 'c', 'x', 'f')
   AND NOT EXISTS (SELECT FROM pg_constraint whole
     WHERE whole.oid = (to_jsonb(k) ->> 'conparentid')::oid AND whole.conrelid = k.conrelid)`

/**
 * From PostgreSQL 18 on, NOT NULL is a constraint as well. Most are as the column's NOT NULL makes them; these
 * have a name of their own, do not hold for the rows that were there, or not for child tables.
 */
export const IS_SPECIAL_NOT_NULL = `\
(k.contype = 'n' AND k.conislocal AND (NOT k.convalidated OR k.connoinherit OR k.conname <> (
   SELECT t.relname || '_' || c.attname || '_not_null' FROM pg_class t JOIN pg_attribute c ON c.attrelid = t.oid
    WHERE t.oid = k.conrelid AND c.attnum = k.conkey[1])))`

/** The sequences of serial columns, which go with the table: position, statement, name, column. */
export const OWNED_SEQUENCES = `\
a.attnum,
       concat_ws(' ', format('CREATE SEQUENCE IF NOT EXISTS %I.%I AS %s', n.nspname, c.relname,
         format_type(s.seqtypid, NULL)), NULLIF(${SEQUENCE_OPTIONS}, '')),
       format('%I.%I', n.nspname, c.relname), a.attname
  FROM pg_depend o
  JOIN pg_class c ON c.oid = o.objid AND c.relkind = 'S'
  JOIN pg_namespace n ON n.oid = c.relnamespace
  JOIN pg_sequence s ON s.seqrelid = c.oid
  JOIN pg_attribute a ON a.attrelid = o.refobjid AND a.attnum = o.refobjsubid
 WHERE o.classid = 'pg_class'::regclass AND o.refclassid = 'pg_class'::regclass
   AND o.refobjid = $1::regclass AND o.deptype = 'a'`
