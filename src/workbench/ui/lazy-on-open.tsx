import { Suspense, useState, type ReactNode } from 'react'

/** Keeps a dialog out of the page until it is first opened, and in it from then on. */
export function LazyOnOpen({
  open,
  fallback = null,
  children,
}: {
  open: boolean
  fallback?: ReactNode
  children: ReactNode
}) {
  const [opened, setOpened] = useState(open)
  if (open && !opened) setOpened(true)
  return opened && <Suspense fallback={fallback}>{children}</Suspense>
}
