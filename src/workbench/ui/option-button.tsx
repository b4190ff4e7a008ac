import type { ReactNode } from 'react'

export interface OptionButtonProps {
  label: string
  title?: string // the label, unless given
  isPressed: boolean
  /** Tab leads from the search field to the button of the highlighted option alone. */
  isHighlighted: boolean
  onPress: () => void
  className?: string
  children: ReactNode
}

/** A small button in an option of a list, which acts without choosing the option. */
export function OptionButton({
  label,
  title = label,
  isPressed,
  isHighlighted,
  onPress,
  ...button
}: OptionButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      aria-pressed={isPressed}
      title={title}
      tabIndex={isHighlighted ? 0 : -1}
      onClick={(event) => {
        event.stopPropagation()
        onPress()
      }}
      // The list would take Enter for a choice.
      onKeyDown={(event) => ['Enter', ' '].includes(event.key) && event.stopPropagation()}
      {...button}
    />
  )
}
