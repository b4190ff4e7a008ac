/*
 * Draws one row of the model picker by switching on the kind of its item. Headers and models that
 * wait for an update are plain boxes without handlers, while the other kinds go through Option,
 * which adds the highlight, the pointer handling and the click. The row keeps no state: Option
 * reports the item's key through onPoint, and the highlight comes back as a prop.
 */
import { Check, ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../ui/cn'
import { Kbd } from '../../ui/kbd'
import { ModelRow, type ModelRowProps } from './model-row'
import type { PickerItem, SelectableItem } from './picker-items'

/**
 * The model is left out of the inherited props because the row takes it from its item.
 */
export interface PickerRowProps extends Omit<ModelRowProps, 'model'> {
  id: string
  item: PickerItem
  heightPx: number
  isHighlighted: boolean
  isCurrent: boolean
  onPoint: (key: string) => void
  onActivate: (item: SelectableItem) => void
}

/** A row of the model picker, of whatever kind. */
export function PickerRow({ item, heightPx, ...row }: PickerRowProps) {
  switch (item.kind) {
    case 'header':
      return (
        <div
          role="presentation"
          style={{ height: heightPx }}
          className="flex items-end px-2 pb-1 text-11 font-semibold text-fg-2"
        >
          {item.label}
        </div>
      )
    // Gets neither the id nor the handlers of Option, so pointing at it or clicking it does
    // nothing, yet it is still exposed as a disabled option.
    case 'update':
      return (
        <div
          role="option"
          aria-selected={false}
          aria-disabled
          style={{ height: heightPx }}
          className="flex flex-col justify-center pr-2 pl-7 opacity-40"
        >
          <span className="truncate">{item.name}</span>
          <span className="truncate text-11">Update Claude Code to v{item.needs} to use</span>
        </div>
      )
    case 'legacy':
      return (
        <Option {...row} item={item} heightPx={heightPx}>
          <Lead>
            <ChevronRight
              className={cn('size-3 text-fg-2 group-aria-selected:text-inherit', {
                'rotate-90': item.isOpen,
              })}
            />
          </Lead>
          <span className="truncate">
            {item.label} · {item.count}
          </span>
        </Option>
      )
    case 'typed':
      return (
        <Option {...row} item={item} heightPx={heightPx}>
          <Lead>{row.isCurrent && <Check aria-label="Current model" />}</Lead>
          <span className="min-w-0 flex-1 truncate">
            Use <span className="font-mono text-12">{item.id}</span>
          </span>
          <Kbd className="group-aria-selected:bg-white/20 group-aria-selected:text-inherit">
            Enter
          </Kbd>
        </Option>
      )
    // The label makes the name alone the accessible name of the option, in place of everything
    // that ModelRow renders.
    case 'model':
      return (
        <Option {...row} item={item} heightPx={heightPx} label={item.model.name}>
          <Lead>{row.isCurrent && <Check aria-label="Current model" />}</Lead>
          <ModelRow {...row} model={item.model} />
        </Option>
      )
  }
}

interface OptionProps extends Pick<
  PickerRowProps,
  'id' | 'heightPx' | 'isHighlighted' | 'isCurrent' | 'onPoint' | 'onActivate'
> {
  item: SelectableItem
  label?: string
  children: ReactNode
}

/**
 * Pointer moves are reported only while the row is not highlighted, so a pointer travelling within
 * it does not send the same key again and again.
 */
function Option({
  id,
  item,
  label,
  heightPx,
  isHighlighted,
  isCurrent,
  onPoint,
  onActivate,
  children,
}: OptionProps) {
  return (
    <div
      id={id}
      role="option"
      aria-label={label}
      aria-selected={isHighlighted}
      aria-current={isCurrent || undefined}
      aria-expanded={item.kind === 'legacy' ? item.isOpen : undefined}
      style={{ height: heightPx }}
      onPointerMove={() => !isHighlighted && onPoint(item.key)}
      onMouseDown={(event) => event.preventDefault()} // the focus stays in the search field
      onClick={() => onActivate(item)}
      className="group flex items-center gap-1.5 rounded-sm px-2 aria-selected:bg-accent-fill aria-selected:text-white"
    >
      {children}
    </div>
  )
}

/**
 * Keeps its width when empty, so that names line up with and without a check mark. In spacing
 * units, the row's padding of 2, this 3.5 and the gap of 1.5 add up to 7, the left padding of the
 * update row.
 */
function Lead({ children }: { children?: ReactNode }) {
  return <span className="flex w-3.5 shrink-0 justify-center">{children}</span>
}
