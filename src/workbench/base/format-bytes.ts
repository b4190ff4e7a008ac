import { byteSize, type SizeLook } from '../../shared/byte-size'

const USUAL: SizeLook = {
  units: ['KB', 'MB', 'GB'],
  decimals: (_, unit) => (unit === 'GB' ? 2 : 1),
}
const WHOLE_KILOBYTES: SizeLook = {
  units: ['KB', 'MB'],
  decimals: (_, unit) => (unit === 'KB' ? 0 : 1),
}

/** A size in the largest unit that leaves a figure before the point: "1.5 KB", "3.00 GB". */
export function formatBytes(bytes: number | null | undefined): string {
  return typeof bytes === 'number' && Number.isFinite(bytes) ? byteSize(bytes, USUAL) : '—'
}

/** A size of which nobody needs the last digit: "412 KB", "1.5 MB". */
export function formatRoughBytes(bytes: number): string {
  return byteSize(bytes, WHOLE_KILOBYTES)
}
