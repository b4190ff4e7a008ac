// Is this one of the engine's own functions that compute or read, and change nothing? Those that all engines share are
// listed with their calls. A test asks PostgreSQL what it says about its own and those of its extensions. A star only
// stands where nobody names functions of their own like that.

export function onlyComputes(name: string, engine?: string | null): boolean {
  // A missing engine is judged by the list for postgres, but an engine without a list gets false
  // for every name. So gcd is true with no engine given and false for sqlite. False only means
  // that the name isn't known here, not that the function changes something. The patterns heed
  // case, so the name must come in lower case, and since the whole name must match, it must come
  // without a schema or quotes.
  return FUNCTIONS[engine ?? 'postgres']?.test(name) ?? false
}

/**
 * The keys are engine names, and each pattern is built once, when the module loads. Add a name
 * only if no call of it can change anything, and look at its neighbours first: currval is listed
 * but nextval is not, because that one advances the sequence, and txid_current_if_assigned is
 * listed but txid_current is not, because that one may assign an id. A star needs a stem narrow
 * enough for all that it lets in: pg_stat_get_* leaves out pg_stat_reset, while a bare pg_* would
 * also take in pg_terminate_backend.
 */
const FUNCTIONS: Readonly<Record<string, RegExp>> = {
  postgres: anyOf(`
    acosd asind atand atan2d cosd sind tand cot cotd sinh cosh tanh asinh acosh atanh erf erfc factorial gcd lcm scale
    min_scale trim_scale random_normal any_value regr_avgx regr_avgy regr_count regr_intercept regr_r2 regr_slope
    regr_sxx regr_sxy regr_syy range_agg range_intersect_agg json_agg_strict jsonb_agg_strict json_object_agg_strict
    json_object_agg_unique json_object_agg_unique_strict jsonb_object_agg_strict jsonb_object_agg_unique
    jsonb_object_agg_unique_strict to_ascii to_hex to_oct to_bin casefold normalize unistr parse_ident regexp_count
    regexp_instr regexp_like regexp_substr string_to_table convert convert_from convert_to sha224 sha384 sha512 crc32
    crc32c get_bit get_byte set_bit set_byte bit_count date_bin date_add date_subtract array_fill array_ndims
    array_replace array_reverse array_sort array_sample array_shuffle array_to_json trim_array enum_first enum_last
    enum_range num_nulls num_nonnulls int4range int8range numrange daterange tsrange tstzrange int4multirange
    int8multirange nummultirange datemultirange tsmultirange tstzmultirange multirange range_merge isempty lower_inc
    lower_inf upper_inc upper_inf json_object jsonb_object json_to_record json_to_recordset json_to_tsvector
    jsonb_to_record jsonb_to_recordset jsonb_to_tsvector jsonb_path_match jsonb_path_query_first jsonb_path_exists_tz
    jsonb_path_match_tz jsonb_path_query_tz jsonb_path_query_array_tz jsonb_path_query_first_tz
    json_populate_recordset jsonb_populate_record_valid jsonb_set_lax phraseto_tsquery tsquery_phrase querytree
    numnode setweight strip ts_rank_cd ts_debug ts_delete ts_filter ts_lexize ts_parse ts_token_type tsvector_to_array
    array_to_tsvector get_current_ts_config abbrev broadcast family host hostmask inet_merge inet_same_family masklen
    netmask network set_masklen inet_client_port inet_server_port area center diameter height width radius npoints box
    circle line lseg path polygon isclosed isopen xml xmlelement xmlattributes xmlforest xmlcomment xmltext xmlexists
    xmlparse xmlserialize xmlconcat xmlroot xmlpi xmltable xml_is_well_formed xml_is_well_formed_document
    xml_is_well_formed_content xpath xpath_exists uuidv4 uuidv7 uuid_extract_timestamp uuid_extract_version currval
    current_query row_security_active aclexplode acldefault makeaclitem has_*_privilege pg_has_role shobj_description
    pg_*_is_visible to_regcollation to_regnamespace to_regoper to_regoperator to_regprocedure to_regrole to_regtypemod
    pg_get_* pg_stat_get_* pg_describe_object pg_identify_object* pg_index*_has_property pg_options_to_table
    pg_basetype pg_collation_for pg_column_* pg_relation_* pg_filenode_relation pg_partition_* pg_sequence_*
    pg_size_bytes pg_tablespace_* pg_input_* pg_client_encoding pg_encoding_to_char pg_char_to_encoding
    pg_settings_get_flags pg_show_all_settings pg_timezone_* pg_conf_load_time pg_config pg_control_* pg_jit_available
    pg_blocking_pids pg_safe_snapshot_blocking_pids pg_lock_status pg_trigger_depth pg_listening_channels
    pg_notification_queue_usage pg_is_other_temp_schema pg_available_extension* pg_extension_update_paths
    pg_current_wal_* pg_last_wal_* pg_last_xact_replay_timestamp pg_wal_lsn_diff pg_walfile_name*
    pg_split_walfile_name pg_is_wal_replay_paused pg_current_snapshot pg_snapshot_* pg_visible_in_snapshot
    pg_current_xact_id_if_assigned pg_xact_* txid_current_if_assigned txid_current_snapshot txid_snapshot_*
    txid_status txid_visible_in_snapshot mxid_age strict_word_similarity show_trgm show_limit unaccent soundex
    difference levenshtein levenshtein_less_equal metaphone dmetaphone dmetaphone_alt daitch_mokotoff digest hmac
    crypt gen_salt gen_random_bytes pgp_sym_encrypt pgp_sym_encrypt_bytea pgp_sym_decrypt pgp_sym_decrypt_bytea
    uuid_generate_v1 uuid_generate_v1mc uuid_generate_v3 uuid_generate_v5 uuid_nil uuid_ns_dns uuid_ns_url hstore
    hstore_to_json hstore_to_jsonb hstore_to_array akeys avals skeys svals nlevel subltree subpath lca text2ltree
    ltree2text earth earth_box earth_distance ll_to_earth latitude longitude pgstattuple pgstattuple_approx
    pgstatindex pgrowlocks`),
  mysql: anyOf(`
    addtime add_months adddate aes_decrypt aes_encrypt any_value bin bin_to_uuid binary bit_count bit_xor coercibility
    collation column_json column_get column_list compress connection_id conv convert convert_tz cot crc32 curdate curtime
    database date_add date_format date_sub datediff day dayname dayofmonth dayofweek dayofyear elt export_set extractvalue
    field find_in_set format_bytes format_pico_time found_rows from_base64 from_days from_unixtime get_format group_concat
    grouping hex hour ifnull inet6_aton inet6_ntoa inet_aton inet_ntoa instr is_ipv4 is_ipv4_compat is_ipv4_mapped
    is_ipv6 is_uuid isnull json_array json_array_append json_array_insert json_arrayagg json_compact json_contains
    json_contains_path json_depth json_detailed json_equals json_exists json_extract json_insert json_keys json_length
    json_loose json_merge json_merge_patch json_merge_preserve json_normalize json_object json_objectagg json_overlaps
    json_pretty json_query json_quote json_remove json_replace json_schema_valid json_search json_set json_storage_size
    json_table json_type json_unquote json_valid json_value last_day last_insert_id lcase locate log2 make_set makedate
    maketime median microsecond mid minute month monthname name_const natural_sort_key nvl nvl2 oct ord period_add
    period_diff quarter quote rand random_bytes regexp_instr regexp_like regexp_substr row_count schema sec_to_time second
    sformat sha sha1 sha2 signed soundex space std str_to_date strcmp subdate substring_index subtime sysdate system_user
    time_format time_to_sec timediff timestampadd timestampdiff to_base64 to_days to_seconds truncate ucase uncompress
    uncompressed_length unhex unix_timestamp unsigned updatexml utc_date utc_time utc_timestamp uuid uuid_short
    uuid_to_bin variance week weekday weekofyear weight_string year yearweek
    match against index key columns point linestring polygon geometrycollection mbrcontains mbrwithin mbrintersects`),
  // Its users' functions are expressions of these. Only who runs the server can add others.
  clickhouse: anyOf(`
    numbers zeros values generaterandom merge view uniq* countif sumif avgif minif maxif countdistinct any any_value
    anylast anyheavy argmin argmax quantile* median* topk* group* sumstate summerge countmerge summap* sumcount sumkahan
    stddev* var* corr* covar* entropy skew* kurt* simplelinearregression deltasum* exponentialmovingaverage sparkbar
    maxintersections* retention sequence* windowfunnel rank* laginframe leadinframe toint* touint* tofloat* todecimal*
    todate* totime* tostring* tostartof* tolast* tomon* toquarter toweek toisoweek toisoyear today* tohour tominute
    tosecond toyear* toyyyymm* tounixtimestamp* torelative* totypename tointerval* tobool tofixedstring tonullable
    tolowcardinality toipv* touuid* tojsonstring tovalidutf8 tocolumntypename parsedatetime* fromunixtimestamp*
    formatdatetime* formatreadable* datediff dateadd datesub datename adddays addweeks addmonths addyears addhours
    addminutes addseconds subtract* yesterday now64 makedate* timeslot* timezone* multiif ifnull assumenotnull isnull
    isnotnull isnan isfinite isinfinite empty notempty has hasany hasall hassubstr hastoken* array* emptyarray* indexof
    countequal splitby* extract* alphatokens match multisearch* multimatch* like ilike notlike position* countsubstrings*
    startswith* endswith* *utf8 leftpad rightpad appendtrailingcharifabsent substringindex replaceall replaceone
    replaceregexpall replaceregexpone regexpquotemeta base64* trybase64* jsonextract* jsonhas jsonlength jsontype
    json_value json_query json_exists isvalidjson simplejson* visitparam* map map* tuple* untuple cityhash64 siphash*
    xxhash* murmurhash* farmhash* inthash* halfmd5 sipxhash64 sha1 sha224 hex unhex bin bit* rand* generateuuid* ipv4*
    ipv6* isipv* isipaddressinrange domain* toplevel* firstsignificantsubdomain* cutto* cuturlparameter cutwww
    cutquerystring* cutfragment protocol path pathfull querystring* fragment port netloc urlhierarchy urlpathhierarchy
    encodeurl* decodeurl* geodistance greatcircle* pointinpolygon geohash* h3* s2* bar round* intdiv* modulo* plus minus
    multiply divide* negate accuratecast* reinterpret* transform identity runningdifference runningaccumulate neighbor
    rownumberinblock rownumberinallblocks currentdatabase currentuser hostname fqdn uptime dictget* dicthas dictisin
    finalizeaggregation nullin blocksize getsetting`),
}

/** A star stands for any ending. */
function anyOf(names: string): RegExp {
  // The lists begin with a line break, and without trim the split would yield an empty first name,
  // so that the empty string would match. The group makes both anchors hold for each name; without
  // it only the first would be tied to the start and the last to the end. A star becomes \w*,
  // which also matches nothing and works in any place: the list a b* gives ^(?:a|b\w*)$, which
  // takes a, b and b1 but not ab. Names enter the pattern unescaped, so write them with letters,
  // digits, underscores and stars only.
  return new RegExp(`^(?:${names.trim().split(/\s+/).join('|').replaceAll('*', '\\w*')})$`)
}
