/*
 * Draws the inside of one model row: name and badges above, details below, then the shortcut and
 * the favourite star. The provider decides the details: a coding agent's row shows the raw id and
 * whether it is the default, the others show vendor, context size and price along with tool and
 * image support. The colours react to the selection through group-aria-selected classes, so the
 * element around the row must carry the group class and aria-selected.
 */
import { Eye, Star, Wrench } from 'lucide-react'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import type { AiProvider } from '../../../shared/settings/settings-shape'
import { Badge } from '../../ui/badge'
import { cn } from '../../ui/cn'
import { Kbd } from '../../ui/kbd'
import { OptionButton } from '../../ui/option-button'
import { kbd } from '../../ui/shortcut'
import { toggleFavorite } from './choose-model'
import { isAgent } from './current-model'
import { describeModel, isNew } from './model-texts'
import { VendorMark } from './vendor-mark'

/**
 * The row holds no state. Its caller decides what is current, highlighted or a favourite, and
 * passes one time for use in each row.
 */
export interface ModelRowProps {
  model: AiModelSchema
  provider: AiProvider
  isCurrent: boolean
  isFavorite: boolean
  isHighlighted: boolean
  digit: number | undefined // chooses it, with Mod
  now: number // milliseconds
}

/**
 * Muted text that takes the row's own colour once the row is selected, so it stays legible on the
 * highlight.
 */
const quiet = 'text-fg-2 group-aria-selected:text-inherit'

/**
 * The rest, row, holds isFavorite and isHighlighted, which only the star needs.
 */
export function ModelRow({ model, provider, isCurrent, digit, now, ...row }: ModelRowProps) {
  const ofAgent = isAgent(provider)
  // An agent's list says itself what is new. For other providers the age decides: created at most
  // 30 days, or 2,592,000 seconds, before now.
  const isMarkedNew = ofAgent ? model.badge === 'new' : isNew(model, now)
  return (
    <>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="flex min-w-0 items-center gap-1.5">
          <span className={cn('truncate', isCurrent && 'font-medium')}>{model.name}</span>
          {isMarkedNew && <RowBadge>new</RowBadge>}
          {!ofAgent && <Abilities model={model} />}
        </span>
        <span className={cn('flex min-w-0 items-center gap-1 text-11', quiet)}>
          {ofAgent ? (
            <>
              <span className="truncate font-mono">{model.id}</span>
              {model.isDefault && <span className="shrink-0">· Default</span>}
            </>
          ) : (
            <>
              <VendorMark
                vendor={model.vendor}
                name={model.vendorName}
                modelName={model.name}
                size={12}
              />
              <span className="truncate">{describeModel(model)}</span>
            </>
          )}
        </span>
      </span>
      {digit !== undefined && (
        <Kbd className="bg-transparent text-fg-3 group-aria-selected:text-inherit">
          {kbd(String(digit))}
        </Kbd>
      )}
      {provider === 'openrouter' && <FavoriteButton model={model} {...row} />}
    </>
  )
}

/**
 * Tool support is shown either way, as an icon or as a warning, since a model without it can only
 * talk. Missing image support is left unsaid.
 */
function Abilities({ model: { tools, vision } }: { model: AiModelSchema }) {
  return (
    <>
      {tools ? (
        <span title="Supports tool calling" className={cn('flex', quiet)}>
          <Wrench aria-label="Supports tools" className="size-3" />
        </span>
      ) : (
        <RowBadge
          tone="warn"
          title="No tool calling: the agent cannot act on the workbench with this model"
        >
          No tools
        </RowBadge>
      )}
      {vision && (
        <span title="Accepts images" className={cn('flex', quiet)}>
          <Eye aria-label="Accepts images" className="size-3" />
        </span>
      )}
    </>
  )
}

/**
 * The caller's props are spread last, so a className passed in would replace these classes instead
 * of adding to them.
 */
function RowBadge(badge: Parameters<typeof Badge>[0]) {
  return (
    <Badge
      className="h-4 px-1 group-aria-selected:bg-white/20 group-aria-selected:text-inherit"
      {...badge}
    />
  )
}

function FavoriteButton({
  model,
  isFavorite,
  isHighlighted,
}: Pick<ModelRowProps, 'model' | 'isFavorite' | 'isHighlighted'>) {
  // A star that is not set is made transparent instead of being removed, so it keeps its width and
  // the name does not shift when the row is selected. A set star stays visible. The shortcut is
  // named only for adding, though the same key also removes.
  return (
    <OptionButton
      label={
        isFavorite ? `Remove ${model.name} from favourites` : `Add ${model.name} to favourites`
      }
      title={isFavorite ? 'Remove from favourites' : `Add to favourites (${kbd('D')})`}
      isPressed={isFavorite}
      isHighlighted={isHighlighted}
      onPress={() => toggleFavorite(model.id)}
      className={cn(
        'flex size-5.5 shrink-0 items-center justify-center rounded-xs outline-none hover:bg-white/20 focus-visible:shadow-focus',
        isFavorite ? quiet : 'opacity-0 group-aria-selected:opacity-100',
      )}
    >
      <Star className={cn(isFavorite && 'fill-current')} />
    </OptionButton>
  )
}
