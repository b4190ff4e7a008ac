import { useEffect, type ReactNode } from 'react'
import type { AiProvider } from '../../../shared/settings/settings-shape'
import { loadModels, modelListKey, useModelLists } from './model-lists'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { PickerPanel } from './picker-panel'

export interface PickerPopoverProps {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  side: 'top' | 'bottom'
  hasImages?: boolean // some wait to be sent
  children: ReactNode // the button
}

// Coding agents and local servers offer a few models, OpenRouter hundreds.
const sizes: Record<AiProvider, string> = {
  openrouter: 'h-110 max-h-(--radix-popover-content-available-height) w-140',
  local: 'max-h-[min(400px,var(--radix-popover-content-available-height))] w-100',
  codex: 'max-h-[min(344px,var(--radix-popover-content-available-height))] w-80',
  'claude-code': 'max-h-[min(344px,var(--radix-popover-content-available-height))] w-80',
}

/** The model picker behind a button. */
export function PickerPopover({
  isOpen,
  onOpenChange,
  side,
  hasImages = false,
  children,
}: PickerPopoverProps) {
  const provider = useSession((session) => session.settings.aiProvider)
  useFreshModels(isOpen)
  return (
    <Popover open={isOpen} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        side={side}
        aria-label="Choose a model"
        className={cn(
          'flex max-w-[calc(100vw-24px)] flex-col p-0',
          'data-[state=closed]:animate-none', // while fading, it would take the keys after the choice
          sizes[provider],
        )}
        onOpenAutoFocus={(event) => {
          event.preventDefault()
          ;(event.currentTarget as Element).querySelector('input')?.focus()
        }}
      >
        <PickerPanel hasImages={hasImages} onClose={() => onOpenChange(false)} />
      </PopoverContent>
    </Popover>
  )
}

/** Asks once for each provider that is shown, and again at an opening after there was no answer. */
function useFreshModels(isOpen: boolean): void {
  const key = useSession((session) => modelListKey(session.settings))
  useEffect(() => void loadModels(), [key])
  useEffect(() => {
    const { lists, isLoading } = useModelLists.getState()
    if (isOpen && !isLoading && lists.get(key)?.source === 'none') void loadModels()
  }, [isOpen, key])
}
