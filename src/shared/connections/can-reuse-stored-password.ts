import type { ConnectionConfig } from './connection-config'

type Endpoint = Pick<ConnectionConfig, 'id' | 'engine' | 'host' | 'port' | 'user' | 'opensearch'>

/** May the saved secrets fill fields left blank? Only for the server and login they were saved for. */
export function canReuseStoredPassword(saved: Endpoint, incoming: Endpoint): boolean {
  const same = (['id', 'engine', 'host', 'port', 'user'] as const).every(
    (field) => saved[field] === incoming[field],
  )
  // OpenSearch sends its secrets to every node in turn.
  const savedNodes = nodesOf(saved)
  return same && nodesOf(incoming).every((node) => savedNodes.includes(node))
}

function nodesOf({ opensearch }: Endpoint): string[] {
  return (opensearch?.nodes ?? []).map((node) => node.trim()).filter(Boolean)
}
