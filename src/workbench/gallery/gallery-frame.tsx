import { useState, type ReactNode } from 'react'
import { applyTheme, THEME_NAMES } from '../base/appearance/apply-theme'
import { Segmented } from '../ui/segmented'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'

const asked = new URLSearchParams(location.search)

export function GalleryFrame({ sheets }: { sheets: ReactNode[] }) {
  const [sheet, setSheet] = useState(asked.get('sheet') ?? '1')
  const [mode, setMode] = useState<'light' | 'dark'>(asked.has('dark') ? 'dark' : 'light')
  const [palette, setPalette] = useState(asked.get('theme') ?? 'default')
  applyTheme(mode, palette)

  return (
    <div className="flex h-full flex-col bg-frame">
      {!asked.has('bare') && (
        <header className="flex h-13 shrink-0 items-center gap-3 px-4">
          <h1 className="mr-auto text-15 font-semibold">Controls</h1>
          <Segmented
            ariaLabel="Sheet"
            value={sheet}
            onChange={setSheet}
            options={[
              { value: '1', label: 'Controls' },
              { value: '2', label: 'Overlays and states' },
            ]}
          />
          <Segmented
            ariaLabel="Mode"
            variant="track"
            value={mode}
            onChange={setMode}
            options={[
              { value: 'light', label: 'Light' },
              { value: 'dark', label: 'Dark' },
            ]}
          />
          <Select value={palette} onValueChange={setPalette}>
            <SelectTrigger aria-label="Palette" className="w-40">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {THEME_NAMES.map((name) => (
                <SelectItem key={name} value={name}>
                  {name}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </header>
      )}
      <div className="min-h-0 flex-1 overflow-auto">{sheets[Number(sheet) - 1]}</div>
    </div>
  )
}

export function Card({
  title,
  bare = false,
  children,
}: {
  title: string
  bare?: boolean // on the frame's own ground
  children: ReactNode
}) {
  return (
    <section
      className={
        bare ? 'px-2 pt-1' : 'rounded-lg bg-background px-4 pt-3 pb-4 ring-1 ring-line-soft'
      }
    >
      <h2 className="mb-2.5 text-12 font-semibold text-fg-2">{title}</h2>
      <div className="flex flex-col gap-3">{children}</div>
    </section>
  )
}

export function Line({ children }: { children: ReactNode }) {
  return <div className="flex flex-wrap items-center gap-x-3 gap-y-2">{children}</div>
}
