/*
 * Draws the line below the key list: how many keys are listed, a button that continues the scan
 * from its cursor, and a button for a new key where writing is allowed. All of it is derived from
 * the session store, and the text of the count depends on whether the scan has finished, whether a
 * filter is set and whether the size of the database is known.
 */
import { Plus } from 'lucide-react'
import { counted } from '../../../shared/plural'
import type { RedisScanResult } from '../../../shared/redis/records'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { useRedisDialogs } from '../../store/redis/use-redis-dialogs'
import type { Session } from '../../store/session/session'
import { redisScope } from '../../store/redis/redis-scope'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'

/** How many keys are listed, and the way to more of them. */
export function KeysFooter() {
  // The selector returns a string, so a change in the store redraws the footer for it only when
  // the text differs.
  const count = useSession(keyCountText)
  const cursor = useSession((session) => session.redisKeys?.cursor)
  const isScanning = useSession((session) => session.redisScanning)
  const isNarrowed = useSession(isFiltered)
  const { canWrite } = useRedisWriteGate()
  // Without a list there is no cursor and no footer. The check follows the hooks, which must run
  // on each draw.
  if (cursor === undefined) return null
  return (
    <footer className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-3.5 text-12 text-fg-2">
      <span title={count} className="mr-auto truncate tabular-nums">
        {count}
      </span>
      {cursor !== '0' && (
        <Button
          type="button"
          size="xs"
          disabled={isScanning}
          onClick={() => void useSession.getState().scanRedisKeys(cursor)}
          className="shrink-0"
        >
          {isScanning && <Spinner />}
          {isScanning ? 'Searching…' : isNarrowed ? 'Keep searching' : 'Load more keys'}
        </Button>
      )}
      {canWrite && (
        <IconButton
          variant="plain"
          label="New key"
          title="New key…"
          onClick={() => useRedisDialogs.getState().open({ kind: 'createKey', initialKey: '' })}
        >
          <Plus />
        </IconButton>
      )}
    </footer>
  )
}

/**
 * Just the fields that the functions below read, which lets them serve as selectors on the whole
 * session.
 */
type ListState = Pick<
  Session,
  'redisKeys' | 'redisMatch' | 'redisTypeFilter' | 'redisOverview' | 'redisDb'
>

function isFiltered({ redisMatch, redisTypeFilter }: ListState): boolean {
  // An empty pattern counts as no filter, just like null.
  return Boolean(redisMatch) || redisTypeFilter !== null
}

function keyCountText(state: ListState): string {
  const { redisKeys } = state
  return redisKeys ? listedText(state, redisKeys) + redisScope(state) : ''
}

/**
 * The order of the cases matters. A finished scan has an exact count, filtered or not. In an
 * unfinished one with a filter, the size of the database says nothing about the number of matches,
 * so it is left out. Otherwise 1000 listed keys in a database of 52000 read as "1,000 of 52,000
 * keys" in an English locale.
 */
function listedText(state: ListState, redisKeys: RedisScanResult): string {
  const { redisOverview, redisDb } = state
  const listed = redisKeys.keys.length
  const isFinished = redisKeys.cursor === '0'
  if (isFinished) return counted(listed, 'key')
  if (isFiltered(state)) return `${counted(listed, 'key')} so far`
  if (!redisOverview || redisOverview.isKeyspaceUnknown) return `${listed.toLocaleString()} keys`
  // A database that the overview does not list counts as having 0 keys.
  const total = redisOverview.keyspace.find(({ db }) => db === redisDb)?.keys ?? 0
  return `${listed.toLocaleString()} of ${total.toLocaleString()} keys`
}
