// What is wrong with creating or dropping an index this way?

import { insertion, type Found, type LintFix } from './finding'
import type { CreateIndex, DropIndex } from './parse-ddl'
import type { ScriptContext } from './script-context'

/**
 * Building an index this way blocks writes but not reads. The advice depends on where the
 * statement stands, and a fix is offered only where adding CONCURRENTLY is enough.
 */
export function judgeCreateIndex(index: CreateIndex, script: ScriptContext): Found[] {
  const { table, unique, concurrently, only, afterIndex } = index
  if (script.isNew(table)) return []
  if (concurrently) return script.inTransaction ? [refusedConcurrently('CREATE INDEX')] : []
  const isPartitioned = script.existing(table)?.isPartitioned ?? false
  if (isPartitioned && only) return [] // nothing to index yet
  const id = unique ? 'create-unique-index-non-concurrent' : 'create-index-non-concurrent'
  const what = `Nobody can write to ${table.text} until the index is built.`
  // PostgreSQL cannot build an index CONCURRENTLY on a partitioned table itself, hence the longer
  // way round and no fix.
  if (isPartitioned) {
    const advice =
      'Create it ON ONLY this table, build one CONCURRENTLY on each partition, and attach them.'
    return [{ id, message: `${what} ${advice}` }]
  }
  if (script.inTransaction) {
    const advice = 'Move it behind COMMIT, as CREATE INDEX CONCURRENTLY.'
    return [{ id, message: `${what} ${advice}` }]
  }
  const advice = 'CREATE INDEX CONCURRENTLY takes longer and blocks nobody.'
  return [{ id, message: `${what} ${advice}`, fix: addConcurrently(afterIndex) }]
}

export function judgeDropIndex(index: DropIndex, script: ScriptContext): Found[] {
  const { names, concurrently, cascade, afterIndex } = index
  if (concurrently) return script.inTransaction ? [refusedConcurrently('DROP INDEX')] : []
  // Indexes that the script made itself are left out. The message then names the table of the
  // first remaining one.
  const old = names.filter((name) => !script.isNewIndex(name))
  if (old.length === 0) return []
  const table = script.known.ofIndex(old[0]!.name)
  const what =
    `It waits until no query uses ${table?.name ?? 'the table'}, ` +
    'and every new query waits behind it.'
  // DROP INDEX CONCURRENTLY takes a single name, no CASCADE, no partitioned table and no
  // transaction. All names are counted here, not just the old ones, since the server would refuse
  // two names even if one index is new.
  const isSimple = names.length === 1 && !cascade && !table?.isPartitioned && !script.inTransaction
  const advice = script.inTransaction
    ? 'Move it behind COMMIT, as DROP INDEX CONCURRENTLY.'
    : 'DROP INDEX CONCURRENTLY drops one index and blocks nobody.'
  const fix = isSimple ? addConcurrently(afterIndex) : undefined
  return [{ id: 'drop-index-non-concurrent', message: `${what} ${advice}`, fix }]
}

export function refusedConcurrently(command: string): Found {
  return {
    id: 'concurrently-in-transaction',
    message: `PostgreSQL refuses ${command} CONCURRENTLY inside a transaction. Run it before BEGIN or after COMMIT.`,
  }
}

/**
 * With the offset right behind INDEX, `CREATE INDEX i ON t (a)` becomes `CREATE INDEX CONCURRENTLY
 * i ON t (a)`. The text brings its own leading space, and the one that follows is kept.
 */
function addConcurrently(afterIndex: number): LintFix {
  return { label: 'Add CONCURRENTLY', edits: [insertion(afterIndex, ' CONCURRENTLY')] }
}
