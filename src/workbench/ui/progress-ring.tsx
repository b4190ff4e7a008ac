import { cn } from './cn'

const RADIUS = 9
const LENGTH = 2 * Math.PI * RADIUS

/** How much of something is done; it turns without end while nobody knows. */
export function ProgressRing({ percent, className }: { percent?: number; className?: string }) {
  return (
    <svg
      aria-hidden
      viewBox="0 0 22 22"
      className={cn('size-5.5 -rotate-90', percent === undefined && 'animate-spin', className)}
    >
      <g fill="none" stroke="currentColor" strokeWidth="2.5">
        <circle cx="11" cy="11" r={RADIUS} opacity="0.25" />
        <circle
          cx="11"
          cy="11"
          r={RADIUS}
          strokeLinecap="round"
          strokeDasharray={`${(LENGTH * (percent ?? 25)) / 100} ${LENGTH}`}
        />
      </g>
    </svg>
  )
}
