import { cn } from '../ui/cn'

/** The K of the name, with a falcon's wing. public/icon.svg shows the same mark. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <svg
      viewBox="0 0 20 20"
      aria-hidden
      fill="currentColor"
      className={cn('size-5 shrink-0', className)}
    >
      <path d="M1.5 1.5h3.7v17H1.5z" />
      <path d="M6.7 10c5.3-.5 9.6-3.5 11.9-8.5.8 5.9-1.5 10.1-5.4 11.7l5.3 5.3h-4.8l-7-7.1z" />
    </svg>
  )
}
