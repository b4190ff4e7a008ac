// How a sequence counts, in the words of CREATE SEQUENCE and of an identity column. Only what differs from
// what the server takes by itself is written; `s` is the row of pg_sequence.

const LARGEST = `CASE s.seqtypid WHEN 'int2'::regtype THEN 32767 WHEN 'int4'::regtype THEN 2147483647 ELSE 9223372036854775807 END`

export const SEQUENCE_OPTIONS = `\
concat_ws(' ',
  CASE WHEN s.seqincrement <> 1 THEN 'INCREMENT BY ' || s.seqincrement END,
  CASE WHEN s.seqmin <> CASE WHEN s.seqincrement > 0 THEN 1 ELSE -${LARGEST} - 1 END
    THEN 'MINVALUE ' || s.seqmin END,
  CASE WHEN s.seqmax <> CASE WHEN s.seqincrement > 0 THEN ${LARGEST} ELSE -1 END
    THEN 'MAXVALUE ' || s.seqmax END,
  CASE WHEN s.seqstart <> CASE WHEN s.seqincrement > 0 THEN s.seqmin ELSE s.seqmax END
    THEN 'START WITH ' || s.seqstart END,
  CASE WHEN s.seqcache <> 1 THEN 'CACHE ' || s.seqcache END,
  CASE WHEN s.seqcycle THEN 'CYCLE' END)`
