// The saved copies of schemas. A copy is read when it is first chosen.

import { useCallback, useEffect, useRef, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { plural } from '../../../shared/plural'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import type { SchemaSnapshotMeta } from '../../../shared/schema/schema-snapshot'
import { ipc } from '../../base/ipc'
import { freshSchema } from '../fresh-schema'
import { useSession } from '../../store/use-session'
import { schemasWithoutColumns } from './schemas-without-columns'

/** The schema of a snapshot, once it was asked for. */
type Copy =
  | { readonly state: 'loading' }
  | { readonly state: 'read'; readonly schema: SchemaInfo }
  | { readonly state: 'failed'; readonly problem: string }

export function useSnapshots(isOpen: boolean) {
  const [list, setList] = useState<readonly SchemaSnapshotMeta[]>([])
  const [copies, setCopies] = useState<ReadonlyMap<string, Copy>>(new Map())
  const [problem, setProblem] = useState<string | null>(null)
  const [live, setLive] = useState<SchemaInfo | null>(null)
  const readOf = useRef<object | null>(null) // the connection whose schema is being read
  const setCopy = (id: string, copy: Copy) => setCopies((known) => new Map(known).set(id, copy))

  /** Reads the database again: the session's schema may be that of this morning. */
  const readLive = useCallback(() => {
    const { activeConfig } = useSession.getState()
    if (!activeConfig || readOf.current === activeConfig) return
    readOf.current = activeConfig
    const end = (show: () => void) => {
      if (readOf.current !== activeConfig) return
      readOf.current = null
      show()
    }
    setLive(null)
    readWhole().then(
      (schema) => end(() => setLive(schema)),
      (error: unknown) => end(() => setProblem(errorText(error))),
    )
  }, [])

  useEffect(() => {
    if (!isOpen) return
    readLive()
    ipc.schemaSnapshots.list().then(
      (snapshots) => {
        setList(snapshots)
        setProblem(null)
      },
      (error: unknown) => setProblem(errorText(error)),
    )
  }, [isOpen, readLive])

  return {
    list,
    copies,
    problem,
    live,
    readLive,

    /** Does nothing for a snapshot that was read. One that could not be read is tried again. */
    load(id: string): void {
      const state = copies.get(id)?.state
      if (state === 'loading' || state === 'read') return
      const fail = (problem: string) => setCopy(id, { state: 'failed', problem })
      setCopy(id, { state: 'loading' })
      ipc.schemaSnapshots.get(id).then(
        (schema) => (schema ? setCopy(id, { state: 'read', schema }) : fail(GONE)),
        (error: unknown) => fail(errorText(error)),
      )
    },

    /** Whether it was saved. An empty name is replaced by a number. */
    async take(typedName: string): Promise<boolean> {
      const { activeConfig } = useSession.getState()
      setProblem(null)
      try {
        const schema = await readWhole()
        const { id } = await ipc.schemaSnapshots.save({
          connectionId: activeConfig?.id ?? null,
          connectionName: activeConfig?.name ?? 'unknown',
          name: typedName.trim() || `snapshot-${list.length + 1}`,
          schema,
        })
        setCopy(id, { state: 'read', schema })
        setList(await ipc.schemaSnapshots.list())
        return true
      } catch (error) {
        setProblem(errorText(error))
        return false
      }
    },

    async remove(id: string): Promise<boolean> {
      setProblem(null)
      try {
        await ipc.schemaSnapshots.delete(id)
        setList((kept) => kept.filter((snapshot) => snapshot.id !== id))
        return true
      } catch (error) {
        setProblem(errorText(error))
        return false
      }
    },
  }
}

async function readWhole(): Promise<SchemaInfo> {
  const schema = await freshSchema({ columnsOf: null })
  const unread = schemasWithoutColumns(schema)
  if (unread.length === 0) return schema
  const which = `${plural(unread.length, 'schema')} ${unread.join(', ')}`
  throw new Error(`The columns of ${which} could not be read. Refresh the schema and try again.`)
}

const GONE = 'It was deleted, or what was stored is damaged.'
