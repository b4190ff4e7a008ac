import { counted } from '../../shared/plural'
import { useWorkbench } from '../store/use-workbench'
import { Button } from '../ui/button'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover'
import { formatStatLine, summarizeSelection } from '../grid/selection-stats'

/** Figures about the block that is selected in the grid of this tab. */
export function SelectionStatsChip({ tabId }: { tabId: string }) {
  const selection = useWorkbench((view) => view.selectionStats)
  if (selection?.tabId !== tabId || selection.stats.length === 0) return null
  const { stats, cells, rows, ofRows } = selection
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Selection statistics"
          data-sum=""
          className="min-w-0 shrink px-2 text-12 tabular-nums"
        >
          <span className="truncate">{summarizeSelection(stats, cells, rows, ofRows)}</span>
        </Button>
      </PopoverTrigger>
      <PopoverContent
        aria-label="Selection statistics"
        side="top"
        align="center"
        className="w-80 p-0"
      >
        <h2 className="px-3 pt-2.5 pb-1.5 text-12 font-semibold">
          Selection · {counted(rows, 'row')} × {counted(stats.length, 'column')}
        </h2>
        <ul className="max-h-65 overflow-y-auto px-3 pb-2.5">
          {stats.map((stat) => (
            <li key={stat.col} className="py-1">
              <div className="truncate font-mono text-12">{stat.name}</div>
              <div className="text-12 text-fg-2 tabular-nums select-text">
                {formatStatLine(stat)}
              </div>
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  )
}
