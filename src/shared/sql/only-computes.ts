// Is this one of the engine's own functions that compute or read, and change nothing? On these engines, nobody's
// function can take the place of one. PostgreSQL's are listed with those that all engines share.

export function onlyComputes(name: string, engine?: string | null): boolean {
  return FUNCTIONS[engine ?? '']?.test(name) ?? false
}

const FUNCTIONS: Readonly<Record<string, RegExp>> = {
  mysql: anyOf(`
    database schema connection_id found_rows row_count last_insert_id ifnull isnull group_concat any_value
    date_format str_to_date date_add date_sub adddate subdate datediff timediff timestampdiff timestampadd
    curdate curtime sysdate utc_date utc_time utc_timestamp unix_timestamp from_unixtime last_day year quarter
    month monthname week weekofyear day dayname dayofmonth dayofweek dayofyear hour minute second microsecond
    sec_to_time time_to_sec to_days from_days makedate maketime convert convert_tz binary hex unhex bin oct conv
    locate instr find_in_set field elt mid ucase lcase space strcmp substring_index regexp_like regexp_instr
    regexp_substr truncate rand crc32 sha1 sha2 uuid inet_aton inet_ntoa std json_extract json_unquote
    json_value json_object json_array json_arrayagg json_objectagg json_contains json_contains_path json_keys
    json_length json_type json_valid json_table json_search`),
  clickhouse: anyOf(`
    numbers zeros uniq uniqexact uniqcombined uniqhll12 countif sumif avgif minif maxif uniqif any anylast
    argmin argmax quantile quantiles quantileexact median topk grouparray groupuniqarray sumstate summerge
    countmerge uniqmerge touint* toint* tofloat* todecimal* todate* tostring* tostartof* toyear tomonth
    toquarter toweek toisoweek todayofweek todayofmonth todayofyear tohour tominute tosecond tomonday toyyyymm*
    tounixtimestamp* totypename totimezone tointerval* formatdatetime datediff dateadd datesub adddays
    addmonths addhours addminutes subtractdays subtractmonths subtracthours today yesterday now64 multiif
    ifnull assumenotnull isnull isnotnull isnan empty notempty has hasany hasall indexof arrayjoin arraymap
    arrayfilter arraysort arrayreversesort arraydistinct arraysum arrayconcat arrayexists arrayelement
    arraystringconcat splitbychar splitbystring extractall match position* countsubstrings lowerutf8 upperutf8
    replaceall replaceone replaceregexpall replaceregexpone jsonextract* simplejsonextract* visitparam* map
    mapkeys mapvalues tuple tupleelement cityhash64 siphash64 xxhash64 formatreadable* bar rounddown
    currentdatabase hostname uptime runningdifference neighbor`),
  duckdb: anyOf(`
    exclude columns read_csv* read_parquet read_json* read_ndjson* parquet_scan parquet_metadata parquet_schema
    duckdb_* table_info pragma_table_info storage_info glob sniff_csv range strftime strptime date_diff datediff
    date_add date_sub dayname monthname year quarter month week day hour minute second epoch epoch_ms
    struct_pack struct_extract list_* list array_* map map_keys map_values any_value arg_min arg_max median
    quantile_cont quantile_disc approx_count_distinct first last ifnull instr contains prefix suffix
    string_split regexp_extract regexp_extract_all regexp_full_match json_extract* hash typeof try_cast`),
}

/** A star stands for any ending. */
function anyOf(names: string): RegExp {
  return new RegExp(`^(?:${names.trim().split(/\s+/).join('|').replaceAll('*', '\\w*')})$`)
}
