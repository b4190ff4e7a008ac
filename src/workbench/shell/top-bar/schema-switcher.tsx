/*
 * Lets the user pick the current schema from a searchable popover inside the status capsule. The
 * list puts the connection's favourite schemas before the rest, and a star on each row adds or
 * removes a favourite. Choosing a row closes the popover, sets the schema in the session and
 * remembers it for the connection. Whether the segment is visible is left to CSS, which reacts to
 * the `data-dropped` words that `useCapsuleFit` writes on an ancestor.
 */
import { Check, Star } from 'lucide-react'
import { useMemo, useState } from 'react'
import { rememberSchema } from '../../store/slices/schema-slice'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { OptionButton } from '../../ui/option-button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { SearchList } from '../../ui/search-list'
import { CapsuleButton, Sep } from './capsule-parts'

/** A segment of the capsule: the current schema, and behind it the others, found by a few letters. */
export function SchemaSwitcher({ current }: { current: string }) {
  // Undefined until a schema is loaded; the list below is then empty.
  const schemas = useSession((session) => session.schema?.schemas)
  const connectionId = useSession((session) => session.activeConfig?.id ?? '')
  const favorites = useSession((session) => session.settings.favoriteSchemas[connectionId])
  // Splits the schemas in two, each part in its original order. With a, b and c loaded and c a
  // favourite, the list reads c, a, b.
  const [first, others] = useMemo(() => {
    // A connection without stored favourites gives undefined here, which `=== true` turns into a
    // plain false.
    const isFavorite = ({ name }: { name: string }) => favorites?.includes(name) === true
    const all = schemas ?? []
    return [all.filter(isFavorite), all.filter((schema) => !isFavorite(schema))]
  }, [schemas, favorites])
  const setCurrentSchema = useSession((session) => session.setCurrentSchema)
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Sep className={HIDDEN_WHEN_DROPPED} />
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <CapsuleButton
            title="Switch schema"
            className={cn(
              HIDDEN_WHEN_DROPPED,
              'in-data-[dropped~=object]:max-w-28 in-data-[dropped~=object]:shrink-0',
              'in-data-[dropped~=here]:max-w-14!',
            )}
          >
            {current}
          </CapsuleButton>
        </PopoverTrigger>
        <PopoverContent sideOffset={8} aria-label="Schemas" className="w-60 p-0">
          <SearchList
            label="Schemas"
            placeholder="Search schemas…"
            items={[...first, ...others]}
            textOf={({ name }) => name}
            isChosen={({ name }) => name === current}
            empty="No matching schemas"
            maxHeight={300}
            onChoose={({ name }) => {
              // Closing is done by hand, because `isOpen` is controlled here and a choice in the
              // list does not change it.
              setOpen(false)
              setCurrentSchema(name)
              rememberSchema(connectionId, name)
            }}
          >
            {({ name }, isHighlighted) => (
              <>
                <span className="min-w-0 flex-1 truncate font-mono text-12">{name}</span>
                {name === current && <Check className="size-3.5" />}
                <FavoriteButton
                  connectionId={connectionId}
                  name={name}
                  isHighlighted={isHighlighted}
                  isFavorite={favorites?.includes(name) === true}
                />
              </>
            )}
          </SearchList>
        </PopoverContent>
      </Popover>
    </>
  )
}

interface FavoriteButtonProps {
  connectionId: string
  name: string
  isFavorite: boolean
  isHighlighted: boolean
}

/** Favourites are listed first. */
function FavoriteButton({ connectionId, name, isFavorite, isHighlighted }: FavoriteButtonProps) {
  // The star of a schema that is no favourite is only made transparent until its row is
  // highlighted. It keeps its space, so the name beside it does not change width.
  return (
    <OptionButton
      label={isFavorite ? `Remove ${name} from favourites` : `Add ${name} to favourites`}
      title={isFavorite ? 'Remove from favourites' : 'Add to favourites'}
      isPressed={isFavorite}
      isHighlighted={isHighlighted}
      onPress={() => void useSession.getState().toggleFavoriteSchema(connectionId, name)}
      className={cn(
        '-mr-1 flex size-5 shrink-0 items-center justify-center rounded-xs outline-none focus-visible:shadow-focus',
        !isFavorite && 'opacity-0 group-data-highlighted/option:opacity-100',
      )}
    >
      <Star className={cn('size-3.5', isFavorite && 'fill-current')} />
    </OptionButton>
  )
}

/**
 * `~=` matches one whole word of the list, such as 'schema' in 'transport version schema'. Beside
 * the warning about SQL running elsewhere, `useCapsuleFit` does not drop 'schema', so the segment
 * stays and is narrowed instead.
 */
const HIDDEN_WHEN_DROPPED = 'in-data-[dropped~=schema]:hidden'
