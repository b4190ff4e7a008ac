import { cn } from './cn'

/** How every list and grid shows a value that is absent. */
export function NullText({ className }: { className?: string }) {
  return <span className={cn('font-mono text-null', className)}>NULL</span>
}
