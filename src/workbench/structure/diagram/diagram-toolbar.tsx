/*
 * Shows the controls above the diagram and keeps no state of its own: values come in as props, and
 * each action goes out through a callback. The width picks one of two arrangements. With enough
 * room, the column modes and the reset button stand in the bar and the menu holds only the
 * exports; in the compact one, all of these move into the menu. Search, zoom and fit stay in the
 * bar in both, so an action added to one arrangement has to be added to the other as well.
 */
import { Download, Ellipsis, Maximize, RotateCcw, ZoomIn, ZoomOut } from 'lucide-react'
import { plural } from '../../../shared/plural'
import { IconButton } from '../../ui/icon-button'
import { MenuSeparator } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Pill } from '../../ui/pill'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { Segmented } from '../../ui/segmented'
import { SidebarSearch } from '../../ui/sidebar-search'
import { ViewToolbar } from '../../ui/view-toolbar'
import type { ColumnMode } from './card-geometry'

/**
 * The limit itself still counts as wide: 719 is compact, 720 is not.
 */
export const COMPACT_WIDTH = 720

export interface DiagramToolbarProps {
  width: number // of the canvas below
  search: string
  /**
   * Zero is not the same as null: a search without a hit still shows its count.
   */
  matchCount: number | null // null while nothing is searched
  mode: ColumnMode
  /**
   * 1 is full size. The bar shows it as a rounded percentage, so 0.333 reads 33%.
   */
  scale: number
  onSearch: (search: string) => void
  onMode: (mode: ColumnMode) => void
  /**
   * Relative to the present scale. The buttons pass 0.8 and 1.25, whose product is 1, so a step
   * out and a step in cancel each other unless a limit of the scale comes between.
   */
  onZoom: (factor: number) => void
  onFit: () => void
  onReset: () => void
  onExport: (format: 'svg' | 'png') => void
}

/**
 * Serves both arrangements, so the order here is the order in the switch and in the menu. `short`
 * is the wording for the menu, where no group label says that the choice is about columns. `as
 * const` keeps each value a literal, which `ColumnMode` requires.
 */
const modes = [
  { value: 'all', label: 'All columns', short: 'All columns' },
  { value: 'keys', label: 'Keys', short: 'Keys only' },
  { value: 'none', label: 'Names', short: 'Names only' },
] as const

export function DiagramToolbar(props: DiagramToolbarProps) {
  const { width, search, matchCount, mode, scale } = props
  const { onSearch, onMode, onZoom, onFit, onReset, onExport } = props
  // Measured on the canvas, so a narrow pane in a wide window is compact too.
  const isCompact = width < COMPACT_WIDTH
  return (
    <ViewToolbar className="pl-2">
      <SidebarSearch
        placeholder="Find table or column"
        className={isCompact ? 'flex-1' : 'w-50'}
        value={search}
        onChange={onSearch}
      />
      {matchCount !== null && (
        <span role="status" className="shrink-0 text-12 text-fg-2 tabular-nums">
          {matchCount} {plural(matchCount, 'match', 'matches')}
        </span>
      )}
      {!isCompact && (
        <Segmented<ColumnMode>
          size="sm"
          variant="track"
          ariaLabel="Columns shown"
          value={mode}
          onChange={onMode}
          options={modes}
        />
      )}
      <span className="ml-auto flex shrink-0 items-center gap-0.5">
        <IconButton variant="plain" label="Zoom out" onClick={() => onZoom(0.8)}>
          <ZoomOut />
        </IconButton>
        <span className="w-10 text-center text-12 text-fg-2 tabular-nums">
          {Math.round(scale * 100)}%
        </span>
        <IconButton variant="plain" label="Zoom in" onClick={() => onZoom(1.25)}>
          <ZoomIn />
        </IconButton>
        <IconButton variant="plain" label="Fit to screen" onClick={onFit}>
          <Maximize />
        </IconButton>
        {!isCompact && (
          <IconButton variant="plain" label="Reset layout" onClick={onReset}>
            <RotateCcw />
          </IconButton>
        )}
      </span>
      <Popover>
        <PopoverTrigger asChild>
          {isCompact ? (
            <IconButton variant="plain" label="More diagram options">
              <Ellipsis />
            </IconButton>
          ) : (
            <Pill aria-label="Export diagram">
              <Download className="size-3" />
              Export
            </Pill>
          )}
        </PopoverTrigger>
        {isCompact ? (
          <MenuContent aria-label="More diagram options" align="end">
            {modes.map(({ value, short }) => (
              <MenuItem
                key={value}
                label={short}
                checked={value === mode}
                onClick={() => onMode(value)}
              />
            ))}
            <MenuSeparator />
            <MenuItem label="Reset layout" onClick={onReset} />
            <MenuItem label="Export PNG" onClick={() => onExport('png')} />
            <MenuItem label="Export SVG" onClick={() => onExport('svg')} />
          </MenuContent>
        ) : (
          <MenuContent aria-label="Export diagram" align="end">
            <MenuItem label="PNG image" onClick={() => onExport('png')} />
            <MenuItem label="SVG image" onClick={() => onExport('svg')} />
          </MenuContent>
        )}
      </Popover>
    </ViewToolbar>
  )
}
