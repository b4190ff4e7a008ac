// What a Redis server says of itself: its state, its clients and its settings. Clients can be disconnected and
// settings changed from here.

import { Eye, EyeOff } from 'lucide-react'
import { useMemo, useState } from 'react'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { RefreshButton } from '../../ui/refresh-button'
import { Segmented } from '../../ui/segmented'
import { SidebarSearch } from '../../ui/sidebar-search'
import { useReading } from '../../ui/use-reading'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import { ipc } from '../../base/ipc'
import type { RedisTab } from '../redis-views'
import { SectionTable } from './section-table'
import { withoutAddress } from './server-rows'
import { SERVER_SECTIONS, type SectionId } from './server-sections'

const SECTIONS = [
  { value: 'info', label: 'Info' },
  { value: 'clients', label: 'Clients' },
  { value: 'config', label: 'Config' },
] as const

export function RedisServerView({ tab: { id } }: { tab: RedisTab }) {
  const [section, setSection] = useState<SectionId>('info')
  const { command, noun, rowsOf } = SERVER_SECTIONS[section]
  const isCluster = useSession(({ redisOverview }) => redisOverview?.mode === 'cluster')
  const reading = useReading(section, async () => {
    const { reply } = await ipc.redis.command([...command])
    return rowsOf(reply)
  })
  const [filter, setFilter] = useState('')
  const presenting = usePresenting()
  const [wantsPasswords, setWantsPasswords] = useState(false)
  const showsPasswords = wantsPasswords && !presenting
  const { data, isLoading, reload } = reading
  const rows = useMemo(
    () => (presenting && section === 'clients' ? (data?.map(withoutAddress) ?? data) : data),
    [data, presenting, section],
  )

  function show(chosen: SectionId) {
    setSection(chosen)
    setFilter('')
    setWantsPasswords(false)
  }

  return (
    <section
      aria-label="Server"
      className="@container/server flex min-h-0 min-w-0 flex-1 flex-col bg-background"
    >
      <ViewToolbar>
        <ViewTitle
          title={<span className="@max-[480px]/server:hidden">Server</span>}
          meta={
            <span className="@max-[720px]/server:hidden">
              {command.join(' ')}
              {isCluster && ' · first node of the cluster'}
            </span>
          }
        />
        <Segmented
          ariaLabel="Server section"
          size="sm"
          options={SECTIONS}
          value={section}
          onChange={show}
        />
        <span className="ml-auto" />
        <SidebarSearch
          value={filter}
          onChange={setFilter}
          placeholder={`Filter ${noun}s…`}
          className="h-6 min-h-6 w-60 shrink"
        />
        {section === 'config' && (
          <IconButton
            variant="plain"
            label={showsPasswords ? 'Hide passwords' : 'Show passwords'}
            active={showsPasswords}
            disabled={presenting}
            {...(presenting && { title: 'Passwords stay hidden in presentation mode' })}
            onClick={() => setWantsPasswords(!showsPasswords)}
          >
            {showsPasswords ? <EyeOff /> : <Eye />}
          </IconButton>
        )}
        <RefreshButton label="Refresh" isLoading={isLoading} onClick={() => void reload()} />
      </ViewToolbar>
      <SectionTable
        key={section}
        tabId={id}
        section={section}
        reading={{ ...reading, data: rows }}
        filter={filter}
        showsPasswords={showsPasswords}
      />
    </section>
  )
}
