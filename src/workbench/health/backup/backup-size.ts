import { byteSize } from '../../../shared/byte-size'

/** The size of a backup, rounded as one would say it: "1.5 KB", "12 GB". */
export function backupSize(bytes: number): string {
  const decimals = (value: number) => (value < 10 ? 1 : 0)
  return byteSize(bytes, { units: ['KB', 'MB', 'GB', 'TB'], decimals })
}
