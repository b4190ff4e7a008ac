import { useEffect, useState } from 'react'
import { useSession } from '../../store/use-session'
import { readCascade, type Cascade, type CascadeStart } from './read-cascade'

const MOST_NAMED = 20
const ASK_AFTER_MS = 200 // not for each letter of a name that is being typed

export interface CascadeWordsProps {
  starts: readonly CascadeStart[]
  isLater?: boolean // other statements run before
}

/**
 * Names what CASCADE drops besides. Shows nothing until the server has answered, nor when nothing depends on it.
 * Another session is asked, which sees no changes that are not committed.
 */
export function CascadeWords({ starts, isLater = false }: CascadeWordsProps) {
  const [cascade, setCascade] = useState<Cascade>()
  const isInTransaction = useSession((session) => session.txnState !== 'none')
  // Read anew after each change, but not whenever the columns of one more schema are loaded.
  const tables = useSession((session) => session.schema?.tables)
  const key = JSON.stringify(starts)
  useEffect(() => {
    let isWanted = true
    async function read() {
      const answer = await readCascade(JSON.parse(key) as CascadeStart[])
      if (isWanted) setCascade(answer)
    }
    const timer = setTimeout(() => void read(), ASK_AFTER_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [key, tables])
  if (!cascade || (cascade.objects.length === 0 && !isInTransaction)) return null
  const { objects, isCut } = cascade
  const more = objects.length - MOST_NAMED
  const scope = isInTransaction
    ? ', not counting what the open transaction has changed'
    : isLater
      ? ' as of now'
      : ''
  return (
    <span className="wrap-anywhere">
      Also dropped{scope}: {objects.slice(0, MOST_NAMED).join(', ') || 'nothing'}
      {more > 0 && ` and ${isCut ? 'at least ' : ''}${more.toLocaleString()} more`}.
    </span>
  )
}
