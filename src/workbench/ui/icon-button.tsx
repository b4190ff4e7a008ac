import type { ComponentProps } from 'react'
import { Button } from './button'

export interface IconButtonProps extends ComponentProps<'button'> {
  label: string // its name, and its tooltip unless `title` is given
  active?: boolean
  variant?: 'control' | 'plain'
}

export function IconButton({
  label,
  active = false,
  variant = 'control',
  title = label,
  ...button
}: IconButtonProps) {
  return (
    <Button
      type="button"
      variant={variant === 'control' ? 'secondary' : 'ghost'}
      size="icon-24"
      aria-label={label}
      aria-pressed={active || undefined}
      title={title}
      {...button}
    />
  )
}
