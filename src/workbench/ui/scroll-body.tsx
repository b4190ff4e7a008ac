import { useEffect, useRef, type ComponentProps } from 'react'
import { cn } from './cn'
import { takeWaitingFocus } from './focus-work'

/** The body of a view that is read from top to bottom. It takes the focus, so that the keys scroll it. */
export function ScrollBody({ className, ...body }: ComponentProps<'div'>) {
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => takeWaitingFocus(box.current!), [])
  return (
    <div
      ref={box}
      tabIndex={0}
      data-work=""
      className={cn(
        'min-h-0 flex-1 overflow-y-auto outline-none',
        'focus-visible:outline-1 focus-visible:-outline-offset-1 focus-visible:outline-accent focus-visible:outline-solid',
        className,
      )}
      {...body}
    />
  )
}
