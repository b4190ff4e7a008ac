// How do scripts name an object that is not a table, and which statement creates it?

import type { CascadeStart } from '../../editor/migrations/read-cascade'
import {
  extensionDdl,
  loadRoutineArguments,
  loadRoutineDefinition,
  loadSequenceDdl,
  loadTypeDdl,
} from '../../structure/scripts/definition-of'
import type { ObjectTarget } from '../../structure/scripts/drop-script'
import { qualified } from '../../structure/scripts/script-names'
import type { ObjectRow } from './entity-rows'

/**
 * The three forms serve different ends: name is what one reads, qualifiedName goes into copied
 * text and the dialog's title for the target, and target is the structured form from which
 * buildDropScript makes its statement.
 */
export interface ObjectIdentity {
  readonly name: string
  readonly qualifiedName: string
  readonly target: ObjectTarget
}

export function objectIdentity(row: ObjectRow): ObjectIdentity {
  switch (row.type) {
    case 'routine': {
      const { schema, name, kind, args } = row.routine
      // The arguments belong to the name, as they tell overloads apart: a routine with args "a
      // int" ends in "(a int)".
      const qualifiedName = `${qualified(schema, name)}(${args})`
      return { name, qualifiedName, target: { kind, schema, name, args } }
    }
    case 'sequence': {
      const { schema, name } = row.sequence
      const target = { kind: 'sequence', schema, name } as const
      return { name, qualifiedName: qualified(schema, name), target }
    }
    case 'type': {
      const { schema, name, kind: typeKind } = row.typeInfo
      const target = { kind: 'type', schema, name, typeKind } as const
      return { name, qualifiedName: qualified(schema, name), target }
    }
    case 'extension': {
      // An extension is named without a schema, so both names are equal. The menu relies on that
      // to leave out its second copy entry.
      const { name } = row.extension
      return { name, qualifiedName: name, target: { kind: 'extension', name } }
    }
  }
}

/** Returns the exact object that DROP removes, on whichever session it runs. */
export async function loadDropTarget(row: ObjectRow): Promise<ObjectTarget> {
  const { target } = objectIdentity(row)
  // Just routines need a query. The test for args also narrows the type, so that the spread below
  // gives a valid target.
  if (row.type !== 'routine' || !('args' in target)) return target
  // The arguments kept in the row are replaced by loaded ones; if loading fails, the promise
  // rejects and no statement is built.
  return { ...target, args: await loadRoutineArguments(row.routine) }
}

/** Where the search for what else CASCADE drops begins. */
export function cascadeStart(row: ObjectRow): CascadeStart {
  // A routine starts from its oid, which is exact even among overloads, and procedures too go
  // under the kind "function". The others start from their names.
  const { qualifiedName } = objectIdentity(row)
  switch (row.type) {
    case 'routine':
      return { kind: 'function', name: String(row.routine.oid) }
    case 'sequence':
      return { kind: 'relation', name: qualifiedName }
    case 'type':
      return { kind: 'type', name: qualifiedName }
    case 'extension':
      return { kind: 'extension', name: row.extension.name }
  }
}

/**
 * Being async, it gives the menu a promise for each type of object, whether or not the text has to
 * be fetched.
 */
export async function loadDefinition(row: ObjectRow): Promise<string> {
  switch (row.type) {
    case 'routine':
      return loadRoutineDefinition(row.routine)
    case 'sequence':
      return loadSequenceDdl(row.sequence)
    case 'type':
      return loadTypeDdl(row.typeInfo)
    case 'extension':
      return extensionDdl(row.extension)
  }
}
