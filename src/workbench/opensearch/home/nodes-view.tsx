/*
 * Lists the cluster's nodes, sorted by name, as one table filled from a cat request.
 */
import { CatTable } from './cat-table'

const PATH =
  '/_cat/nodes?format=json&h=name,ip,node.role,cluster_manager,heap.percent,ram.percent,cpu,load_1m,disk.used_percent,version&s=name'

const WIDTHS = { name: 200, ip: 120, 'node.role': 90 }

export function NodesView() {
  return <CatTable path={PATH} label="nodes" widths={WIDTHS} />
}
