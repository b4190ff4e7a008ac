import { useEffect, useState } from 'react'
import { useSession } from '../../store/use-session'
import { readCascade, type CascadeStart } from './read-cascade'

const MOST_NAMED = 20

/** Names what CASCADE drops besides. Shows nothing until the server has answered, nor when nothing depends on it. */
export function CascadeWords({ starts }: { starts: readonly CascadeStart[] }) {
  const [dropped, setDropped] = useState<readonly string[]>([])
  const schema = useSession((session) => session.schema) // read anew after each change
  const key = JSON.stringify(starts)
  useEffect(() => {
    let isWanted = true
    void readCascade(JSON.parse(key) as CascadeStart[]).then(
      (answer = []) => isWanted && setDropped(answer),
    )
    return () => {
      isWanted = false
    }
  }, [key, schema])
  if (dropped.length === 0) return null
  const more = dropped.length - MOST_NAMED
  return (
    <span className="wrap-anywhere">
      Also dropped: {dropped.slice(0, MOST_NAMED).join(', ')}
      {more > 0 && ` and ${more} more`}.
    </span>
  )
}
