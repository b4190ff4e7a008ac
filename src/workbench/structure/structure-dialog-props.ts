/** Of a dialog that makes or fills a table. */
export interface StructureDialogProps {
  readonly open: boolean
  readonly schema: string // chosen at first
  readonly onClose: () => void
}
