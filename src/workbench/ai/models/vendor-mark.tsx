import { Boxes } from 'lucide-react'
import { cn } from '../../ui/cn'
import { localFamily } from './local-family'
import { vendorLogo } from './vendor-logos'
import { OTHER_VENDORS } from './picker-items'

export interface VendorMarkProps {
  vendor: string
  name: string // of the vendor
  modelName?: string | undefined // tells the family of a model on this computer
  size?: number // px
  className?: string
}

/** A decoration beside the name of a model or its vendor. */
export function VendorMark({ vendor, name, modelName, size = 16, className }: VendorMarkProps) {
  const logo = vendorLogo(vendor === 'local' && modelName ? localFamily(modelName) : vendor)
  const box = cn('shrink-0', className)
  if (logo?.isPlain) {
    const mask = `url("${logo.address}") center / contain no-repeat`
    return (
      <span
        aria-hidden
        className={cn('bg-current', box)}
        style={{ width: size, height: size, mask }}
      />
    )
  }
  if (logo) {
    return (
      <img alt="" src={logo.address} width={size} height={size} draggable={false} className={box} />
    )
  }
  if (vendor === '' || vendor === OTHER_VENDORS)
    return <Boxes aria-hidden className={cn('text-fg-2', box)} />
  return (
    <span
      aria-hidden
      className={cn(
        'flex items-center justify-center rounded-xs bg-control font-semibold text-fg-2',
        box,
      )}
      style={{ width: size, height: size, fontSize: Math.round(size * 0.58) }}
    >
      {monogram(name)}
    </span>
  )
}

/** "DL" for "Dolphin Labs" and for "DolphinLabs", "D" for "dolphin". */
function monogram(name: string): string {
  const words = name.match(/[A-Z][a-z]+|[a-z]+|\d+/g) ?? []
  const letters = words.length > 1 ? words.slice(0, 2).map((word) => word[0]) : [name.trim()[0]]
  return letters.join('').toUpperCase() || '?'
}
