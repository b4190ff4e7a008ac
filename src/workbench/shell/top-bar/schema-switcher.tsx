import { useSession } from '../../store/use-session'
import { Menu, MenuLabel } from '../../ui/menu'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { CapsuleButton, Sep } from './capsule-parts'

/** A segment of the capsule: the current schema, and the others behind it. */
export function SchemaSwitcher({ current }: { current: string }) {
  const schemas = useSession((session) => session.schema?.schemas) ?? []
  const setCurrentSchema = useSession((session) => session.setCurrentSchema)
  return (
    <>
      <Sep className={HIDDEN_WHEN_DROPPED} />
      <Popover>
        <PopoverTrigger asChild>
          <CapsuleButton title="Switch schema" className={HIDDEN_WHEN_DROPPED}>
            {current}
          </CapsuleButton>
        </PopoverTrigger>
        <PopoverContent sideOffset={8} className="w-60 p-0">
          <Menu aria-label="Schemas" className="max-h-75 overflow-y-auto">
            <MenuLabel>Schemas</MenuLabel>
            {schemas.map(({ name }) => (
              <MenuItem
                key={name}
                label={name}
                checked={name === current}
                className="font-mono text-12"
                onClick={() => setCurrentSchema(name)}
              />
            ))}
          </Menu>
        </PopoverContent>
      </Popover>
    </>
  )
}

const HIDDEN_WHEN_DROPPED = 'in-data-[dropped~=schema]:hidden'
