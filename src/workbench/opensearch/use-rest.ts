import { useReading, type Reading } from '../ui/use-reading'
import { askCluster, refusalReason } from './ask-cluster'

/** Reads from the cluster with a GET, when the view is shown and when the user asks again. */
export function useRest<Data>(path: string | null, pick: (body: unknown) => Data): Reading<Data> {
  return useReading(path, async () => {
    const answer = await askCluster(
      { method: 'GET', path: path! },
      ({ status, body }) => refusalReason(body) ?? `HTTP ${status}`,
    )
    return pick(answer.body)
  })
}
