import { LoaderCircle, type LucideProps } from 'lucide-react'
import { cn } from './cn'

/** 14 px wide; a word beside it says what is under way. */
export function Spinner({ className, ...icon }: LucideProps) {
  return <LoaderCircle className={cn('animate-spin', className)} {...icon} />
}
