import type { ComponentProps } from 'react'
import { cn } from './cn'

const look = cn(
  'inline-flex items-center justify-center gap-1.5 rounded-sm text-13 whitespace-nowrap',
  'transition-colors duration-(--dur-fast) outline-none focus-visible:shadow-focus',
  'active:transition-none', // a press shows at once, and no fading shares its frame with what it opens
  // A disabled button still takes the pointer, so that its tooltip can say why.
  'disabled:cursor-not-allowed disabled:opacity-40 aria-disabled:opacity-40',
  '[&_svg]:pointer-events-none',
)

const variants = {
  primary: 'bg-primary font-medium text-on-primary not-disabled:hover:bg-primary-hover',
  secondary: cn(
    'bg-control not-disabled:hover:bg-control-hover not-disabled:active:bg-control-active',
    'not-disabled:aria-pressed:bg-control-active not-disabled:data-[state=open]:bg-control-active',
  ),
  outline: cn(
    'inset-ring inset-ring-line-strong focus-visible:inset-ring-transparent',
    'not-disabled:hover:bg-hover not-disabled:active:bg-control',
    'not-disabled:aria-pressed:bg-control not-disabled:data-[state=open]:bg-control',
  ),
  ghost: cn(
    'text-fg-2 not-disabled:hover:bg-control not-disabled:hover:text-fg',
    'not-disabled:active:bg-control-active not-disabled:active:text-fg',
    'not-disabled:aria-pressed:bg-control-active not-disabled:aria-pressed:text-fg',
    'not-disabled:data-[state=open]:bg-control-active not-disabled:data-[state=open]:text-fg',
  ),
  destructive: cn(
    'bg-danger-fill font-medium text-white',
    'not-disabled:hover:bg-[color-mix(in_srgb,var(--danger-fill)_88%,black)]',
  ),
  link: cn(
    'h-auto rounded-xs px-0 text-accent-text underline-offset-2 not-disabled:hover:underline',
    'focus-visible:shadow-none focus-visible:outline-2 focus-visible:outline-offset-3 focus-visible:outline-accent focus-visible:outline-solid',
  ),
}

const icon12 = "[&_svg:not([class*='size-'])]:size-3"
const icon16 = "[&_svg:not([class*='size-'])]:size-4"

// Icons are 14 px wide where a size does not say otherwise.
const sizes = {
  xs: cn('h-5.5 px-2 text-12', icon12),
  sm: 'h-6 px-2.5',
  default: 'h-7 px-3',
  lg: cn('h-8 px-4', icon16),
  pill: 'h-6 shrink-0 px-2.5',
  icon: cn('size-7', icon16),
  'icon-sm': 'size-6',
  'icon-24': 'size-6 shrink-0',
  'icon-xs': cn('size-5.5', icon12),
}

export interface ButtonLook {
  variant?: keyof typeof variants
  size?: keyof typeof sizes
}

export function buttonVariants({ variant = 'secondary', size = 'default' }: ButtonLook = {}) {
  return cn(look, sizes[size], variants[variant])
}

/**
 * Sets no `type`: inside a form, say "submit" for the submitting button and "button" for the others. A button that
 * runs something takes no press before the user can have read it; `data-runs` says so of one that does not look it.
 */
export function Button({
  variant,
  size,
  className,
  ...button
}: ButtonLook & ComponentProps<'button'>) {
  const runs = variant === 'primary' || variant === 'destructive'
  return (
    <button
      data-runs={runs ? '' : undefined}
      className={cn(buttonVariants({ variant, size }), className)}
      {...button}
    />
  )
}
