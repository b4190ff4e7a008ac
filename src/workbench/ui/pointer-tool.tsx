import type { ComponentProps } from 'react'

export interface PointerToolProps extends Omit<ComponentProps<'span'>, 'onClick' | 'title'> {
  tip: string
  onPress: () => void
}

/**
 * A small tool inside a tab or an option, which acts without choosing it. Screen readers take a tab as one
 * thing and find no button in it, so this is no button, and the caller has a key or a menu for the same.
 */
export function PointerTool({ tip, onPress, ...tool }: PointerToolProps) {
  return (
    <span
      aria-hidden
      data-tooltip={tip}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation()
        onPress()
      }}
      {...tool}
    />
  )
}
