import { cn } from './cn'

/**
 * The line in a drag handle, seen while the handle is hovered, focused or dragged. The handle around
 * it is `group relative`.
 */
export function ResizeIndicator({ orientation }: { orientation: 'vertical' | 'horizontal' }) {
  return (
    <span
      aria-hidden
      className={cn(
        'pointer-events-none absolute bg-accent opacity-0 transition-opacity duration-(--dur-fast)',
        'group-hover:opacity-100 group-focus-visible:opacity-100 group-active:opacity-100',
        orientation === 'vertical'
          ? 'inset-y-0 left-1/2 w-0.5 -translate-x-1/2'
          : 'inset-x-0 top-1/2 h-0.5 -translate-y-1/2',
      )}
    />
  )
}
