import type { ReactNode } from 'react'
import { Notice } from '../../ui/notice'
import { OsBadge } from '../os-badge'

export function ProdNotice({ children }: { children?: ReactNode }) {
  return (
    <Notice tone="danger">
      This connection is tagged <OsBadge tone="danger">prod</OsBadge>. {children}
    </Notice>
  )
}
