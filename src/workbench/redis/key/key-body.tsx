import { SquareTerminal } from 'lucide-react'
import { prettyJson } from '../../../shared/json-text'
import { formatBytes } from '../../base/format-bytes'
import { useTextMasking } from '../../store/presentation/use-text-masking'
import { useSession } from '../../store/use-session'
import { EmptyState } from '../../ui/empty-state'
import { Pill } from '../../ui/pill'
import { Strip } from '../../ui/strip'
import { lastPart } from '../key-label'
import { CollectionTable, type CollectionTableProps } from './collection-table'
import type { KeyViewModel } from './key-model'
import { StringBody, type StringView } from './string-body'
import { ValueText } from './value-text'

const PREVIEW_BYTES = 65_536

export interface KeyBodyProps extends Omit<CollectionTableProps, 'model'> {
  model: KeyViewModel
  stringView: StringView
}

export function KeyBody({ model, stringView, ...table }: KeyBodyProps) {
  const mask = useTextMasking()
  const name = lastPart(table.keyName)
  switch (model.kind) {
    case 'table':
      return <CollectionTable model={model} {...table} />
    case 'string':
      return <StringBody name={name} cell={model.cell} view={stringView} />
    case 'json': {
      const text = mask(name, model.text)
      return <ValueText>{prettyJson(text) ?? text}</ValueText>
    }
    case 'large': {
      const { error, preview } = model.stub
      if (!preview) return <EmptyState title="Large value — not fetched" hint={error} />
      return (
        <>
          <Strip className="px-4 text-12 text-fg-2">
            {error} — showing the first {formatBytes(PREVIEW_BYTES)}.
          </Strip>
          <StringBody name={name} cell={preview} view="raw" />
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
