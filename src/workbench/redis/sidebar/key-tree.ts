// The listed keys as a tree of namespaces: "user:1:name" stands in "user", and there in "1".
//
// There may be hundreds of thousands of keys, most of them in folded namespaces, so a namespace is taken apart
// and sorted only when it is opened.

import type { RedisKeyMeta } from '../../../shared/redis/records'
import type { TreeRow } from '../../ui/tree-key-action'
import { naturalCompare } from './natural-compare'

export const SEPARATOR = ':'

export interface KeyTreeNode {
  readonly token: string // the piece of the key between two separators
  readonly path: string // all pieces down to this one
  readonly meta: RedisKeyMeta | null // of the key that ends here; null for a pure namespace
  readonly below: readonly RedisKeyMeta[]
  readonly keyCount: number // its own key included
  row?: KeyRow // as it was last shown: making hundreds of thousands anew takes long
}

export interface KeyRow extends TreeRow {
  readonly node: KeyTreeNode
  readonly depth: number // from 0
}

export interface KeyTree {
  readonly keys: readonly RedisKeyMeta[]
  readonly firstLevel: readonly KeyTreeNode[]
}

export const EMPTY_TREE: KeyTree = { keys: [], firstLevel: [] }

/** Builds the tree of these keys. If they begin with all keys of the tree before, only the others are added to it. */
export function growTree(before: KeyTree, keys: readonly RedisKeyMeta[]): KeyTree {
  const isLonger = before.keys.every((meta, index) => meta === keys[index])
  const fresh = childrenOf(isLonger ? keys.slice(before.keys.length) : keys, 0)
  return { keys, firstLevel: isLonger ? mergeLevels(before.firstLevel, fresh) : fresh }
}

/** Returns what stands directly in a namespace, in the order in which it is shown. */
export function sortedChildren(node: KeyTreeNode): readonly KeyTreeNode[] {
  let children = known.get(node)
  if (!children) {
    children = childrenOf(node.below, node.path.length + SEPARATOR.length)
    known.set(node, children)
  }
  return children
}

/** Returns the rows of the tree. The first level is open and the others are folded, except for the `toggledPaths`. */
export function keyRows(
  firstLevel: readonly KeyTreeNode[],
  toggledPaths: ReadonlySet<string>,
): readonly KeyRow[] {
  const rows: KeyRow[] = []
  function add(nodes: readonly KeyTreeNode[], parentKey: string | null, depth: number): void {
    for (const node of nodes) {
      const hasChildren = node.below.length > 0
      const expanded = hasChildren && (depth === 0) !== toggledPaths.has(node.path)
      if (node.row?.expanded !== expanded) {
        node.row = { key: node.path, parentKey, expanded, node, depth }
      }
      rows.push(node.row)
      if (expanded) add(sortedChildren(node), node.path, depth + 1)
    }
  }
  add(firstLevel, null, 0)
  return rows
}

const known = new WeakMap<KeyTreeNode, readonly KeyTreeNode[]>()
const NOTHING: readonly RedisKeyMeta[] = []

/** Merges two sorted levels into one. A namespace may be in both. */
function mergeLevels(
  level: readonly KeyTreeNode[],
  fresh: readonly KeyTreeNode[],
): readonly KeyTreeNode[] {
  if (level.length === 0) return fresh
  const merged: KeyTreeNode[] = []
  let next = 0
  for (const node of fresh) {
    while (next < level.length && naturalCompare(level[next]!.token, node.token) < 0) {
      merged.push(level[next++]!)
    }
    merged.push(level[next]?.token === node.token ? mergeNodes(level[next++]!, node) : node)
  }
  for (; next < level.length; next++) merged.push(level[next]!)
  return merged
}

function mergeNodes(node: KeyTreeNode, fresh: KeyTreeNode): KeyTreeNode {
  const { token, path } = node
  const merged: KeyTreeNode = {
    token,
    path,
    meta: node.meta ?? fresh.meta,
    below: [...node.below, ...fresh.below],
    keyCount: node.keyCount + fresh.keyCount,
  }
  const children = known.get(node)
  if (children) known.set(merged, mergeLevels(children, sortedChildren(fresh)))
  return merged
}

/** Sorts keys into the namespaces of one level. `start` is where the names of this level begin in each key. */
function childrenOf(keys: readonly RedisKeyMeta[], start: number): readonly KeyTreeNode[] {
  const ending: RedisKeyMeta[] = []
  const namespaces = new Map<string, RedisKeyMeta[]>()
  for (const meta of keys) {
    const end = meta.key.indexOf(SEPARATOR, start)
    if (end < 0) {
      ending.push(meta)
      continue
    }
    const token = meta.key.slice(start, end)
    const below = namespaces.get(token)
    if (below) below.push(meta)
    else namespaces.set(token, [meta])
  }
  const nodes = ending.map((meta): KeyTreeNode => {
    const token = meta.key.slice(start)
    const below = namespaces.get(token) ?? NOTHING
    namespaces.delete(token)
    return { token, path: meta.key, meta, below, keyCount: below.length + 1 }
  })
  for (const [token, below] of namespaces) {
    const path = below[0]!.key.slice(0, start + token.length)
    nodes.push({ token, path, meta: null, below, keyCount: below.length })
  }
  return nodes.sort((one, other) => naturalCompare(one.token, other.token))
}
