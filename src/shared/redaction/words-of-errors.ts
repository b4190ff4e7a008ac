// The words in which the database servers, and Ketrel itself, write their errors. A text that holds other words
// quotes something: the statement, a name, or the value of a row.

export const WORDS_OF_ERRORS: ReadonlySet<string> = new Set(
  `
  a abandoned abbreviation able abort aborted aborting about above absolute accept accepted
  accepting accepts access accessed accesses according account accumulate accurate accurately
  acquire acquired acquiring acquisition across act action actions active activity actual add
  added adding addition additional address addresses adds adjust administrator advance affect
  affected affects after afterwards again against age agent agents aggregatable aggregate
  aggregated aggregates aggregation aggregations ahead ai algorithm alias aliases aligned alignment alive all
  allocate allocated allocation allocations allocator allow allowed allows along already also
  alter altered altering alternatively always ambiguous among amount amounts an analysed analysis analyze
  analyzed analyzer and anonymous another answer answered answering answers any anymore anything
  app appear appears append appended appending appends applicable application applied applies
  apply applying appropriate approves approving approximate approximately arbitrary archive
  archives are arg argument arguments arithmetic around array arrays arrow as ascii ask asks
  assertion assign assigned assignment assistant associated assumption async asynchronous at
  atomic attach attached attaching attempt attempted attempting attempts attribute attributes auth
  authenticated authentication authid authority authorization authorized auto automatic
  automatically autovacuum available average avg avoid avoided avro away back backend background
  backticks backup backups backward bad barrier base based basic batch batches be bearer became
  because become been before begin beginning begins behavior behaviour behind being belong
  belonging belongs below beside best better between beyond big bigger bigint bin binary bind
  binding bindings bins bit bitmap bitpacking bits bitwise blanks blob blobs block blocked
  blocking blocks body bogus boolean bootstrap both bound boundaries boundary bounds brace bracket
  branch break brevity broadcast broke broker brotli btree bucket buckets buffer buffered buffers
  bug build building built bulk business busy busygroup but by byte bytes cache cached caches
  caching calculate calculated calculates calculation calendar call callback callbacks called
  calling calls can cancel canceled canceling cancelled candidate candidates cannot canonical cap
  capacity capitals caps capture card cardinality carriage carry cascade case cases cast casting casts
  catalog catalogs caught cause caused causes centroid cert certain certificate chain challenge
  change changed changes changing channel channels char character characteristics characters chat
  chats check checked checking checkpoint checkpointing checkpoints checks checksum checksums
  child children choose chosen chunk chunks ci cipher circuit circular class classes claude clause
  clauses cleaning cleanup clear cleared clearly clears cli clickhouse clicks client clients clock
  clone close closed closing cluster clusterblockexception clusters coalesce code codec codex coding
  collation collations collect collection collections colon column columns com combination combine
  combined come comma command commands comment comments commit committed committing common
  communication comparable compare compared comparison compatibility compatible compilation
  compile compiled complete completed completely completing completion complex component
  components composite compound compress compressed compression computation compute computed
  computer computes concat concrete concurrent concurrently condition conditional conditions conf
  config configuration configure configured conflict conflicting conflicts connect connected
  connecting connection connections consecutive consider considered consist consistency consistent
  const constant constants constrained constraint constraints construct constructed construction
  constructor consume consumer consumers consumption contain contained container containing
  contains content contents context contiguous continue continues control controlled controls
  convention conversation conversion convert converted converting converts coordinate coordinates
  copied copy copying core cores correct corrected correctly corrects correlated correlation
  corresponding corresponds corrupt corrupted corruption cost could couldn count counted counter
  counting counts cover cpp crash create created creates creating creation credential credentials
  critical cross crossslot crypto csv cumulative current currently cursor custom cut cutoff cycle
  cyclic damaged data database databases datafile datatype date dates datetime datum day days db
  dd deadlock debug decides decimal decision declaration declarations declare declared decode
  decoded decoding decompress decompressed decompression decorrelate decreased decryption dedicated
  deduplicated deduplication deep default defaults define defined definer definition definitions
  delay delayed delete deleted deletes deleting deletion delimited delimiter delta denied depend
  dependencies dependency dependent depending depends deprecated depth derive derived derives
  describe description descriptor descriptors deserialization deserialize deserialized
  deserializing desired desktop destination destroy destroyed detach detached detaching detail
  details detect detected detection determine determined determines deterministic device dialect
  dict dictionaries dictionary did didn differ difference different differing differs digest digit
  digits dimension dimensional dimensions dir direct direction directive directly directories
  directory disable disabled disables disabling disallowed discard discarded disconnect discovery
  disk disks display distance distinct distributed distribution div divided dividing divisible
  division do doc docs document documentation does doesn domain domains don done dot dots dotted
  double down download driver drop dropped dropping drops duckdb due dump duplicate duplicated
  duplicates durable duration during dynamic dynamically e each earlier early edge edges edit
  edited editor edits effect effective efficiently either elapsed elasticsearch element elements
  else embedded emit emitted empty enable enabled enables enabling encode encoded encoding
  encountered encounters encrypted encryption end ended endian ending endpoint ends enforced
  engine engines enough ensure enter entered entire entirely entity entries entry enum environment
  eof epoch equal equality equals equivalent err errno error errors escape escaped escapes
  escaping establish estimate estimation etc evaluate evaluated evaluation even event events every
  eviction exact exactly example examples exceed exceeded exceeding exceeds excel except exception
  exceptions exchange exclusion exclusive exec execabort executable execute executed executing
  execution executor exhausted exist existent existing exists exit exited expand expanded
  expansion expect expected expecting expects expensive experimental expire expired expiry explain
  explains explicit explicitly exponent export exported expr express expression expressions ext
  extend extended extension extensions external externally extra extract extracted extracts factor
  factorial factory facts fail failed failing failover fails failure failures fallback falling
  false families family far fast faster fatal fcntl feature features fetch fetched fetching few
  fewer field fielddata fields file filename files filesystem fill filled filling filter filtered
  filtering filters final finalize find finds finish finished finishing finite first fit fix fixed
  flag flags flat flatten flight float floating flow flush flushed flushing fold folding follow
  followed following follows footer for forbidden force forced forces forcing foreign forget forks
  form format formats formatted formatting forward found fourth fraction fractional frame free
  freed freezing frequently from frozen fsync full fully function functionally functions further future g
  garbage gather gave general generate generated generates generating generation generator generic
  geometries geometry get gets getting gif give given gives glob global globally go gone got
  grammar grant granted greater grid group grouped grouping groups growth guarantee guaranteed
  guess guessing gzip had half hand handle handled handler handling handshake hang happen happened
  happens hardware has hash hashes hashing hashtable have having header headers heap heartbeat
  held help here hex hexadecimal hh high higher highest hint histogram historical history hit hits
  hold holding holds host hostname hour how however html huge hyperbolic hyphens hypothetical i
  iceberg id identical identification identifier identifiers identify identity idle ids if ignore
  ignored ignores ignoring ilike illegal image images immediate immediately immutable implement
  implementation implemented implicit implicitly import important imported importing impossible in
  inactive include included includes including incompatible incomplete inconsistency inconsistent
  incorrect incorrectly increase increasing increment incremental independent index indexed
  indexes indexing indicate indicates indices indirect inf infer inference inferred infinite
  infinity info information ingest inheritance inherited init initial initialization initialize
  initialized initializing inline inlined inlining inner innodb input inputs insensitive insert
  inserted inserting insertion inserts inside install installed installing instance instead
  instruction instructions insufficient int integer integers integral integrity intended interface
  intermediate internal internally interpret interpreting interrupted interval intervals into
  intrinsic invalid invalidate invalidated invent inverse inverted invisible invocation invoke invoked
  involved io is isn isolation issue it item iteration iterator its itself job jobs join joins
  jpeg json jsonb jsonpath just keep keeper keeps kept kerberos kernel ketrel key keys keyspace
  keyword kills kind know known label labels lacks lambda language large larger largest last
  lasting latch late latency later lateral latest latin launched layout lazy lead leader leading
  leaf least leave left legacy len length lengths less letters level levels libraries library
  lightweight like likely limit limited limits line link linked links linux list listed listen
  listened listener listening lists literal literally literals little live liveness load loaded
  loading loads local locale localhost locally locate located location lock locked locking locks
  log logarithm logged logger logging logic logical logically login logs long longer look looking
  looks lookup loop loopback loss lossy lost low lower lowercase lua machine macro made mail main
  make makes making malformed managed manager mandatory manifest manual manually many map mapped
  mapper mapping mappings maps mariadb marked marker marks mask master masterdown match matched
  matcher matches matching materialization materialize materialized max maximum may maybe md mean
  meaning means meant meanwhile mechanism mediumint member members memory merge merged merges
  merging message messages meta metadata method methods metric microsecond microseconds middle
  might millisecond milliseconds min minimal minimum minus minute minutes misconf misconfiguration
  mismatch mismatched mismatching misplaced missing misspelled mistyped mix mixed mixing mm mmap
  mod mode model models modification modifications modified modifier modifiers modify modifying
  module modules modulus moment monitoring monotonic month months more most move moved moves
  moving ms much multi multidimensional multipart multiple multiply multirange multixact must
  mutation mutations mutual mysql n na name named names namespace nanoseconds narrow native near
  nearest necessary need needed needs negative neither nested nesting net network never new newer
  newline newly next nil no noauth node nodes nogroup non nonaggregated nonce none noperm nor noreplicas normal
  normalization normalized normally noscript not notation note notes nothing notices notifications
  now ntile null nullable nullptr nulls num number numbers numeric obey object objects obtain
  obtained occur occurred occurrences occurring occurs odd of off official offset offsets oid old
  older oldest ollama omit omitted on once one ones ongoing online only op opcode open opened
  opening opensearch operand operands operate operating operation operations operator operators
  optimal optimised optimization optimize optimizer option optional options or order ordered ordering orders
  ordinal ordinary org origin original originally orphan other others otherwise our ours out
  outdated outer outfile output outputs outside over overflow overflows overlap overlaps overlay override
  overwrite overwrites own owned owner ownership owns packed packet packets padding page pages
  pair pairs parallel parameter parameterized parameters parent parenthesis parquet parse parsed
  parser parsing part partial partially participating partition partitioned partitioning
  partitions parts pass passed passing password passwords past paste patch path paths pattern
  patterns pauses payload peak peer pending people per percent percentage perfect perform
  performance performed performing perhaps period permanent permission permissions permitted
  persist persisted persistent personal pg phase physical pin pinned pipe pipeline pivot
  placeholder placeholders placement plain plan planner planning plans platform please plugin
  plugins plus png point pointer pointers points policies policy poll polygon polymorphic pool
  pooler populated population port portal ports pos position positional positions positive
  possible possibly postfix postgres postgresql posting postmaster potential potentially power
  pragma pre preceding precise precision predicate predicates predicted prefer prefetch
  prefetching prefix prepare prepared presence present preserve prev prevent prevents preview
  previewed previous previously prewhere primary prior priority priv private privilege privileges
  probably probe problem problems procedure procedures proceed process processed processes
  processing processor produce produced producer produces producing product production profile
  profiler profiling program programs progress prohibited projection projections promote promotion
  properly properties property propose protocol provide provided provider providers provides proxy
  pruning pseudo psql ptr pub public publication publisher pulling purged purpose purposes push
  put qualified qualify quantile queries query queryable querying queryshard queue queued quote
  quoted quotes radians raised ran random range ranges rate rather ratio raw re reach reached
  reaches reaching read readable reader reading readonly reads ready real realm reason reasoning
  reasons reattach rebuild receive received receiving recent recognised recognized recommend
  recommended reconnect reconnected reconnecting record recorded records recover recovered
  recovering recovery recreate recursion recursive recursively redirect redis redo reduce reduced
  reducing redundant ref refer reference referenced references referencing referential referring
  refers refresh refused regardless regclass regex regexp region register registered registering
  registers registry regtype regular reindex reindexed reinterpret rejected rel related relation
  relations relative release released releasing relied reload reloads relocation remain remainder
  remaining remember remote removal remove removed removes removing rename renamed renaming
  renderer reopen reorder repeat repeated repetition replace replaced replacement replaces replay
  replaying replica replicas replicate replicated replication replies reply report reported
  reporting repository represent representable representation represented representing represents
  request requested requests require required requirement requires reservation reserve reserved
  reset resets resetting resize resolution resolve resolved resolving resource resources response
  rest restart restarted restarting restore restored restoring restricted restriction result
  resulted resulting results resume retained retried retries retrieve retrieved retry retrying
  return returned returning returns reuse reveal reverse review reviews revoke rewrite rewrites
  rewriting rewritten right rights role roles roll rollback rolled rolling room root rotation
  round rounded rounds routine routing row rowid rows rule rules run running runs runtime s safe
  safely safety said same sample samples sampling satisfied satisfy save saved savepoint say says
  scalar scalars scale scan scanned scanner scanning scans schedule scheduled scheduler scheduling
  schema schemas scheme scope score script scripts search second secondary seconds secret secrets
  section sections secure security see seed seek seeking seem seems sees segment segments select
  selected selecting selection selects self semicolons send sender sending sends sense sent
  sentence sentinel separate separated separator separators sequence sequences sequential serial
  serializable serialization serialize serialized serializing series server servers service
  session sessions set sets setting settings setup several shadow shard shards shared sharelock shares
  sharing sheet sheets shell shift short shorter should shouldn show showing shown shows shredded
  shut shutdown shutting sibling side sidebar sign signal signature signed significant similar
  similarity simple simultaneous simultaneously since single sink size sized sizes skip skipped
  skipping slave sleep slice slot slots slow slowlog small smaller smallint snappy snapshot
  snapshots snippet so socket sockets software solution solutions some someone something sort
  sorted sorting source sourced sources space speaks special specific specification specified
  specifier specifies specify specifying speculative speed spelled spent split splitting sql
  sqlite sqlstate square src ss ssh ssl stack stage stale stand standard standby star start
  started starting starts startup stat state stated statement statements states static statistic
  statistics stats status stay stderr step steps still stop stopped stopping stops storage
  storages store stored stores storing str strategy stream streamed streaming streams strftime
  strict strictly strictness stride string strings struct structure structures stuck studio style
  sub subcolumn subdirectory subject subplan subqueries subquery subscribe subscriber subscript
  subscription subsequent subset substring subtract subtype succeeded successful successfully such
  sufficient suffix suitable sum summary superuser supplied support supported supports sure
  surrogate swap swaps switch switched switches switching symbol symbolic sync synchronization
  synchronize synchronized synchronous syncing syntax system systems tab table tables tablespace
  tag tags take taken takes talk tar target targets task tasks tell temp template temporal
  temporary term terminal terminate terminated terminating terminator test testing text texts than
  that the their them themselves then there therefore these they thing third this those though
  thread threads three threshold through throw throwing thrown throws tid tied time timed timeline
  timeout timer times timestamp timestamps timestamptz timezone timing tinyint title to together
  token tokenize tokenizer tokens told too took tool tools top topic total totals tracked trailing
  transaction transactional transactions transform transformation transformer transient transition
  translate translated transport treat treated tree tried tries trigger triggered triggers trim
  true truncate truncated truncation trust trusted try trying tsquery tuple tuples turn turned
  turns twice two txt type typed types typically uint unable unaligned unambiguously unanswered
  unary unavailable uncommitted uncompressed unconditional undefined under underflow underlying
  undo undoing undone unencrypted unexpected unexpectedly unfinished unhandled unicode
  unimplemented uninitialized uninverting union unique unit units unix unknown unless unlink unloads unlogged
  unnamed unparsed unqualified unquoted unreachable unrecognized unreserved unsafe unsigned
  unsupported unterminated until unused unusual up updatable update updated updates updating
  upgrade upgrading upper uppercase uri usage use used useful user username users uses using
  usually utf utf8mb4 uuid vacuum vacuuming valid validate validated validation validity value values var
  varchar variable variables variadic variance variant variants varying vector vectorize vectors
  verification verify version versions vertex very via view viewer views violated violates
  violation virtual visible volatile volume vs wait waiting waits wal walks want wants warning
  warnings was way we web webp week weekday weight well were what whatever when whenever where
  whether which whichever while whitespace whole whose wide width wildcard wildcards will window
  wire with within without word words work workbench workbook workbooks worker workers working
  workload works world would wrap wraparound wrapped wrapper write writeable writer writes writing
  written wrong wrongpass wrongtype wrote xadd xid xlsx xmin xml xpath year yet you your yours
  yourself yyyy zero zip zone zones zookeeper zstd
`
    .trim()
    .split(/\s+/),
)
