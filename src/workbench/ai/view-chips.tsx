import { Badge } from '../ui/badge'

/** What a proposed view of a table changes, a phrase each. */
export function ViewChips({ chips }: { chips: readonly string[] }) {
  return (
    <ul className="flex min-w-0 flex-wrap gap-1">
      {chips.map((chip, index) => (
        <li key={index} className="flex max-w-full min-w-0">
          <Badge title={chip} className="block min-w-0 shrink truncate font-mono leading-4.5">
            {chip}
          </Badge>
        </li>
      ))}
    </ul>
  )
}
