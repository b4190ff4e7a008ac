import { useState, type ReactNode } from 'react'

/** Keeps a dialog out of the page until it is first opened, and in it from then on. */
export function LazyOnOpen({ open, children }: { open: boolean; children: ReactNode }) {
  const [opened, setOpened] = useState(open)
  if (open && !opened) setOpened(true)
  return opened && children
}
