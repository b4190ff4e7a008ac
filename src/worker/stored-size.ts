import { byteSize } from '../shared/byte-size'

/** The size of a file or a table, as the details of the structure show it: "1.5 KB", "150 KB". */
export function storedSize(bytes: number): string {
  const decimals = (value: number) => (value < 100 ? 1 : 0)
  return byteSize(bytes, { units: ['KB', 'MB', 'GB', 'TB', 'PB'], decimals })
}
