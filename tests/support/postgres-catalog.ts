// What the catalogs of PostgreSQL say of a relation or a type, without the numbers that change when it is made
// again: to see whether a script really makes the same object.
import type { RunSql } from './sql-engines'

const ownNumbers = [
  ...['oid', 'relfilenode', 'reltype', 'reltoastrelid', 'relpages', 'reltuples', 'relallvisible'],
  ...[
    'relallfrozen',
    'relfrozenxid',
    'relminmxid',
    'relhasindex',
    'relhastriggers',
    'relhassubclass',
    'relacl',
  ],
  ...['attrelid', 'attmissingval', 'atthasmissing', 'attcacheoff', 'attnum', 'attoptions'],
  ...['conrelid', 'contypid', 'conindid', 'confrelid', 'conparentid', 'conbin'],
  ...['seqrelid', 'indexrelid', 'indrelid', 'indexprs', 'indpred', 'indcheckxmin'],
  ...['typrelid', 'typarray', 'rngtypid', 'rngmultitypid', 'typdefaultbin', 'typacl', 'inhrelid'],
]

/** `name` as it stands in SQL. */
export async function catalogOf(run: RunSql, name: string): Promise<unknown> {
  const without = `'{${ownNumbers.join()}}'::text[]`
  const rows = (from: string, extra = `''`) => `
    (SELECT jsonb_agg(to_jsonb(x) - ${without} || jsonb_build_object('extra', ${extra}) ORDER BY ${extra})
       FROM ${from})`
  const [[catalog] = []] = await run(
    `SELECT jsonb_build_object(
       'relation', ${rows('pg_class x WHERE oid = r.oid')},
       'toast', (SELECT reloptions FROM pg_class WHERE oid = r.reltoastrelid),
       'columns', ${rows(
         `pg_attribute x LEFT JOIN pg_attrdef d ON d.adrelid = attrelid AND d.adnum = attnum
          WHERE attrelid = r.oid AND attnum > 0 AND NOT attisdropped`,
         `concat(attname, pg_get_expr(d.adbin, d.adrelid), substring(attoptions::text, 'n_distinct=[^,}]*'))`,
       )},
       'constraints', ${rows(
         `pg_constraint x WHERE r.oid = conrelid AND contype <> 't' OR contypid = ty.oid`,
         `concat(conname, pg_get_constraintdef(oid))`,
       )},
       'parents', ${rows('pg_inherits x WHERE inhrelid = r.oid', 'inhparent::regclass::text')},
       'indexes', ${rows('pg_index x WHERE indrelid = r.oid', 'pg_get_indexdef(indexrelid)')},
       'identity', ${rows(
         `pg_sequence x JOIN pg_depend ON objid = seqrelid AND refobjid = r.oid AND deptype IN ('a', 'i')`,
         'seqrelid::regclass::text',
       )},
       'type', ${rows(`pg_type x WHERE oid = ty.oid AND ty.typtype <> 'c'`, 'typname::text')},
       'range', ${rows('pg_range x WHERE rngtypid = ty.oid', `(to_jsonb(x) ->> 'rngmultitypid')::oid::regtype::text`)})
     FROM (SELECT to_regclass($1) AS relation, to_regtype($1) AS type) named
     LEFT JOIN pg_class r ON r.oid = named.relation
     LEFT JOIN pg_type ty ON ty.oid = named.type`,
    [name],
  )
  return catalog
}
