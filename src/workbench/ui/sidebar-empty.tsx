import type { ReactNode } from 'react'

export function SidebarEmpty({ title, hint }: { title: ReactNode; hint?: ReactNode }) {
  return (
    <div className="px-4 py-3 text-center">
      <p className="text-fg-2">{title}</p>
      {hint !== undefined && <p className="mt-1 text-12 text-fg-2">{hint}</p>}
    </div>
  )
}
