// Which indexes belong together? A cluster that begins a new one each day soon lists hundreds, which differ
// only in their date or number.

import { groupBy } from '../base/group-by'

export interface IndexGroup {
  readonly name: string
  readonly members: readonly string[]
}

const SMALLEST_GROUP = 3

/** The name of the family that an index belongs to; undefined for one that stands alone. */
export function rollingPrefix(index: string): string | undefined {
  const dataStream = /^\.ds-(.+)-\d{6}$/.exec(index)?.[1]
  if (dataStream !== undefined) return `${dataStream} (data stream)`
  const prefix = (DATED.exec(index) ?? NUMBERED.exec(index))?.[1]
  return prefix === undefined ? undefined : `${prefix}*`
}

/** A group stands where its first member would. */
export function groupIndices(
  indices: readonly string[],
  smallest = SMALLEST_GROUP,
): (string | IndexGroup)[] {
  const familyOf = new Map(indices.map((index) => [index, rollingPrefix(index)]))
  const families = groupBy(indices, (index) => familyOf.get(index))
  const listed = new Set<string>()
  return indices.flatMap((index): (string | IndexGroup)[] => {
    const name = familyOf.get(index)
    const members = name === undefined ? [] : families.get(name)!
    if (name === undefined || members.length < smallest) return [index]
    if (listed.has(name)) return []
    listed.add(name)
    return [{ name, members: [...members].sort() }]
  })
}

const DATED = /^(.*?[-_.])\d{4}[-_.]\d{2}(?:[-_.]\d{2}){0,2}$/
const NUMBERED = /^(.*?-)\d{6}$/
