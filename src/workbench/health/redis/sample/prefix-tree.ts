// How much memory do the keys of each prefix take? From a sample, as a tree of up to three levels.

import type { RedisAnalyzeSample } from '../../../../shared/redis/records'
import { isBinaryKey } from '../../../../shared/redis/wire-key'
import { globEscape } from '../../../redis/sidebar/glob-escape'

export interface PrefixNode {
  readonly name: string
  readonly path: string
  readonly bytes: number
  readonly count: number
  readonly children: readonly PrefixNode[] // the most memory first
}

const DELIMITER = ':'
const LEVELS = 3
const NO_PREFIX = '(no prefix)'

/** Adds up the keys below each prefix. Keys without a known size are left out. */
export function prefixTree(samples: readonly RedisAnalyzeSample[]): PrefixNode {
  const root = growingNode('(all keys)', '')
  for (const { key, bytes } of samples) {
    if (bytes === null) continue
    const prefixes = key.split(DELIMITER).slice(0, -1)
    let node = root
    add(node, bytes)
    for (const [level, name] of (prefixes.length > 0 ? prefixes : [NO_PREFIX])
      .slice(0, LEVELS)
      .entries()) {
      const path = level === 0 ? name : node.path + DELIMITER + name
      const child = node.byName.get(name) ?? growingNode(name, path)
      node.byName.set(name, child)
      add(child, bytes)
      node = child
    }
  }
  return grown(root)
}

/** The pattern that matches the keys below a prefix; null where there is none. */
export function prefixPattern(path: string): string | null {
  return path === NO_PREFIX || isBinaryKey(path) ? null : `${globEscape(path)}${DELIMITER}*`
}

interface GrowingNode {
  readonly name: string
  readonly path: string
  readonly byName: Map<string, GrowingNode>
  bytes: number
  count: number
}

function growingNode(name: string, path: string): GrowingNode {
  return { name, path, byName: new Map(), bytes: 0, count: 0 }
}

function add(node: GrowingNode, bytes: number): void {
  node.bytes += bytes
  node.count++
}

function grown({ byName, ...node }: GrowingNode): PrefixNode {
  const children = [...byName.values()].map(grown).sort((one, other) => other.bytes - one.bytes)
  return { ...node, children }
}
