/*
 * Draws a small square with the engine's icon, coloured by the connection's tag, and hides it from
 * screen readers.
 */
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { ConnectionTag } from '../../shared/settings/settings-shape'
import { cn } from '../ui/cn'
import { ENGINE_ICON } from './engine-look'

/**
 * The class names are written out in full because Tailwind finds them by searching the source
 * text; names put together at run time would get no styles.
 */
const fills = {
  local: 'bg-tag-local text-white',
  dev: 'bg-tag-dev text-white',
  staging: 'bg-tag-staging text-white',
  prod: 'bg-tag-prod text-white',
  none: 'bg-control text-fg-2',
}

/** The engine's icon on the colour of the environment. The words for both stand beside it. */
export function ConnectionTile({
  engine = 'postgres',
  tag,
}: {
  engine?: ConnectionEngine
  tag?: ConnectionTag | undefined
}) {
  const Icon = ENGINE_ICON[engine]
  return (
    <span
      aria-hidden
      className={cn(
        'flex size-6.5 shrink-0 items-center justify-center rounded-sm',
        fills[tag ?? 'none'],
      )}
    >
      <Icon />
    </span>
  )
}
