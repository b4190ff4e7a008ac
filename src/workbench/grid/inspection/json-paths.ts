// The members of a document by their paths, such as items[2].name, and which of them a filter leaves.

import { isContainer, writeJson, type JsonValue } from '../cells/json-document'

export interface JsonMember {
  readonly key: string | number
  readonly path: string
  readonly value: JsonValue
}

export function membersOf(value: JsonValue, path: string): JsonMember[] {
  if (Array.isArray(value)) {
    return value.map((item, key) => ({ key, path: `${path}[${key}]`, value: item }))
  }
  if (!isContainer(value)) return []
  return Array.from(value, ([key, member]) => ({
    key,
    path: path === '' ? key : `${path}.${key}`,
    value: member,
  }))
}

/** Returns the paths of members that hold the text, and of all that they stand in. Undefined without a filter. */
export function matchingPaths(root: JsonValue, filter: string): Set<string> | undefined {
  const wanted = filter.trim().toLowerCase()
  if (wanted === '') return undefined
  const matching = new Set<string>()
  visit(root, '')
  return matching

  function visit(value: JsonValue, path: string): boolean {
    const leaf = isContainer(value) ? '' : writeJson(value)
    let isShown = `${path} ${leaf}`.toLowerCase().includes(wanted)
    for (const member of membersOf(value, path)) {
      if (visit(member.value, member.path)) isShown = true
    }
    if (isShown) matching.add(path)
    return isShown
  }
}
