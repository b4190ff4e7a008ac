import { MAX_RESULT_ROWS } from '../../shared/results/result-bounds'
import { ChevronDown } from 'lucide-react'
import { ROW_LIMIT_CHOICES, useWorkbench, type RowLimit } from '../store/use-workbench'
import { Button } from '../ui/button'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Popover, PopoverTrigger } from '../ui/popover'

export function RowLimitMenu() {
  const rowLimit = useWorkbench((view) => view.rowLimit)
  const setRowLimit = useWorkbench((view) => view.setRowLimit)
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size="pill"
          title="Rows fetched per statement"
          className="@max-[384px]/actions:gap-1 @max-[384px]/actions:px-1"
        >
          {limitLabel(rowLimit)}
          <ChevronDown className="size-3" />
        </Button>
      </PopoverTrigger>
      <MenuContent aria-label="Rows fetched per statement" align="end">
        {ROW_LIMIT_CHOICES.map((limit) => (
          <MenuItem
            key={String(limit)}
            label={limitLabel(limit)}
            checked={limit === rowLimit}
            onClick={() => setRowLimit(limit)}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}

function limitLabel(limit: RowLimit): string {
  return `${(limit ?? MAX_RESULT_ROWS).toLocaleString()} rows`
}
