/*
 * Gathers the reasoning, speed and view choices in one menu behind a "…" button. CSS shows the
 * button only in the narrowest layout of the "controls" container, so it has to be rendered inside
 * that container. The rows come from the same modules as the chips they stand in for and write the
 * same settings.
 */
import { Ellipsis } from 'lucide-react'
import { IconButton } from '../../ui/icon-button'
import { MenuSeparator } from '../../ui/menu'
import { Popover, PopoverTrigger } from '../../ui/popover'
import type { AgentTraits } from '../models/agent-traits'
import { ChoiceMenu } from './choice-menu'
import { ViewsChoices } from './consent-chips'
import { TraitChoices } from './trait-choices'

export interface MoreControlsProps {
  traits: AgentTraits | undefined
  hasViews: boolean // the assistant may propose changes of views
}

/** The controls that a narrow composer has no room for. */
export function MoreControls({ traits, hasViews }: MoreControlsProps) {
  // Without either group the menu would open empty, so there is no button at all.
  if (!traits && !hasViews) return null
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton
          variant="plain"
          label="More composer controls"
          title={traits ? `More controls · ${traits.label}` : 'More controls'}
          className="hidden @max-[240px]/controls:inline-flex"
        >
          <Ellipsis />
        </IconButton>
      </PopoverTrigger>
      <ChoiceMenu aria-label="Composer controls" className="w-59">
        {traits && <TraitChoices traits={traits} />}
        {traits && hasViews && <MenuSeparator />}
        {hasViews && <ViewsChoices />}
      </ChoiceMenu>
    </Popover>
  )
}
