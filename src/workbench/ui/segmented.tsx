import type { KeyboardEvent, ReactNode } from 'react'
import { arrowTarget } from './arrow-target'
import { cn } from './cn'

export interface SegmentedOption<Value extends string = string> {
  value: Value
  label: ReactNode
  icon?: ReactNode
  title?: string
  disabled?: boolean
}

export interface SegmentedProps<Value extends string> {
  options: readonly SegmentedOption<Value>[]
  value: Value
  onChange: (value: Value) => void
  variant?: 'plain' | 'track' // plain switches views, track sets a value
  size?: 'sm' | 'md'
  stretch?: boolean
  ariaLabel?: string
  className?: string
}

export function Segmented<Value extends string>({
  options,
  value,
  onChange,
  variant = 'plain',
  size = 'md',
  stretch = false,
  ariaLabel,
  className,
}: SegmentedProps<Value>) {
  function chooseWithKeys(event: KeyboardEvent<HTMLElement>) {
    const enabled = options.filter((option) => !option.disabled)
    const position = enabled.findIndex((option) => option.value === value)
    const next = arrowTarget(event.key, ['ArrowLeft', 'ArrowRight'], position, enabled.length)
    const chosen = next === undefined ? undefined : enabled[next]
    if (!chosen) return
    event.preventDefault()
    onChange(chosen.value)
    const segment = event.currentTarget.children[options.indexOf(chosen)]
    if (segment instanceof HTMLElement) segment.focus()
  }

  return (
    <div
      role="tablist"
      aria-label={ariaLabel}
      onKeyDown={chooseWithKeys}
      className={cn(
        'shrink-0',
        stretch ? 'flex' : 'inline-flex',
        variant === 'track' ? 'h-6 rounded-sm bg-control p-0.5' : 'gap-1',
        className,
      )}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="tab"
          aria-selected={option.value === value}
          tabIndex={option.value === value ? 0 : -1}
          title={option.title}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
          className={cn(
            'inline-flex min-w-0 items-center justify-center gap-1.5 rounded-sm px-2.5 text-13 whitespace-nowrap text-fg-2',
            'transition-colors duration-(--dur-fast) outline-none focus-visible:shadow-focus',
            'not-disabled:hover:text-fg disabled:cursor-not-allowed disabled:opacity-40',
            stretch && 'flex-1',
            variant === 'track'
              ? 'h-5 rounded-xs aria-selected:bg-thumb aria-selected:shadow-thumb'
              : 'h-6.5 not-disabled:hover:bg-hover aria-selected:not-disabled:bg-selection',
            variant === 'plain' && size === 'sm' && 'h-6 px-2',
            'aria-selected:font-medium aria-selected:text-fg',
          )}
        >
          {option.icon}
          {option.label}
        </button>
      ))}
    </div>
  )
}
