import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

// Our names for sizes and shadows. Without them `text-12` would pass for a colour and be dropped
// beside `text-fg-2`.
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['10', '11', '12', '13', '15', '20', '28'],
      radius: ['pill'],
      shadow: ['thumb', 'popover', 'dialog', 'focus'],
    },
  },
})

/** Joins class names, without the empty ones; of two that set the same property the later one wins. */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes))
}
