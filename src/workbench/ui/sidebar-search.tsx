import { Search, X } from 'lucide-react'
import { useRef, type KeyboardEventHandler, type ReactNode, type Ref } from 'react'
import { Button } from './button'
import { cn } from './cn'

export interface SidebarSearchProps {
  value: string
  onChange: (value: string) => void
  placeholder: string
  ariaLabel?: string // else the placeholder without its "…"
  disabled?: boolean
  onKeyDown?: KeyboardEventHandler<HTMLInputElement>
  inputRef?: Ref<HTMLInputElement>
  combobox?: { listId: string; activeId: string | undefined } // when its keys choose from a list
  className?: string
}

/** A search box for a list, in sidebars and elsewhere. */
export function SidebarSearch({
  value,
  onChange,
  placeholder,
  ariaLabel = placeholder.replace(/…$/, ''),
  disabled,
  onKeyDown,
  inputRef,
  combobox,
  className,
}: SidebarSearchProps) {
  const box = useRef<HTMLDivElement>(null)
  return (
    <div
      ref={box}
      className={cn(
        'flex h-6.5 min-h-6.5 w-full min-w-0 items-center gap-1.5 rounded-sm bg-control pr-0.5 pl-2',
        'focus-within:shadow-focus has-disabled:opacity-40',
        className,
      )}
    >
      <Search className="text-fg-3" />
      <input
        ref={inputRef}
        type="search"
        value={value}
        placeholder={placeholder}
        aria-label={ariaLabel}
        {...(combobox && {
          role: 'combobox',
          'aria-expanded': true,
          'aria-controls': combobox.listId,
          'aria-activedescendant': combobox.activeId,
        })}
        disabled={disabled}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
        className="h-full min-w-0 flex-1 text-13 outline-none placeholder:text-fg-3 disabled:cursor-not-allowed"
      />
      {value !== '' && (
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          aria-label="Clear search"
          onClick={() => {
            onChange('')
            box.current?.querySelector('input')?.focus() // the button disappears, and the user goes on typing
          }}
        >
          <X />
        </Button>
      )}
    </div>
  )
}

/** The row above a sidebar list: its search box and its buttons. */
export function SidebarSearchRow({ children }: { children: ReactNode }) {
  return <div className="flex h-9 shrink-0 items-center gap-1 px-2">{children}</div>
}
