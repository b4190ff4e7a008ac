import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import { Select as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'
import { fieldLook } from './field-look'

export const Select = Primitive.Root
export const SelectGroup = Primitive.Group
export const SelectValue = Primitive.Value

export function SelectTrigger({
  className,
  children,
  ...trigger
}: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      className={cn(
        fieldLook,
        'flex h-6.5 w-full min-w-0 items-center gap-1.5 px-2 text-left data-placeholder:text-fg-3',
        '[&>span]:min-w-0 [&>span]:flex-1 [&>span]:truncate',
        className,
      )}
      {...trigger}
    >
      {children}
      <ChevronDown className="size-3 text-fg-2" />
    </Primitive.Trigger>
  )
}

export function SelectContent({
  className,
  children,
  position = 'popper',
  ...content
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        position={position}
        sideOffset={4}
        collisionPadding={12}
        // The focus returns a moment after the choice, but not if the user has gone on to another field.
        onCloseAutoFocus={(event) => {
          if (document.activeElement !== document.body) event.preventDefault()
        }}
        className={cn(
          'z-50 max-h-[min(384px,var(--radix-select-content-available-height))] min-w-32 animate-popover overflow-hidden',
          'rounded-md bg-raised text-13 text-fg shadow-popover',
          position === 'popper' && 'min-w-[max(128px,var(--radix-select-trigger-width))]',
          className,
        )}
        {...content}
      >
        <Primitive.ScrollUpButton className="flex h-5 items-center justify-center text-fg-2">
          <ChevronUp className="size-3" />
        </Primitive.ScrollUpButton>
        <Primitive.Viewport className="p-1">{children}</Primitive.Viewport>
        <Primitive.ScrollDownButton className="flex h-5 items-center justify-center text-fg-2">
          <ChevronDown className="size-3" />
        </Primitive.ScrollDownButton>
      </Primitive.Content>
    </Primitive.Portal>
  )
}

export function SelectLabel({ className, ...label }: ComponentProps<typeof Primitive.Label>) {
  return (
    <Primitive.Label className={cn('px-2 pt-1 pb-0.5 text-11 text-fg-2', className)} {...label} />
  )
}

export function SelectItem({
  className,
  children,
  ...item
}: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      className={cn(
        'flex min-h-5.5 items-center gap-4 rounded-xs px-2 outline-none',
        'data-disabled:opacity-40 data-highlighted:bg-accent-fill data-highlighted:text-white',
        className,
      )}
      {...item}
    >
      <span className="min-w-0 flex-1 truncate">
        <Primitive.ItemText>{children}</Primitive.ItemText>
      </span>
      <Primitive.ItemIndicator>
        <Check className="size-3" />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  )
}
