// Where does the next page of keys begin? On a cluster the servers are walked one after the other, so the
// position names the server as well: "10.0.0.5:7001|1792".

export interface ScanPosition {
  readonly node: number // its place among the ids
  readonly cursor: string
}

/**
 * When the server has left the cluster, the walk begins anew: the one that took its place may stand anywhere among
 * the others, and its keys would be missing without a word.
 */
export function readScanPosition(text: string, ids: readonly string[]): ScanPosition {
  const end = text.lastIndexOf('|')
  const own = text.slice(end + 1) || '0'
  if (end < 0) return ids.length > 1 ? numberedPosition(own, ids) : { node: 0, cursor: own }
  const id = text.slice(0, end)
  const node = ids.indexOf(id)
  return node >= 0 ? { node, cursor: own } : { node: 0, cursor: '0' }
}

export function writeScanPosition({ node, cursor }: ScanPosition, ids: readonly string[]): string {
  return ids.length > 1 ? `${ids[node]}|${cursor}` : cursor
}

/** An older form has the number of the server: "2:1792". */
function numberedPosition(text: string, ids: readonly string[]): ScanPosition {
  const [, number, cursor] = /^([^:]*):(.*)$/s.exec(text) ?? []
  if (cursor === undefined) return { node: 0, cursor: text }
  const isKnown = /^\d+$/.test(number!) && Number(number) < ids.length
  return { node: isKnown ? Number(number) : 0, cursor: cursor || '0' }
}
