/*
 * Lets the user choose how often the cluster's home is read again, and does the reading. The menu
 * and the hook share nothing but overviewRefreshMs in the store: the menu writes it, and the hook
 * restarts its timer when it changes.
 */
import { Timer } from 'lucide-react'
import { useEffect } from 'react'
import { useOsStore } from '../../store/opensearch/use-os-store'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'

/**
 * Zero means off, both for the labels and for the hook, which then sets no timer.
 */
const CHOICES_MS = [0, 5_000, 15_000, 30_000, 60_000]

export function AutoRefreshMenu() {
  const periodMs = useOsStore((store) => store.overviewRefreshMs)
  const { setOverviewRefreshMs } = useOsStore.getState()
  const label = periodMs > 0 ? `Auto-refresh every ${periodMs / 1_000} s` : 'Auto-refresh off'
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label={label} active={periodMs > 0}>
          <Timer />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Auto-refresh" side="top" align="end">
        {CHOICES_MS.map((choice) => (
          <MenuItem
            key={choice}
            label={choice === 0 ? 'Off' : `Every ${choice / 1_000} s`}
            checked={choice === periodMs}
            onClick={() => setOverviewRefreshMs(choice)}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}

/** Reads the cluster again and again while its home is shown, but never twice at a time. */
export function useAutoRefresh(): void {
  const periodMs = useOsStore((store) => store.overviewRefreshMs)
  useEffect(() => {
    if (periodMs === 0) return
    const timer = setInterval(() => {
      // The state is fetched at each tick, since a value captured by the effect would go stale. A
      // tick during a load is dropped, not queued: with a period of 5 s and a load of 12 s from
      // the first tick, the next two ticks do nothing.
      const { osLoading, refreshOsOverview } = useSession.getState()
      if (!osLoading) void refreshOsOverview()
    }, periodMs)
    // Runs when the period changes or the component goes away, so no two timers of this hook
    // overlap.
    return () => clearInterval(timer)
  }, [periodMs])
}
