// What the structure view shows of a constraint and of an index, as JSON that the server writes from its
// catalogs: their definitions would have to be parsed.

/** `k` is the constraint's row of pg_constraint. */
export const CONSTRAINT_FACTS = `\
json_build_object(
  'columns', ${namesOf('k.conrelid', 'k.conkey')},
  'target', (SELECT json_build_object('schema', n.nspname, 'table', c.relname,
        'columns', ${namesOf('k.confrelid', 'k.confkey')})
      FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
     WHERE c.oid = k.confrelid))::text`

/** `i` is the index's row of pg_index, `c` that of pg_class. */
export const INDEX_FACTS = `\
json_build_object(
  'method', (SELECT amname FROM pg_am WHERE pg_am.oid = c.relam),
  'unique', i.indisunique,
  'valid', i.indisvalid,
  'columns', ARRAY(SELECT pg_get_indexdef(i.indexrelid, place + 1, true)
        || (ARRAY['', ' DESC NULLS LAST', ' NULLS FIRST', ' DESC'])[1 + (i.indoption[place] & 3)]
      FROM generate_subscripts(i.indoption, 1) place ORDER BY place),
  'condition', pg_get_expr(i.indpred, i.indrelid, true))::text`

function namesOf(table: string, numbers: string): string {
  return `\
ARRAY(SELECT a.attname FROM unnest(${numbers}) WITH ORDINALITY key (number, place)
      JOIN pg_attribute a ON a.attrelid = ${table} AND a.attnum = key.number ORDER BY place)`
}
