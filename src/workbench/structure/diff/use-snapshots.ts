// The saved copies of schemas, and those of them that were looked into.

import { useEffect, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { plural } from '../../../shared/plural'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import type { SchemaSnapshotMeta } from '../../../shared/schema/schema-snapshot'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'
import { schemasWithoutColumns } from './schemas-without-columns'

/** Absent until it was asked for; null while it is on its way, and when it cannot be had. */
type LoadedSchemas = ReadonlyMap<string, SchemaInfo | null>

export function useSnapshots(isOpen: boolean) {
  const [list, setList] = useState<readonly SchemaSnapshotMeta[]>([])
  const [schemas, setSchemas] = useState<LoadedSchemas>(new Map())
  const [problem, setProblem] = useState<string | null>(null)
  const setSchema = (id: string, schema: SchemaInfo | null) =>
    setSchemas((known) => new Map(known).set(id, schema))

  useEffect(() => {
    if (!isOpen) return
    void useSession.getState().ensureAllSchemaColumns()
    void ipc.schemaSnapshots.list().then(setList, logged('list'))
  }, [isOpen])

  return {
    list,
    schemas,
    problem,

    load(id: string): void {
      if (schemas.has(id)) return
      setSchema(id, null)
      void ipc.schemaSnapshots.get(id).then((schema) => setSchema(id, schema), logged('get'))
    },

    /** Whether it was saved. An empty name is replaced by a number. */
    async take(typedName: string): Promise<boolean> {
      const session = useSession.getState
      const { schema: seen, activeConfig } = session()
      setProblem(null)
      try {
        await session().ensureAllSchemaColumns()
        const schema = session().activeConfig === activeConfig ? (session().schema ?? seen) : seen
        if (!schema) return false
        const unread = schemasWithoutColumns(schema)
        if (unread.length > 0) throw new Error(unreadMessage(unread))
        const { id } = await ipc.schemaSnapshots.save({
          connectionId: activeConfig?.id ?? null,
          connectionName: activeConfig?.name ?? 'unknown',
          name: typedName.trim() || `snapshot-${list.length + 1}`,
          schema,
        })
        setSchema(id, schema)
        setList(await ipc.schemaSnapshots.list())
        return true
      } catch (error) {
        setProblem(errorText(error))
        return false
      }
    },

    async remove(id: string): Promise<boolean> {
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

function unreadMessage(schemas: readonly string[]): string {
  const which = `${plural(schemas.length, 'schema')} ${schemas.join(', ')}`
  return `No snapshot was taken, since the columns of ${which} could not be read. Refresh the schema and try again.`
}

function logged(what: string) {
  return (error: unknown) => console.error(`[ketrel] schema snapshots: ${what} failed`, error)
}
