import { Check } from 'lucide-react'
import { useState } from 'react'
import { useSession } from '../../store/use-session'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { SearchList } from '../../ui/search-list'
import { CapsuleButton, Sep } from './capsule-parts'

/** A segment of the capsule: the current schema, and behind it the others, found by a few letters. */
export function SchemaSwitcher({ current }: { current: string }) {
  const schemas = useSession((session) => session.schema?.schemas) ?? []
  const setCurrentSchema = useSession((session) => session.setCurrentSchema)
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Sep className={HIDDEN_WHEN_DROPPED} />
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <CapsuleButton title="Switch schema" className={HIDDEN_WHEN_DROPPED}>
            {current}
          </CapsuleButton>
        </PopoverTrigger>
        <PopoverContent sideOffset={8} aria-label="Schemas" className="w-60 p-0">
          <SearchList
            label="Schemas"
            placeholder="Search schemas…"
            items={schemas}
            textOf={({ name }) => name}
            isChosen={({ name }) => name === current}
            empty="No matching schemas"
            maxHeight={300}
            onChoose={({ name }) => {
              setOpen(false)
              setCurrentSchema(name)
            }}
          >
            {({ name }) => (
              <>
                <span className="min-w-0 flex-1 truncate font-mono text-12">{name}</span>
                {name === current && <Check className="size-3.5" />}
              </>
            )}
          </SearchList>
        </PopoverContent>
      </Popover>
    </>
  )
}

const HIDDEN_WHEN_DROPPED = 'in-data-[dropped~=schema]:hidden'
