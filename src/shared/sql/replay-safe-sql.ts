// May a statement run a second time without changing anything? Asked when a connection was lost before
// the answer came. Only what is known to read counts as harmless, since any function may write.

import type { ConnectionEngine } from '../connections/connection-config'
import { READ_HEADS } from './looks-like-write-sql'
import { isSingleSqlStatement } from './split-statements'
import {
  EXECUTED_COMMENT,
  explainAnalyzes,
  explainTarget,
  skeletonKeyword,
  skeletonsToJudge,
} from './sql-skeleton'

/**
 * A false answer means "not known to be harmless", not "it writes". The text may be read in more
 * than one way, and each reading has to pass. With an ordinary backslash, SELECT 'a\', charge(), '
 * calls charge; with an escaping one, the call is just part of a string.
 */
export function isReplaySafeSql(sql: string, engine?: ConnectionEngine): boolean {
  // The check for a single statement is needed because onlyReads looks at the first keyword alone.
  // SELECT 1; DROP TABLE t starts with a read, has none of the words below and calls nothing, so
  // it would pass.
  return isSingleSqlStatement(sql, engine) && skeletonsToJudge(sql, engine).every(onlyReads)
}

/**
 * These count wherever they stand, because a statement that starts as a read can still write or
 * lock further on: SELECT INTO, a DELETE inside WITH, or := which assigns a variable in MySQL. FOR
 * UPDATE is caught by update, so just the share locks are spelled out. Whole words are needed, so
 * a column updated_at does not match. The pattern knows lower case only and relies on the skeleton
 * for that.
 */
const WRITES_OR_LOCKS =
  /\b(?:insert|update|delete|merge|truncate|into|call|next value for|nextval|for (?:key )?share|lock in share mode)\b|:=/

// A function's name with its schema, or a keyword, and the parenthesis behind it if there is one.
const WORD_AND_PARENTHESIS = /([^\s()[\]{},;:+\-*/%<>=!~|&^?@#]+)( ?\()?/g

/**
 * Gives up at the first doubt, since a wrong true could repeat a write, while a wrong false merely
 * means that the statement is not repeated.
 */
function onlyReads(skeleton: string): boolean {
  if (!READ_HEADS.has(skeletonKeyword(skeleton)) || skeleton.includes(EXECUTED_COMMENT))
    return false
  // EXPLAIN ANALYZE really runs its statement. This has to be asked before explainTarget leaves
  // just the explained statement, in which ANALYZE can no longer be seen.
  if (explainAnalyzes(skeleton)) return false
  // From here on the explained statement is judged as if it stood alone, so even a plain EXPLAIN
  // of a DELETE is refused.
  const statement = explainTarget(skeleton)
  // The check of functions below looks at words with a parenthesis behind them and would miss a
  // lock such as FOR UPDATE.
  if (WRITES_OR_LOCKS.test(statement)) return false
  // Words without a parenthesis pass, as they are columns, tables or keywords. In "select
  // public.count(1)" the words are select, public.count with its parenthesis, and 1; the dot does
  // not split a name, so public.count is looked up whole and refused. Keywords such as "in (" look
  // like calls too, which is why the list holds them. A name with a column list, as in "with r(n)
  // as", is taken for an unknown function and refused.
  return [...statement.matchAll(WORD_AND_PARENTHESIS)].every(
    ([, word, parenthesis]) => !parenthesis || isHarmlessFunction(word!),
  )
}

/** Whether it is known to change nothing, and to run none of what it is given. Keywords are harmless too. */
function isHarmlessFunction(name: string): boolean {
  // The prefix is dropped because pg_catalog holds PostgreSQL's built-in functions:
  // pg_catalog.format_type is looked up as format_type. Another schema stays in the name and so
  // finds no match.
  return HARMLESS.has(name.toLowerCase().replace(/^pg_catalog\./, ''))
}

// Functions that answer from the session's past (lastval, last_insert_id, found_rows) are missing on
// purpose: on a new session they would answer something else.
const HARMLESS = new Set(
  [
    'select from where and or not in exists any all some as on using over filter within group by having',
    'order limit offset union except intersect distinct with materialized recursive values table case when',
    'then else between like ilike is join lateral array row window partition interval explain show top',
    // types with a length
    'char character varchar varying text numeric decimal float double bit time timestamp timestamptz',
    'datetime int integer bigint smallint tinyint signed unsigned binary varbinary nullable',
    // aggregates and windows
    'count sum avg min max array_agg string_agg json_agg jsonb_agg json_object_agg jsonb_object_agg',
    'group_concat bool_and bool_or every bit_and bit_or stddev stddev_pop stddev_samp variance var_pop',
    'var_samp corr regr_slope percentile_cont percentile_disc mode median row_number rank dense_rank',
    'percent_rank cume_dist ntile lag lead first_value last_value nth_value grouping total uniq uniqexact',
    'countif sumif avgif argmin argmax quantile quantiles grouparray any_value anylast',
    // values
    'coalesce nullif ifnull isnull if iif nvl greatest least cast convert try_cast typeof pg_typeof',
    'abs ceil ceiling floor round trunc truncate mod power pow sqrt cbrt exp ln log log2 log10 sign pi',
    'sin cos tan asin acos atan atan2 degrees radians random rand div width_bucket gcd lcm',
    'length char_length character_length octet_length bit_length lower upper initcap trim ltrim rtrim btrim',
    'lpad rpad left right substr substring position strpos instr locate replace translate reverse repeat',
    'concat concat_ws split_part format quote_ident quote_literal quote_nullable regexp_replace',
    'regexp_match regexp_matches regexp_split_to_array regexp_split_to_table regexp_like regexp_substr',
    'regexp_instr regexp_count starts_with ascii chr hex unhex md5 sha1 sha2 sha224 sha256 sha384 sha512',
    'encode decode to_hex ascii unistr normalize overlay field elt find_in_set substring_index space',
    'now current_timestamp current_date current_time localtime localtimestamp clock_timestamp',
    'statement_timestamp transaction_timestamp timeofday curdate curtime utc_timestamp sysdate today',
    'date year month day hour minute second week quarter dayofweek dayofyear weekday date_trunc date_part',
    'date_bin extract age to_char to_date to_timestamp to_number make_date make_time make_timestamp',
    'make_interval justify_days justify_hours justify_interval date_add date_sub datediff timestampdiff',
    'timestampadd date_format str_to_date from_unixtime unix_timestamp strftime julianday unixepoch isfinite',
    'todate todatetime tostring toint32 toint64 touint64 tofloat64 tostartofday tostartofhour toyyyymm',
    'gen_random_uuid uuid uuid_generate_v4 generate_series generate_subscripts unnest numbers range',
    'array_length cardinality array_to_string string_to_array array_position array_append array_cat',
    'array_remove array_dims array_lower array_upper',
    'to_json to_jsonb json_build_object jsonb_build_object json_build_array jsonb_build_array json_extract',
    'json_extract_path json_extract_path_text jsonb_extract_path jsonb_extract_path_text json_each',
    'jsonb_each json_each_text jsonb_each_text json_array_elements jsonb_array_elements',
    'json_array_elements_text jsonb_array_elements_text json_array_length jsonb_array_length json_typeof',
    'jsonb_typeof json_object_keys jsonb_object_keys jsonb_set jsonb_pretty jsonb_path_query json_object',
    'json_array json_unquote json_valid json_contains json_length json_keys json_value json_query',
    'to_tsvector to_tsquery plainto_tsquery websearch_to_tsquery ts_rank ts_headline similarity',
    'phraseto_tsquery ts_rank_cd word_similarity strict_word_similarity unaccent soundex levenshtein',
    'metaphone dmetaphone hashtext hashtextextended digest hmac hstore parse_ident num_nulls num_nonnulls',
    'convert_from convert_to to_ascii string_to_table array_replace array_positions xpath xpath_exists',
    'json_object_field json_object_field_text jsonb_object jsonb_exists jsonb_insert jsonb_delete_path',
    'jsonb_path_exists jsonb_path_match jsonb_path_query_array jsonb_path_query_first jsonb_strip_nulls',
    'json_to_record json_to_recordset jsonb_to_record jsonb_to_recordset json_strip_nulls',
    // what the server says about itself and its objects
    'version current_database current_schema current_schemas current_user session_user user database schema',
    'current_setting pg_backend_pid connection_id pg_get_viewdef pg_get_indexdef pg_get_constraintdef',
    'pg_get_functiondef pg_get_triggerdef pg_get_expr pg_get_userbyid pg_get_serial_sequence format_type',
    'obj_description col_description shobj_description to_regclass to_regtype pg_size_pretty',
    'pg_total_relation_size pg_relation_size pg_table_size pg_indexes_size pg_database_size',
    'pg_table_is_visible has_table_privilege has_schema_privilege has_database_privilege',
    'has_column_privilege pg_is_in_recovery pg_postmaster_start_time sqlite_version formatreadablesize',
  ].flatMap((words) => words.split(' ')),
)
