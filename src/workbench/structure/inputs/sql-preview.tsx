import { MigrationCheckPanel } from '../../editor/migrations/migration-check-panel'
import { SqlText, type SqlTextProps } from './sql-text'

/** What a form is about to run, and what that does to those who use the database. */
export function SqlPreview({
  onBlockedChange,
  ...text
}: SqlTextProps & {
  onBlockedChange: (blocked: boolean) => void // whether the check holds it back
}) {
  const isChecked = text.error === null && text.sql.trim() !== ''
  return (
    <div className="flex min-w-0 flex-col gap-2">
      {isChecked && <MigrationCheckPanel sql={text.sql} onBlockedChange={onBlockedChange} />}
      <SqlText {...text} />
    </div>
  )
}
