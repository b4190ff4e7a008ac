/*
 * Draws the bar with the controls of a search: its view, time range, timeout, page size, saved
 * queries, and the buttons to run and cancel. What they show comes from the tab's state, and
 * changes go back there as patches. Timeout and page size are merely stored and count from a later
 * run, while choosing a time range starts a search at once.
 */
import { CalendarClock, ChevronDown, PanelLeftClose, PanelLeftOpen } from 'lucide-react'
import { useOsStore, useSearchTab } from '../../store/opensearch/use-os-store'
import type { OsSearchTabState } from '../../store/opensearch/os-tab-state'
import { IconButton } from '../../ui/icon-button'
import { MenuLabel } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Pill } from '../../ui/pill'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { Segmented } from '../../ui/segmented'
import { useActiveTab } from '../../store/panes/use-active-tab'
import { EditorBar } from '../editor-bar'
import { QueryLibraryMenu } from '../query-library-menu'
import { CancelPill, RunPill } from '../run-pill'
import { TimeoutMenu } from '../timeout-menu'
import { switchView, takeUpQuery } from './change-search'
import { TIME_RANGES } from './discover-body'
import { cancelSearch, runSearch } from './run-search'
import { leavesOf, queryEntry, timeFieldOf } from './search-tab'

const SIZE_CHOICES = [20, 50, 100, 500, 1000]

export interface SearchBarProps {
  tabId: string
  hint: string
  /**
   * Without room the button for the field list is left out, but fieldPaneOpen keeps its value, so
   * an open list comes back once there is room again.
   */
  hasRoomForFields: boolean
}

export function SearchBar({ tabId, hint, hasRoomForFields }: SearchBarProps) {
  const state = useSearchTab(tabId)
  const { view, running, timeoutMs, fieldPaneOpen, mapping } = state
  // Undefined when the leaves of the mapping offer no time field; the time range menu is then left
  // out, as it is in the DSL view.
  const timeField = timeFieldOf(leavesOf(mapping))
  // Merges into the state of this tab and starts nothing. A search under way keeps the timeout it
  // was sent with.
  const patch = (change: Partial<OsSearchTabState>) =>
    useOsStore.getState().patchSearch(tabId, change)
  return (
    <EditorBar
      hint={hint}
      right={
        <>
          <CancelPill running={running} onCancel={() => cancelSearch(tabId)} />
          {hasRoomForFields && (
            <IconButton
              variant="plain"
              label={fieldPaneOpen ? 'Hide field list' : 'Show field list'}
              onClick={() => patch({ fieldPaneOpen: !fieldPaneOpen })}
            >
              {fieldPaneOpen ? <PanelLeftClose /> : <PanelLeftOpen />}
            </IconButton>
          )}
          {view === 'discover' && timeField !== undefined && (
            <TimeRangeMenu tabId={tabId} field={timeField} />
          )}
          <SearchLibrary tabId={tabId} />
          <TimeoutMenu value={timeoutMs} onChange={(timeoutMs) => patch({ timeoutMs })} />
          <Segmented
            ariaLabel="Query mode"
            size="sm"
            options={[
              { value: 'discover', label: 'Query', title: 'query_string search' },
              { value: 'dsl', label: 'DSL', title: 'Toggle DSL editor' },
            ]}
            value={view}
            onChange={(chosen) => switchView(tabId, chosen)}
          />
          <PageSizeMenu size={state.size} onChange={(size) => patch({ size })} />
          <RunPill running={running} onRun={() => void runSearch(tabId)} />
        </>
      }
    />
  )
}

function TimeRangeMenu({ tabId, field }: { tabId: string; field: string }) {
  const { timeRange } = useSearchTab(tabId)
  // Finds nothing for null, which stands for no limit in time; the label then says "all time".
  const chosen = TIME_RANGES.find(({ value }) => value === timeRange)
  // The range has to be stored before the run, because runSearch reads the state from the store as
  // soon as it is called. The other way round it would build its body from the range chosen
  // before. The run begins at the first page, since cursors of the earlier result don't fit
  // another body.
  function choose(timeRange: string | null): void {
    useOsStore.getState().patchSearch(tabId, { timeRange })
    void runSearch(tabId)
  }
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton
          variant="plain"
          label={`Time range on ${field}: ${chosen?.label ?? 'all time'}`}
          active={timeRange !== null}
        >
          <CalendarClock />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Time range" align="end">
        <MenuLabel>{field}</MenuLabel>
        <MenuItem label="All time" checked={timeRange === null} onClick={() => choose(null)} />
        {TIME_RANGES.map(({ value, label }) => (
          <MenuItem
            key={value}
            label={label}
            checked={value === timeRange}
            onClick={() => choose(value)}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}

/** Apart from the rest of the bar, which need not be drawn at every key. */
function SearchLibrary({ tabId }: { tabId: string }) {
  // The tab holds the text of the query, so this component is rendered again while the user types.
  // Without a tab there is no current entry to offer to the library.
  const tab = useActiveTab()
  const { view } = useSearchTab(tabId)
  return (
    <QueryLibraryMenu
      kinds={['query', 'dsl']}
      current={tab && queryEntry(tab, view)}
      onPick={(entry) => takeUpQuery(tabId, entry)}
    />
  )
}

/**
 * The choice counts from the next first page. If 100 is chosen while a result is paged by 50,
 * "Next page" still asks for 50, as runSearch takes the stored pageSize for later pages; otherwise
 * the pages would overlap or leave gaps. The next run then asks for 100, unless its body has a
 * size of its own.
 */
function PageSizeMenu({ size, onChange }: { size: number; onChange: (size: number) => void }) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Pill title="Documents per page — a DSL body with its own size wins">
          {size.toLocaleString()}
          <ChevronDown className="size-3" />
        </Pill>
      </PopoverTrigger>
      <MenuContent aria-label="Documents per page" align="end">
        {SIZE_CHOICES.map((choice) => (
          <MenuItem
            key={choice}
            label={`${choice.toLocaleString()} per page`}
            checked={choice === size}
            onClick={() => onChange(choice)}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}
