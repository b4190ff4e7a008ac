/*
 * Picks the view for a key by the kind of its model, which was settled earlier from the type and
 * the value. Collections go to the table along with the remaining props, strings and previews to
 * the string view, JSON to the plain text view, and the other kinds become a message. A mask
 * replaces the value before it is drawn, except in tables, which are not given one here.
 */
import { SquareTerminal } from 'lucide-react'
import { prettyJson } from '../../../shared/json-text'
import { formatBytes } from '../../base/format-bytes'
import { useSession } from '../../store/use-session'
import { EmptyState } from '../../ui/empty-state'
import { Pill } from '../../ui/pill'
import { Strip } from '../../ui/strip'
import { CollectionTable, type CollectionTableProps } from './collection-table'
import type { KeyViewModel } from './key-model'
import { StringBody, type StringView } from './string-body'
import { ElementText } from './element-text'

/**
 * Used only for the wording of the strip. The preview arrives already cut, so this number has to
 * match the size it was cut to.
 */
const PREVIEW_BYTES = 65_536

export interface KeyBodyProps extends Omit<CollectionTableProps, 'model'> {
  model: KeyViewModel
  masked: string | null // what presentation mode shows in place of a value that is no collection
  stringView: StringView
}

export function KeyBody({ model, masked, stringView, ...table }: KeyBodyProps) {
  switch (model.kind) {
    case 'table':
      return <CollectionTable model={model} {...table} />
    case 'string':
      return <StringBody cell={model.cell} masked={masked} view={stringView} />
    case 'json': {
      // The mask is chosen before formatting, so the stored text is not drawn when there is one.
      // If the result cannot be parsed as JSON, it is shown as it stands.
      const text = masked ?? model.text
      return <ElementText>{prettyJson(text) ?? text}</ElementText>
    }
    case 'large': {
      const { error, preview } = model.stub
      // A large value may come without a preview; then its error is the only thing to show.
      if (!preview) return <EmptyState title="Large value — not fetched" hint={error} />
      return (
        <>
          <Strip className="px-4 text-12 text-fg-2">
            {error} — showing the first {formatBytes(PREVIEW_BYTES)}.
          </Strip>
          <StringBody cell={preview} masked={masked} view="raw" />
        </>
      )
    }
    case 'error':
      return <EmptyState title="Could not read this key" hint={model.message} />
    case 'unsupported':
      return (
        <EmptyState
          title={`Unsupported type: ${model.typeName}`}
          hint="Module types (TimeSeries, Bloom, …) have no viewer yet — inspect them with their own commands in redis-cli."
          action={
            <Pill onClick={() => useSession.getState().openRedisCli()}>
              <SquareTerminal /> Open redis-cli
            </Pill>
          }
        />
      )
    case 'empty':
      return (
        <EmptyState title="Key not found" hint="It expired or was deleted. Refresh the sidebar." />
      )
  }
}
