// What the assistant may do unasked: change the view of a table, and read the rows of this connection.

import { ChevronDown, Eye, Hand, Lock, LockOpen } from 'lucide-react'
import type { ReactNode } from 'react'
import { isAiRowDataAllowed } from '../../../shared/ai/ai-sharing'
import { useActiveConnectionLabel } from '../../store/presentation/connection-label'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { ChoiceGroup, ChoiceItem, ChoiceMenu } from './choice-menu'

/**
 * Icon, label, spoken name and both ticks derive from the one stored setting, so they cannot
 * disagree. The chip disappears in the narrowest layout, where MoreControls offers `ViewsChoices`
 * instead.
 */
export function ViewsChip() {
  const isApplied = useSession((session) => session.settings.aiAutoApplyViews)
  return (
    <Chip
      icon={isApplied ? <Eye /> : <Hand />}
      label={isApplied ? 'Views: apply' : 'Views: ask'}
      name={`View changes: ${isApplied ? 'applied at once' : 'ask first'}. Change`}
      menu="View changes"
      className="@max-[240px]/controls:hidden"
    >
      <ChoiceItem
        staysOpen
        icon={<Hand />}
        label="Ask first"
        detail="The agent shows a card. Nothing changes until you approve it."
        isChosen={!isApplied}
        onChoose={() => applyViews(false)}
      />
      <ChoiceItem
        staysOpen
        icon={<Eye />}
        label="Apply view changes at once"
        detail="Columns, sort, filters and row count change right away, with Undo. Queries and data changes still ask."
        isChosen={isApplied}
        onChoose={() => applyViews(true)}
      />
    </Chip>
  )
}

/** Offers the choice of `ViewsChip` among others in a menu, where there is no room for its own button. */
export function ViewsChoices() {
  // Reads the same setting as `ViewsChip` and writes through the same function, so either place
  // shows a choice made in the other.
  const isApplied = useSession((session) => session.settings.aiAutoApplyViews)
  // Object.entries keeps the order written here, so "Ask first" comes first. Each key is both the
  // label and the React key and must stay unique.
  const choices = { 'Ask first': false, 'Apply at once': true }
  return (
    <ChoiceGroup label="View changes">
      {Object.entries(choices).map(([label, applies]) => (
        <ChoiceItem
          key={label}
          staysOpen
          label={label}
          isChosen={applies === isApplied}
          onChoose={() => applyViews(applies)}
        />
      ))}
    </ChoiceGroup>
  )
}

/**
 * Does not wait for the update. The rows show the new choice once the setting in the store
 * changes.
 */
function applyViews(aiAutoApplyViews: boolean): void {
  void useSession.getState().updateSettings({ aiAutoApplyViews })
}

export function RowDataChip() {
  // Undefined while no connection is active. The chip is still drawn then, with "this connection"
  // as the name.
  const id = useSession((session) => session.activeConfig?.id)
  const name = useActiveConnectionLabel() ?? 'this connection'
  // Consent is kept for each connection by its id, so the chip can change from on to off when the
  // user switches connections.
  const isOn = useSession((session) => isAiRowDataAllowed(id, session.settings.connectionAiRowData))
  // Without an active connection this is false, and the warning below is left out. The warning
  // depends on the tag alone and shows whether row data is on or off.
  const isProduction = useSession(
    ({ settings }) => id !== undefined && settings.connectionTags[id] === 'prod',
  )
  return (
    <Chip
      icon={isOn ? <LockOpen /> : <Lock />}
      label={`Row data ${isOn ? 'on' : 'off'}`}
      name={`Row data for the AI: ${isOn ? 'on' : 'off'} for ${name}. Change`}
      menu="Row data"
    >
      <ChoiceItem
        staysOpen
        icon={<Lock />}
        label="Names only"
        detail="The AI sees table and column names, never the values in your rows."
        isChosen={!isOn}
        onChoose={() => allowRowData(false)}
      />
      <ChoiceItem
        staysOpen
        icon={<LockOpen />}
        label="Let the AI read rows"
        detail={`Results of the agent's queries go to the model, masked and capped at 50 rows. Only for ${name}.`}
        isChosen={isOn}
        onChoose={() => allowRowData(true)}
      />
      {isProduction && (
        <p className="px-2 pt-1 pb-1.5 text-12 text-warning-text">
          This connection is tagged production. Turning this on also sends its schema names.
        </p>
      )}
    </Chip>
  )
}

/**
 * Reads the state at the time of the click, not of the last render, so the choice lands on the
 * connection that is active now.
 */
function allowRowData(allowed: boolean): void {
  const { activeConfig, settings, updateSettings } = useSession.getState()
  // There is no id to store the choice under, so the click changes nothing.
  if (!activeConfig) return
  // Copies the other connections' entries, because the whole map is handed over as the new value.
  // With { a: true } stored and b active, choosing "Names only" gives { a: true, b: false }.
  const connectionAiRowData = { ...settings.connectionAiRowData, [activeConfig.id]: allowed }
  void updateSettings({ connectionAiRowData })
}

interface ChipProps {
  icon: ReactNode
  /**
   * Also the tooltip, so it can still be read when only the icon is left.
   */
  label: string // shown where there is room
  /**
   * The spoken name of the button. It has to say everything, since the visible label may be
   * hidden.
   */
  name: string
  /**
   * The spoken name of the menu that opens, not of the button.
   */
  menu: string
  className?: string
  children: ReactNode
}

/**
 * The shared frame of both chips: a button that opens a menu with the given rows. In a narrow
 * composer the label and the arrow go and the icon stays, so the icon must show the current state
 * by itself.
 */
function Chip({ icon, label, name, menu, className, children }: ChipProps) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          aria-label={name}
          title={label}
          className={cn('shrink-0 gap-1 px-1.25', className)}
        >
          {icon}
          <span className="@max-[400px]/controls:hidden">{label}</span>
          <ChevronDown className="size-3 @max-[400px]/controls:hidden" />
        </Button>
      </PopoverTrigger>
      <ChoiceMenu aria-label={menu} className="w-70">
        {children}
      </ChoiceMenu>
    </Popover>
  )
}
