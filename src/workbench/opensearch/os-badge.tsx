/*
 * Hands the tone on only if there is one, and otherwise omits the prop.
 */
import type { ReactNode } from 'react'
import { Badge, type BadgeTone } from '../ui/badge'

export function OsBadge({ tone, children }: { tone?: BadgeTone; children: ReactNode }) {
  return <Badge {...(tone && { tone })}>{children}</Badge>
}
