import { cn } from './cn'

/** The ground and the rings that every field has: one line, several lines, or a list to choose from. */
export const fieldLook = cn(
  'rounded-sm bg-field text-13 text-ellipsis text-fg inset-ring inset-ring-line-strong outline-none placeholder:text-fg-3',
  'focus-visible:shadow-focus focus-visible:inset-ring-transparent',
  'aria-invalid:inset-ring-danger aria-invalid:focus-visible:shadow-(--focus-danger)',
  'disabled:cursor-not-allowed disabled:opacity-40',
)
