// The figures of a whole cluster, from those of its indexes.

import type { OsIndex } from '../../../shared/opensearch/records'

export function clusterTotals(indices: readonly OsIndex[]) {
  const sumOf = (figure: (index: OsIndex) => number) =>
    indices.reduce((sum, index) => sum + figure(index), 0)
  return {
    docs: sumOf(({ docsCount }) => docsCount),
    deleted: sumOf(({ docsDeleted }) => docsDeleted),
    bytes: sumOf(({ storeBytes }) => storeBytes),
    primaries: sumOf(({ primaries }) => primaries),
    replicas: sumOf(({ primaries, replicas }) => primaries * replicas),
  }
}
