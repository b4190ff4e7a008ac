// Which functions does a statement call, and may one of them change something? A SELECT looks harmless
// however much its functions write, and the page cannot see into them. So only well-known ones count as
// harmless, and the user is asked about the rest.

import { onlyComputes } from './only-computes'
import { sqlReading } from './sql-reading'
import { explainAnalyzes, skeletonKeyword, skeletonOf, skeletonsToJudge } from './sql-skeleton'
import type { QuotedNames } from './sql-skeleton'

export function hasSideEffectCall(sql: string, engine?: string | null): boolean {
  return skeletonsOfCalls(sql, engine).some(
    (skeleton) =>
      (engine === 'mysql' && /\bnext value for\b/.test(skeleton)) ||
      callsIn(skeleton).some((name) => SIDE_EFFECT_FN.test(name.replace(/^.*\./, ''))) ||
      (isPostgres(engine) && attributeCalls(skeleton).some((name) => SIDE_EFFECT_FN.test(name))),
  )
}

/**
 * Returns the skeletons in which to look for a function by its name, which may also be quoted. A server
 * may have been told to read backslashes in another way than usual, so a verdict must hold for each.
 */
export function skeletonsOfCalls(
  sql: string,
  engine?: string | null,
  names: QuotedNames = 'unquoted',
): string[] {
  const usual = sqlReading(engine)
  const readings = [usual]
  if (sql.includes('\\')) {
    const others = engine === 'mysql' ? ['', "'"] : isPostgres(engine) ? ["'"] : []
    readings.push(...others.map((backslashes) => ({ ...usual, backslashes })))
  }
  if (usual.carriageReturnEndsComment && /\r(?!\n)/.test(sql)) {
    readings.push({ ...usual, carriageReturnEndsComment: false })
  }
  return readings.map((reading) => skeletonOf(sql, reading, names))
}

/**
 * Whether a PostgreSQL statement calls a function by a name with escapes, such as `U&"\0061bs"(1)`. It may be any
 * function, also where the name looks like a plain one: UESCAPE makes a letter the mark of an escape.
 */
export function callsEscapedName(sql: string): boolean {
  return skeletonsOfCalls(sql, 'postgres', 'hidden').some((skeleton) => ESCAPED_CALL.test(skeleton))
}

/** The string behind UESCAPE can have a prefix, and go on in the next line. */
const ESCAPED_CALL = /\bu&"_" ?(?:uescape ?(?:[a-z&]*'' ?)+)?\(|\. ?u&"_"/

/** PostgreSQL also takes `('ids'::regclass).nextval` for a call; most such names are columns. */
export function attributeCalls(skeleton: string): string[] {
  return [...skeleton.matchAll(/\. ?(?:u& ?)?([a-z_][\w$]*)/g)]
    .map(([, name]) => name!)
    .filter((name) => !NOT_AN_ATTRIBUTE_CALL.test(name))
}

export function isPostgres(engine?: string | null): boolean {
  return (engine ?? 'postgres') === 'postgres'
}

/** `own`: functions of the database that may do anything. They may be called like one of the server's. */
export function hasUnknownCall(
  sql: string,
  engine?: string | null,
  own?: ReadonlySet<string>,
): boolean {
  // The functions of these are part of the program, and none of them writes to a table.
  if (engine === 'sqlite' || engine === 'duckdb') return false
  return skeletonsToJudge(sql, engine).some((skeleton) => {
    if (callsNothing(skeleton, engine)) return false
    const plain = skeleton
      .replace(NAMED_COLUMNS, ' as (')
      .replace(NAMED_TABLE, ') as (')
      .replace(SERVER_OPERATOR, '=')
    return callsIn(plain).some(
      (name) =>
        own?.has(name) || !(SAFE_FN.has(name) || isSpatial(name) || onlyComputes(name, engine)),
    )
  })
}

/**
 * MySQL calls the functions in the WHERE of a SHOW, and MariaDB those of a subquery in the FROM of a statement that is
 * only explained.
 */
function callsNothing(skeleton: string, engine: string | null | undefined): boolean {
  const keyword = skeletonKeyword(skeleton)
  if (keyword === 'show') return engine !== 'mysql' || !/\bwhere\b/.test(skeleton)
  if (keyword !== 'explain' || explainAnalyzes(skeleton)) return false
  return engine !== 'mysql' || !/\( ?(?:select|with|values)\b/.test(skeleton)
}

/** An operator that cannot be anybody else's function: `a OPERATOR(pg_catalog.=) b`. */
const SERVER_OPERATOR = /\boperator ?\( ?pg_catalog ?\. ?[-+*/<>=~!@#%^&|?]+ ?\)/g

/** The columns of a common table expression: `WITH tree (id, parent) AS (SELECT …`. */
const NAMED_COLUMNS =
  /(?:(?<![\w$])[\w$]+|"_") ?\([\w$", ]*\) as (?:(?:not )?materialized )?\((?= ?(?:\(|select|with|values|table)\b)/g

/** The columns of what stands in FROM: `json_to_recordset(…) AS t (id int, name text)`. */
const NAMED_TABLE = /\) as (?:[\w$]+|"_") ?\(/g

const NAME = String.raw`(?:"_"|\x60[^\x60]*\x60|[a-z_\x80-\uffff][\w$\x80-\uffff]*)`
// The parenthesis is optional, so that a long text without any is still read only once.
const CHAIN = new RegExp(String.raw`${NAME}(?: ?\. ?${NAME})*( ?\()?`, 'g')

function callsIn(skeleton: string): string[] {
  const names: string[] = []
  for (const [chain, parenthesis] of skeleton.matchAll(CHAIN)) {
    if (!parenthesis) continue
    const parts = chain
      .slice(0, -parenthesis.length)
      .split('.')
      .map((part) => part.trim().replace(/^`.*`$/, '"_"'))
    const name = parts.at(-1)!
    const schema = parts.at(-2)
    if (schema !== undefined && schema !== 'pg_catalog') names.push(`${schema}.${name}`)
    else if (schema !== undefined || !NOT_A_CALL.has(name)) names.push(name)
  }
  return names
}

function isSpatial(name: string): boolean {
  return name.startsWith('st_') && !name.includes('.')
}

const SIDE_EFFECT_FN = new RegExp(
  `^(?:${[
    'nextval|setval|set_config|setseed',
    'pg_(?:terminate_backend|cancel_backend|reload_conf|rotate_logfile|notify|promote|switch_wal)',
    'pg_(?:stat_statements_reset|start_backup|stop_backup|import_system_collations)',
    '(?:lo_|pg_(?:logical|wal_replay|create|drop|replication|file|backup)_)\\w+',
    '(?:dblink|pg_advisory|pg_try_advisory|pg_stat_reset|query_to_xml)\\w*',
  ].join('|')})$`,
)

// The views of the catalogue, and columns that begin like the functions for large objects.
const NOT_AN_ATTRIBUTE_CALL =
  /^(?:pg_(?:replication_slots|replication_origin_status|file_settings)|lo_(?!(?:unlink|creat|create|import|export|close|get)$)\w*)$/

// SQL words that a parenthesis may follow.
const NOT_A_CALL = wordSet(`
  describe in values exists any all some over filter array row not and or as on using select from where
  group order by having limit offset union intersect except case when then else end between
  like ilike similar to is distinct within lateral table with recursive join left right inner
  outer cross natural full returning set default insert into update delete cast collate at
  window partition rows range groups fetch only tablesample grouping if explain
  rollup cube sets overlaps bernoulli system repeatable
`)

// Aggregates, maths, texts, dates, JSON, text search, catalogue readers, and the types that are written
// with a length.
const SAFE_FN = wordSet(`
  count sum avg min max array_agg string_agg json_agg jsonb_agg json_object_agg
  jsonb_object_agg bool_and bool_or every stddev stddev_pop stddev_samp variance var_pop
  var_samp percentile_cont percentile_disc mode rank dense_rank row_number ntile lag lead
  first_value last_value nth_value cume_dist percent_rank bit_and bit_or xmlagg corr covar_pop
  covar_samp coalesce nullif greatest least abs ceil ceiling floor round trunc sqrt cbrt power
  pow exp ln log log10 mod sign random div sin cos tan asin acos atan atan2 pi degrees radians
  width_bucket lower upper initcap length char_length character_length octet_length bit_length
  substr substring left right trim btrim ltrim rtrim lpad rpad replace translate concat
  concat_ws format position strpos split_part regexp_replace regexp_match regexp_matches
  regexp_split_to_array regexp_split_to_table starts_with reverse repeat md5 sha256 encode
  decode to_char to_number to_date to_timestamp ascii chr quote_ident quote_literal
  quote_nullable overlay unnest string_to_array array_to_string array_length array_upper
  array_lower cardinality array_append array_prepend array_cat array_remove array_position
  array_positions array_dims generate_series generate_subscripts to_tsvector to_tsquery
  plainto_tsquery websearch_to_tsquery ts_rank ts_headline similarity word_similarity now
  current_timestamp current_date current_time localtime localtimestamp clock_timestamp
  statement_timestamp transaction_timestamp timeofday date_trunc date_part extract age
  make_date make_time make_timestamp make_timestamptz make_interval justify_days justify_hours
  justify_interval isfinite timezone json_build_object jsonb_build_object json_build_array
  jsonb_build_array to_json to_jsonb row_to_json json_extract_path jsonb_extract_path
  json_extract_path_text jsonb_extract_path_text jsonb_path_query jsonb_path_query_array
  jsonb_path_exists jsonb_array_elements jsonb_array_elements_text json_array_elements
  json_array_elements_text jsonb_each jsonb_each_text json_each json_each_text
  jsonb_object_keys json_object_keys jsonb_typeof json_typeof jsonb_pretty jsonb_set
  jsonb_insert jsonb_strip_nulls json_strip_nulls json_array_length jsonb_array_length
  jsonb_populate_record jsonb_populate_recordset json_populate_record pg_typeof pg_size_pretty
  pg_relation_size pg_total_relation_size pg_table_size pg_database_size pg_indexes_size
  pg_column_size current_database current_schema current_schemas current_user session_user
  user current_setting version inet_client_addr inet_server_addr pg_backend_pid
  has_table_privilege has_schema_privilege has_column_privilege has_database_privilege
  has_function_privilege has_sequence_privilege has_any_column_privilege obj_description
  col_description pg_get_viewdef pg_get_indexdef pg_get_constraintdef pg_get_expr
  pg_get_userbyid pg_get_functiondef format_type to_regclass to_regtype to_regproc
  pg_table_is_visible pg_is_in_recovery pg_postmaster_start_time pg_current_wal_lsn pg_sleep
  pg_my_temp_schema gen_random_uuid uuid_generate_v4 varchar char character numeric decimal
  timestamp timestamptz time timetz interval bit varbit int integer float double text date
  boolean bigint smallint real json jsonb uuid bytea inet cidr macaddr money point
`)

function wordSet(words: string): ReadonlySet<string> {
  return new Set(words.trim().split(/\s+/))
}
