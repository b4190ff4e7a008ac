// Which relations make up a partitioned table or index?

/**
 * A subquery for FROM with the column `relid`: the relation with this OID and everything below it. The server's
 * own function for that came with version 12.
 */
export function partitionTree(oid: string): string {
  return `(WITH RECURSIVE part (relid) AS (
    SELECT ${oid}
    UNION ALL
    SELECT i.inhrelid FROM part
    JOIN pg_class parent ON parent.oid = part.relid AND parent.relkind IN ('p', 'I')
    JOIN pg_inherits i ON i.inhparent = parent.oid
  ) SELECT relid FROM part) tree`
}
