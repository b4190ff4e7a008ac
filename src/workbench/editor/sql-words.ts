// The words of each engine's SQL: what the editor colours, and what it offers while one types.

import type { SqlEngine } from '../../shared/engines/engine-caps'

/**
 * What one engine knows, in three lists. The grammar colours keywords and types with the same
 * token and does not read the functions. A function name is therefore an identifier to it, unless
 * the name is a keyword too, as `left` and `replace` are.
 */
export interface SqlWords {
  readonly keywords: readonly string[] // coloured, and offered in upper case
  /**
   * Kept in the case they are written in here, as ClickHouse's `DateTime64`. The grammar makes its
   * own lower-case copy and ignores case, so `datetime64` is coloured as well.
   */
  readonly types: readonly string[]
  /** With their parameters, as `round(value, digits)`. */
  readonly functions: readonly string[]
}

// Words that often name a column or a table (name, type, status, date) are left out of the keywords: a
// coloured column is worse than a plain keyword.
const common: SqlWords = {
  keywords: list(`
    add all alter analyze and any as asc begin between by cascade case check collate column commit
    constraint create cross current_date current_time current_timestamp database default delete desc
    distinct drop each else end escape except exists explain false fetch first following for foreign
    from full function grant group having if in index inner insert intersect into is join key last
    lateral left like limit materialized natural not null nulls offset on only or order outer over
    partition preceding primary procedure range recursive references release rename replace restrict
    returning revoke right rollback row rows savepoint schema select sequence set table temporary
    then to transaction trigger true truncate unbounded union unique update using values view when
    where window with
  `),
  types: list(`
    bigint boolean char decimal double float integer int numeric real smallint text time timestamp
    varchar
  `),
  functions: signatures(`
    abs(number) | avg(expression) | ceil(number) | coalesce(value, …) | concat(value, …) | count(*)
    dense_rank() | exp(number) | first_value(value) | floor(number) | lag(value, offset, default)
    last_value(value) | lead(value, offset, default) | length(text) | lower(text) | ltrim(text)
    max(expression) | min(expression) | mod(number, divisor) | nth_value(value, n) | ntile(buckets)
    nullif(value, other) | percent_rank() | rank() | replace(text, from, to) | round(number, digits)
    row_number() | rtrim(text) | sign(number) | sqrt(number) | substr(text, start, length)
    sum(expression) | trim(text) | upper(text)
  `),
}

/**
 * Words that PostgreSQL and DuckDB share, added to the common ones for these two engines alone. A
 * word put here is coloured in both, so one that only a single engine knows belongs in `own`.
 * SQLite gets nothing from this list, which is why it has `filter`, `glob` or `vacuum` among its
 * own words.
 */
const postgresLike: SqlWords = {
  keywords: list(`
    array concurrently conflict copy cube do enum extension filter generated grouping identity ilike
    including inherits instead interval isnull language lock merge matched notnull nothing ordinality
    overlaps perform policy pragma reindex returns rollup setof sets show similar some symmetric
    tablesample temp type unlogged vacuum volatile within
  `),
  types: list(`
    bit bytea date interval json uuid timestamptz timetz
  `),
  functions: signatures(`
    age(timestamp, timestamp) | array_agg(expression) | array_length(array, dimension)
    array_to_string(array, delimiter) | bool_and(expression) | bool_or(expression)
    char_length(text) | concat_ws(separator, value, …) | current_schema() | date_part(field, source)
    date_trunc(field, source) | extract(field FROM source) | generate_series(start, stop, step)
    greatest(value, …) | least(value, …) | left(text, n) | lpad(text, length, fill) | md5(text)
    now() | position(part IN text) | power(base, exponent) | random()
    regexp_matches(text, pattern, flags) | regexp_replace(text, pattern, replacement, flags)
    repeat(text, n) | reverse(text) | right(text, n) | rpad(text, length, fill)
    split_part(text, delimiter, n) | starts_with(text, prefix) | stddev(expression)
    string_agg(expression, delimiter) | strpos(text, part) | to_timestamp(seconds)
    trunc(number, digits) | unnest(array) | variance(expression)
  `),
}

/**
 * What each engine adds to the shared lists. The Record type asks for an entry for each SqlEngine,
 * so a new engine does not compile until its words are here. A word may repeat one from a shared
 * list or stand twice in its own, as `duplicate` does for MySQL, since merging keeps it once. The
 * same word may also be a keyword in one engine and a type in another: `interval` is a keyword for
 * MySQL and a type for PostgreSQL.
 */
const own: Record<SqlEngine, SqlWords> = {
  postgres: {
    keywords: list(`
      analyse authorization call checkpoint cluster comment costs deferrable deferred discard domain
      exclude execute foreach immutable initially leakproof listen login notify owned owner parallel
      password plpgsql prepare prepared privileges raise refresh replica reset role rule security
      server session skip stable storage strict tablespace unlisten user validate valid verbose
      deallocate definer elsif exception exit invoker locked loop nowait return while declare
    `),
    types: list(`
      bigserial box cidr citext daterange hstore inet int4range int8range jsonb macaddr money
      numrange point polygon regclass serial smallserial tsquery tsrange tstzrange tsvector xml
    `),
    functions: signatures(`
      array_append(array, element) | array_cat(array, array) | array_position(array, element)
      array_remove(array, element) | cardinality(array) | clock_timestamp() | convert_from(bytes, encoding)
      currval(sequence) | encode(bytes, format) | decode(text, format) | format(pattern, value, …)
      gen_random_uuid() | initcap(text) | json_agg(expression) | json_build_object(key, value, …)
      jsonb_agg(expression) | jsonb_array_elements(json) | jsonb_array_elements_text(json)
      jsonb_build_array(value, …) | jsonb_build_object(key, value, …) | jsonb_each(json)
      jsonb_each_text(json) | jsonb_extract_path_text(json, path, …) | jsonb_object_agg(key, value)
      jsonb_object_keys(json) | jsonb_path_query(json, path) | jsonb_pretty(json)
      jsonb_set(json, path, value, create) | jsonb_strip_nulls(json) | jsonb_typeof(json)
      make_date(year, month, day) | make_interval(years, months, weeks, days, hours, mins, secs)
      nextval(sequence) | octet_length(value) | percentile_cont(fraction) | percentile_disc(fraction)
      pg_cancel_backend(pid) | pg_get_viewdef(view, pretty) | pg_relation_size(relation)
      pg_size_pretty(bytes) | pg_sleep(seconds) | pg_table_size(relation) | pg_terminate_backend(pid)
      pg_total_relation_size(relation) | plainto_tsquery(config, text) | quote_ident(text)
      quote_literal(text) | row_to_json(record) | set_config(name, value, is_local)
      setval(sequence, value) | statement_timestamp() | string_to_array(text, delimiter)
      to_char(value, format) | to_date(text, format) | to_json(value) | to_jsonb(value)
      to_number(text, format) | to_tsquery(config, text) | to_tsvector(config, text)
      translate(text, from, to) | ts_rank(vector, query) | version() | width_bucket(value, low, high, n)
    `),
  },
  duckdb: {
    keywords: list(`
      anti asof attach checkpoint columns describe detach exclude glob install load macro pivot
      positional qualify sample semi struct summarize try_cast unpivot use
    `),
    types: list(`
      blob hugeint list map struct tinyint ubigint uhugeint uinteger usmallint utinyint union
    `),
    functions: signatures(`
      any_value(expression) | approx_count_distinct(expression) | arg_max(value, by) | arg_min(value, by)
      date_add(date, interval) | date_diff(part, start, end) | epoch(timestamp) | epoch_ms(timestamp)
      histogram(expression) | json_extract(json, path) | json_extract_string(json, path)
      list(expression) | list_aggregate(list, name) | list_contains(list, element)
      list_distinct(list) | list_filter(list, lambda) | list_sort(list) | list_transform(list, lambda)
      median(expression) | mode(expression) | quantile_cont(expression, fraction)
      read_csv(path) | read_json(path) | read_parquet(path) | regexp_extract(text, pattern, group)
      strftime(timestamp, format) | string_split(text, separator) | strptime(text, format)
      struct_pack(name := value) | today() | typeof(value) | uuid()
    `),
  },
  mysql: {
    keywords: list(`
      auto_increment binary call change character charset comment databases declare delimiter describe
      div duplicate engine escaped enclosed fields force fulltext handler high_priority ignore infile
      interval iterate leave lines load local lock loop low_priority modify optimize outfile prepare
      processlist regexp repeat return returns rlike rollup show signal spatial sql_calc_found_rows
      starting straight_join tables terminated unlock until use variables while xor zerofill execute
      dual duplicate kill
    `),
    types: list(`
      bit blob date datetime enum json longblob longtext mediumblob mediumint mediumtext tinyblob
      tinyint tinytext unsigned varbinary year
    `),
    functions: signatures(`
      adddate(date, interval) | char_length(text) | concat_ws(separator, value, …) | connection_id()
      convert(value, type) | convert_tz(datetime, from, to) | curdate() | curtime() | database()
      date_add(date, INTERVAL n unit) | date_format(date, format) | date_sub(date, INTERVAL n unit)
      date(expression) | datediff(date, date) | day(date) | dayname(date) | dayofweek(date)
      extract(unit FROM date) | field(value, option, …) | find_in_set(text, list)
      format(number, decimals) | from_unixtime(seconds, format) | greatest(value, …)
      group_concat(expression SEPARATOR ',') | hex(value) | hour(time) | if(condition, then, else)
      ifnull(value, fallback) | instr(text, part) | json_array(value, …) | json_arrayagg(expression)
      json_contains(json, candidate, path) | json_extract(json, path) | json_object(key, value, …)
      json_objectagg(key, value) | json_set(json, path, value) | json_unquote(json)
      last_day(date) | last_insert_id() | least(value, …) | left(text, n) | locate(part, text)
      lpad(text, length, fill) | md5(text) | minute(time) | month(date) | monthname(date) | now()
      power(base, exponent) | quarter(date) | rand() | regexp_replace(text, pattern, replacement)
      reverse(text) | right(text, n) | rpad(text, length, fill) | second(time) | sha2(text, bits)
      sleep(seconds) | str_to_date(text, format) | substring_index(text, delimiter, count)
      timestampdiff(unit, start, end) | truncate(number, digits) | unhex(text)
      unix_timestamp(date) | utc_timestamp() | uuid() | version() | week(date) | year(date)
    `),
  },
  sqlite: {
    keywords: list(`
      abort attach autoincrement conflict detach fail filter generated glob ignore indexed instead
      isnull match notnull nothing pragma raise regexp reindex strict temp vacuum virtual without
      immediate exclusive deferred
    `),
    types: list('blob date datetime'),
    functions: signatures(`
      changes() | char(code, …) | date(time, modifier, …) | datetime(time, modifier, …)
      format(pattern, value, …) | glob(pattern, text) | group_concat(expression, separator)
      hex(value) | ifnull(value, fallback) | iif(condition, then, else) | instr(text, part)
      json(text) | json_array(value, …) | json_each(json, path) | json_extract(json, path)
      json_group_array(expression) | json_group_object(name, value) | json_object(name, value, …)
      json_set(json, path, value) | julianday(time, modifier, …) | last_insert_rowid()
      printf(pattern, value, …) | quote(value) | random() | sqlite_version()
      strftime(format, time, modifier, …) | time(time, modifier, …) | total(expression)
      typeof(value) | unicode(text) | unixepoch(time, modifier, …)
    `),
  },
  clickhouse: {
    keywords: list(`
      anti any array asof attach cluster codec detach dictionary engine final format global ilike
      interval kill mutation optimize populate prewhere projection sample semi settings show system
      totals ttl use watch
    `),
    types: list(`
      Array Bool Date Date32 DateTime DateTime64 Decimal Enum8 Enum16 FixedString Float32 Float64
      Int8 Int16 Int32 Int64 Int128 Int256 IPv4 IPv6 LowCardinality Map Nullable String Tuple UInt8
      UInt16 UInt32 UInt64 UInt128 UInt256 UUID
    `),
    functions: signatures(`
      any(expression) | anyLast(expression) | argMax(value, by) | argMin(value, by)
      arrayFilter(lambda, array) | arrayJoin(array) | arrayMap(lambda, array)
      arrayStringConcat(array, separator) | countIf(condition) | dateDiff(unit, start, end)
      dictGet(dictionary, attribute, key) | extract(text, pattern) | formatDateTime(time, format)
      formatReadableSize(bytes) | groupArray(expression) | groupUniqArray(expression) | has(array, element)
      if(condition, then, else) | ifNull(value, fallback) | JSONExtractInt(json, key)
      JSONExtractString(json, key) | match(text, pattern) | multiIf(condition, then, …, else)
      now() | parseDateTimeBestEffort(text) | quantile(level)(expression) | splitByChar(separator, text)
      sumIf(expression, condition) | toDate(value) | toDateTime(value) | today() | toFloat64(value)
      toInt64(value) | toStartOfDay(time) | toStartOfHour(time) | toStartOfInterval(time, interval)
      toStartOfMonth(time) | toStartOfWeek(time) | toString(value) | toTypeName(value)
      toUInt64(value) | toYYYYMM(date) | topK(n)(expression) | uniq(expression)
      uniqExact(expression) | yesterday()
    `),
  },
}

/**
 * Finished lists by engine, with at most one entry for each. They are built when an engine is
 * first asked for and never dropped, which is enough because the source lists above are constants.
 */
const merged = new Map<SqlEngine, SqlWords>()

/**
 * Joins the shared and own lists of an engine on the first call and gives back the same object on
 * later ones. Callers share its arrays, so they must copy before they sort or add, as the grammar
 * does when it spreads them into `words`. A change made in place would show up for the other users
 * of that engine.
 */
export function sqlWords(engine: SqlEngine): SqlWords {
  const known = merged.get(engine)
  if (known) return known
  // DuckDB takes the PostgreSQL-like words but not the ones in `own.postgres`, such as `plpgsql`
  // or `jsonb`. MySQL, SQLite and ClickHouse start from the common words alone.
  const isLikePostgres = engine === 'postgres' || engine === 'duckdb'
  // From the general to the particular: DuckDB reads common, postgresLike, then its own, while
  // MySQL reads common and its own. This is also the order of the merged lists, as a Set keeps its
  // values in the order they were first added.
  const sources = [common, ...(isLikePostgres ? [postgresLike] : []), own[engine]]
  // Each Set drops repeats by exact text and keeps the first. ClickHouse lists `any`, which is
  // common too, so it stays once, at its common place. Case counts: the common `decimal` and
  // ClickHouse's `Decimal` are two entries. Functions are compared as whole signatures, so
  // `round(number)` would stand beside `round(number, digits)` and not replace it.
  const words = {
    keywords: [...new Set(sources.flatMap(({ keywords }) => keywords))],
    types: [...new Set(sources.flatMap(({ types }) => types))],
    functions: [...new Set(sources.flatMap(({ functions }) => functions))],
  }
  // Stored only once the three lists are complete, so a later call finds either a finished entry
  // or none.
  merged.set(engine, words)
  return words
}

/**
 * Turns a block of words into an array. A run of spaces and line breaks counts as one separator,
 * so the blocks above can be wrapped and indented freely. No entry can contain a space: a type of
 * two words would become two entries.
 */
function list(words: string): string[] {
  // The trim comes first because the blocks begin and end with a line break. Splitting those as
  // well would add an empty word at both ends. `list('blob date datetime')` gives three entries.
  return words.trim().split(/\s+/)
}

/**
 * Turns a block of signatures into an array. Spaces cannot separate here, as they occur inside a
 * signature such as `extract(field FROM source)`, so a bar or a line break does. A signature must
 * therefore stay on one line and contain no bar.
 */
function signatures(text: string): string[] {
  // In `count(*)`, a line break, then `dense_rank() | exp(number)`, the split gives three parts
  // and the inner trim takes off the indentation and the blanks around the bar. A line must not
  // also end with a bar: bar and line break would each split, and leave an empty signature between
  // them. The outer trim does the same for the line breaks at both ends of the block.
  return text
    .trim()
    .split(/[|\n]/)
    .map((signature) => signature.trim())
}
