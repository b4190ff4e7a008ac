import { ListFilter } from 'lucide-react'
import type { EntityKind } from '../../store/session/ui'
import { Checkbox } from '../../ui/checkbox'
import { IconButton } from '../../ui/icon-button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { ENTITY_KIND_LABELS, ENTITY_KIND_ORDER } from './entity-rows'

/** Which kinds of objects the tree lists. */
export function EntityFilterMenu({
  kinds,
  onToggle,
}: {
  kinds: ReadonlySet<EntityKind>
  onToggle: (kind: EntityKind) => void
}) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton
          variant="plain"
          label="Filter entity types"
          active={kinds.size < ENTITY_KIND_ORDER.length}
        >
          <ListFilter />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent align="end" className="w-52 p-3" aria-label="Show entity types">
        <p className="pb-1.5 text-12 text-fg-2">Show entity types</p>
        {ENTITY_KIND_ORDER.map((kind) => (
          <label key={kind} className="flex h-6 items-center gap-2">
            <Checkbox checked={kinds.has(kind)} onCheckedChange={() => onToggle(kind)} />
            {ENTITY_KIND_LABELS[kind]}
          </label>
        ))}
      </PopoverContent>
    </Popover>
  )
}
