/*
 * Runs the migration check on a text and hands back the result with a flag for whether it is
 * current. A text of up to 20,000 characters is checked during render, a longer one in an effect
 * that puts its result into state. Either result then goes to loadMissingColumns.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useSession } from '../../store/use-session'
import { checkLongMigration, checkMigration, type MigrationCheck } from './check-migration'
import { checkOptions, learnLockTimeout, loadMissingColumns } from './check-options'

const LONG_TEXT = 20_000 // characters, which are checked in well under a frame

export interface RunningCheck {
  readonly check: MigrationCheck
  readonly isCurrent: boolean // false while a long text is still being checked
}

const nothing: MigrationCheck = {
  findings: [],
  locks: [],
  unchecked: [],
  keepingValues: [],
  reachesAllSchemas: false,
}

/** Undefined where the linter does not apply. */
export function useMigrationCheck(sql: string): RunningCheck | undefined {
  const session = useSession(
    useShallow(
      ({ activeConfig, connectionGen, connectionState, schema, searchPath, settings }) => ({
        activeConfig,
        connectionGen,
        connectionState,
        schema,
        searchPath,
        settings,
      }),
    ),
  )
  const [answers, setAnswers] = useState(0)
  const options = useMemo(
    () => checkOptions(session),
    // `answers` grows when the server has answered about its lock_timeout, which changes the options.
    // eslint-disable-next-line react-hooks/exhaustive-deps
    [session, answers],
  )
  const isLong = sql.length > LONG_TEXT
  const atOnce = useMemo(
    () => (options && !isLong ? checkMigration(sql, options) : undefined),
    [sql, options, isLong],
  )
  const [later, setLater] = useState({ sql: '', options, check: nothing })

  // An answer that arrives after activeConfig has changed is dropped, as the effect has asked
  // again by then.
  useEffect(() => {
    let isWanted = true
    void learnLockTimeout().then(() => isWanted && setAnswers((count) => count + 1))
    return () => {
      isWanted = false
    }
  }, [session.activeConfig])

  useEffect(() => {
    if (!options || !isLong) return
    const stop = new AbortController()
    void checkLongMigration(sql, options, stop.signal).then(
      (check) => check && setLater({ sql, options, check }),
    )
    return () => stop.abort()
  }, [sql, options, isLong])

  // For a long text this is the last long check that finished, perhaps of an earlier text, so its
  // findings stay until the next result.
  const check = atOnce ?? later.check
  useEffect(() => {
    loadMissingColumns(check)
  }, [check])

  if (!options) return undefined
  // Options are compared by identity: once they are rebuilt, a long result for the same text
  // counts as outdated.
  return { check, isCurrent: !isLong || (later.sql === sql && later.options === options) }
}
