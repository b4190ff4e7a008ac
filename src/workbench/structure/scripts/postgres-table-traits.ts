// What makes a PostgreSQL table more than its columns and constraints: where it inherits from, how it is stored,
// and what was set on it later. In these pieces of a query, $1 is the quoted name of the table.

import { FOREIGN_SERVER } from './postgres-table-parts'

/** What stands behind the columns in CREATE TABLE; `c` is the row of pg_class. */
export const TABLE_TAIL = `\
concat_ws(E'\\n',
  (SELECT 'INHERITS (' || string_agg(format('%I.%I', n.nspname, parent.relname), ', ' ORDER BY i.inhseqno)
        || ')'
     FROM pg_inherits i
     JOIN pg_class parent ON parent.oid = i.inhparent
     JOIN pg_namespace n ON n.oid = parent.relnamespace
    WHERE i.inhrelid = c.oid AND NOT c.relispartition),
  CASE c.relkind WHEN 'p' THEN 'PARTITION BY ' || pg_get_partkeydef(c.oid) END,
  (SELECT 'USING ' || quote_ident(amname) FROM pg_am
    WHERE oid = c.relam AND amname <> current_setting('default_table_access_method', true)),
  (SELECT 'WITH (' || string_agg(option, ', ') || ')'
     FROM (SELECT unnest(c.reloptions) AS option
           UNION ALL
           SELECT 'toast.' || unnest(reloptions) FROM pg_class WHERE oid = c.reltoastrelid) options),
  CASE c.relkind WHEN 'f' THEN ${FOREIGN_SERVER} END,
  (SELECT 'TABLESPACE ' || quote_ident(spcname) FROM pg_tablespace WHERE oid = c.reltablespace))`

/** Whether a column (`a`) comes with the parent of its table. A partition is written as a table of its own. */
export const IS_INHERITED_COLUMN = `\
(NOT a.attislocal AND NOT (SELECT relispartition FROM pg_class WHERE oid = a.attrelid))`

/** The same for a constraint (`k`). */
export const IS_INHERITED_CONSTRAINT = `\
(NOT k.conislocal AND k.coninhcount > 0
   AND NOT (SELECT relispartition FROM pg_class WHERE oid = k.conrelid))`

/**
 * The definition of an index, without ONLY. With it, the partitions would not get the index, which would then
 * be of no use.
 */
export const INDEX_DEFINITION = `\
replace(pg_get_indexdef(i.indexrelid), format('%I ON ONLY ', c.relname), format('%I ON ', c.relname))`

/** What follows CREATE POLICY … ON …; `p` is the row of pg_policy. */
export const POLICY_DEFINITION = `\
concat_ws(' ',
  CASE WHEN NOT p.polpermissive THEN 'AS RESTRICTIVE' END,
  'FOR ' || CASE p.polcmd WHEN 'r' THEN 'SELECT' WHEN 'a' THEN 'INSERT' WHEN 'w' THEN 'UPDATE'
    WHEN 'd' THEN 'DELETE' ELSE 'ALL' END,
  'TO ' || (SELECT string_agg(CASE role WHEN 0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(role)) END, ', ')
              FROM unnest(p.polroles) role),
  'USING (' || pg_get_expr(p.polqual, p.polrelid) || ')',
  'WITH CHECK (' || pg_get_expr(p.polwithcheck, p.polrelid) || ')')`

/** Position and what follows ALTER TABLE, to be run when the columns and the indexes are there. */
export const ALTERATIONS = `\
a.attnum, format('ALTER COLUMN %I %s', a.attname, change)
  FROM pg_attribute a
  JOIN pg_type t ON t.oid = a.atttypid
  LEFT JOIN pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum
  LEFT JOIN LATERAL (
    SELECT bool_or(p.attnotnull) AS isnotnull, min(pg_get_expr(pd.adbin, pd.adrelid)) AS value
      FROM pg_inherits i
      JOIN pg_attribute p ON p.attrelid = i.inhparent AND p.attname = a.attname
      LEFT JOIN pg_attrdef pd ON pd.adrelid = p.attrelid AND pd.adnum = p.attnum
     WHERE i.inhrelid = a.attrelid AND ${IS_INHERITED_COLUMN}) parent ON true
 CROSS JOIN LATERAL (VALUES
   (CASE WHEN parent.isnotnull IS NULL OR pg_get_expr(d.adbin, d.adrelid) IS NOT DISTINCT FROM parent.value
      THEN NULL ELSE COALESCE('SET DEFAULT ' || pg_get_expr(d.adbin, d.adrelid), 'DROP DEFAULT') END),
   (CASE WHEN a.attnotnull AND NOT parent.isnotnull THEN 'SET NOT NULL' END),
   (CASE WHEN a.attstorage <> t.typstorage THEN 'SET STORAGE ' || CASE a.attstorage
      WHEN 'p' THEN 'PLAIN' WHEN 'e' THEN 'EXTERNAL' WHEN 'm' THEN 'MAIN' ELSE 'EXTENDED' END END),
   (CASE to_jsonb(a) ->> 'attcompression'
      WHEN 'p' THEN 'SET COMPRESSION pglz' WHEN 'l' THEN 'SET COMPRESSION lz4' END),
   (CASE WHEN (to_jsonb(a) ->> 'attstattarget')::int >= 0
      THEN 'SET STATISTICS ' || (to_jsonb(a) ->> 'attstattarget') END),
   -- The others are the server's own.
   ((SELECT 'SET (' || string_agg(option, ', ') || ')' FROM unnest(a.attoptions) option
      WHERE option LIKE 'n\\_distinct%'))) changes (change)
 WHERE a.attrelid = $1::regclass AND a.attnum > 0 AND NOT a.attisdropped AND change IS NOT NULL
UNION ALL
SELECT 10000, CASE c.relreplident WHEN 'f' THEN 'REPLICA IDENTITY FULL' ELSE 'REPLICA IDENTITY NOTHING' END
  FROM pg_class c
 WHERE c.oid = $1::regclass AND c.relkind IN ('r', 'p') AND c.relreplident IN ('f', 'n')
UNION ALL
SELECT 10000, format('OF %I.%I', n.nspname, t.typname)
  FROM pg_class c
  JOIN pg_type t ON t.oid = c.reloftype
  JOIN pg_namespace n ON n.oid = t.typnamespace
 WHERE c.oid = $1::regclass
UNION ALL
SELECT 10000, format(change, x.relname)
  FROM pg_index i
  JOIN pg_class x ON x.oid = i.indexrelid
 CROSS JOIN LATERAL (VALUES
   (CASE WHEN i.indisreplident THEN 'REPLICA IDENTITY USING INDEX %I' END),
   (CASE WHEN i.indisclustered THEN 'CLUSTER ON %I' END)) changes (change)
 WHERE i.indrelid = $1::regclass AND change IS NOT NULL`
