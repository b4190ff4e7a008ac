/*
 * Lays out the row of controls below the message box and hands each click to a callback from its
 * parent. It keeps no state: whether sending, stopping or attaching is possible comes in as props,
 * and only the agent's traits are read from a hook. The same traits and hasViews go both to the
 * chips and to MoreControls, because CSS hides those chips at the width where that menu appears.
 * RowDataChip has no counterpart in the menu and shrinks to its icon instead.
 */
import { ArrowUp, Paperclip, Square } from 'lucide-react'
import type { ComponentProps } from 'react'
import { AI_MAX_IMAGES_PER_MESSAGE } from '../../../shared/ai/images'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { useAgentTraits } from '../models/agent-traits'
import { ModelPicker, type ModelPickerProps } from '../models/model-picker'
import { RowDataChip, ViewsChip } from './consent-chips'
import { MoreControls } from './more-controls'
import { TraitsChip } from './trait-choices'

export interface ComposerControlsProps {
  picker: ModelPickerProps
  hasViews: boolean // the assistant may propose changes of views
  /**
   * False disables the button just as isFull does, but only isFull changes the tooltip to name the
   * limit.
   */
  canAttach: boolean
  isFull: boolean // no more images fit
  onAttach: () => void
  isAnswering: boolean
  canSend: boolean
  onSend: () => void
  onStop: () => void
}

/** Everything below the message box. It folds in three steps, down to a panel of 240 px. */
export function ComposerControls({
  picker,
  hasViews,
  canAttach,
  isFull,
  onAttach,
  isAnswering,
  canSend,
  onSend,
  onStop,
}: ComposerControlsProps) {
  // Undefined leaves out the traits chip, and without views the "More" menu goes too.
  const traits = useAgentTraits()
  // The chips and MoreControls measure their folding widths against the container named
  // "controls". Rename it here and their variants no longer match.
  return (
    <div className="@container/controls px-1.5 pb-1.5">
      <div className="flex items-center gap-0.5">
        <ModelPicker {...picker} />
        {traits && <TraitsChip traits={traits} />}
        {hasViews && <ViewsChip />}
        <RowDataChip />
        <MoreControls traits={traits} hasViews={hasViews} />
        <IconButton
          variant="plain"
          label="Attach images"
          title={isFull ? `Up to ${AI_MAX_IMAGES_PER_MESSAGE} images per message` : ATTACH}
          disabled={!canAttach || isFull}
          onClick={onAttach}
          className="mr-1 ml-auto"
        >
          <Paperclip />
        </IconButton>
        {/* Two buttons, and not one that changes: the next key must not press the other. */}
        {isAnswering ? (
          <RoundButton
            key="stop"
            aria-label="Stop"
            data-runs={undefined} // it takes the place of "Send", and must work at once
            onClick={onStop}
            className="bg-fg text-background"
          >
            <Square className="size-2.5 fill-current" />
          </RoundButton>
        ) : (
          <RoundButton
            key="send"
            aria-label="Send (Enter)"
            disabled={!canSend}
            onClick={onSend}
            className="bg-accent-fill text-white"
          >
            <ArrowUp />
          </RoundButton>
        )}
      </div>
    </div>
  )
}

/**
 * Stands below the component that uses it, which works because it is read only on render, after
 * the module has loaded.
 */
const ATTACH =
  'Attach images (png, jpeg, webp, gif; a GIF sends its first frame). You can also paste or drop them.'

/**
 * Pulls className out so that it is merged with the round shape instead of replacing it.
 * Everything else is spread last and passed on, even a key whose value is undefined.
 */
function RoundButton({ className, ...button }: ComponentProps<'button'>) {
  return (
    <Button
      type="button"
      variant="primary"
      size="icon"
      className={cn('shrink-0 rounded-pill', className)}
      {...button}
    />
  )
}
