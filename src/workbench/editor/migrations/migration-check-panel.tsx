// What a change of the structure would do to those who use the database, before it is run.

import { useEffect, useEffectEvent, useId, useState } from 'react'
import { counted } from '../../../shared/plural'
import { settleDangers } from '../../store/safe-mode/settled-dangers'
import { Checkbox } from '../../ui/checkbox'
import { cn } from '../../ui/cn'
import type { LintFinding } from './finding'
import { MigrationFindings } from './migration-findings'
import { LockList } from './lock-list'
import { settledByCheck } from './settled-by-check'
import { UncheckedList } from './unchecked-list'
import { useMigrationCheck } from './use-migration-check'

export interface MigrationCheckPanelProps {
  sql: string
  /** Receives whether the text must not run yet. If given, the user has to accept errors with a tick. */
  onBlockedChange?: (blocked: boolean) => void
  className?: string
}

const nothing = { findings: [], locks: [], unchecked: [], keepingValues: [] }

/** Shows nothing when all statements were checked and there are neither findings nor locks. */
export function MigrationCheckPanel({ sql, onBlockedChange, className }: MigrationCheckPanelProps) {
  const running = useMigrationCheck(sql)
  const check = running?.check ?? nothing
  const { findings, locks, unchecked } = check
  const errors = findings.filter(({ rule }) => rule.severity === 'error')
  const asks = onBlockedChange !== undefined && errors.length > 0

  const errorsKey = JSON.stringify(errors.map(({ rule, message }) => [rule.id, message]))
  const [accepted, setAccepted] = useState('')
  const [acceptedSql, setAcceptedSql] = useState('')
  if (accepted && accepted !== errorsKey) setAccepted('') // other errors have to be read again
  const isAccepted = accepted === errorsKey
  const isBlocked = running !== undefined && ((asks && !isAccepted) || !running.isCurrent)

  const tell = useEffectEvent((blocked: boolean) => onBlockedChange?.(blocked))
  useEffect(() => tell(isBlocked), [isBlocked])
  useEffect(() => () => tell(false), [])
  const isCurrent = running?.isCurrent === true
  // The tick outlasts a change of the text that adds no error, but it may add a column that is dropped.
  const isTextAccepted = isAccepted && acceptedSql === sql
  useEffect(() => {
    if (isCurrent) return settleDangers(sql, settledByCheck(check, isTextAccepted))
  }, [sql, check, isCurrent, isTextAccepted])

  if (findings.length === 0 && locks.length === 0 && unchecked.length === 0) return null
  return (
    <section
      aria-label="Migration check"
      className={cn('flex flex-col gap-2.5 rounded-sm bg-control px-3 py-2.5', className)}
    >
      <header className="flex flex-wrap items-baseline gap-x-2 text-12">
        <h2 className="font-semibold">Migration check</h2>
        <span className="text-fg-2">{countFindings(findings)}</span>
      </header>
      {/* The tick below stays in sight. */}
      <div className="flex max-h-65 flex-col gap-2.5 overflow-y-auto">
        {locks.length > 0 && <LockList locks={locks} />}
        {findings.length > 0 && <MigrationFindings sql={sql} findings={findings} />}
        <UncheckedList unchecked={unchecked} />
      </div>
      {asks && (
        <AcceptRisks
          checked={isAccepted}
          onChange={(on) => {
            setAccepted(on ? errorsKey : '')
            setAcceptedSql(sql)
          }}
        />
      )}
    </section>
  )
}

function AcceptRisks({
  checked,
  onChange,
}: {
  checked: boolean
  onChange: (checked: boolean) => void
}) {
  const id = useId()
  return (
    <div className="flex items-center gap-2 text-12">
      <Checkbox id={id} checked={checked} onCheckedChange={(state) => onChange(state === true)} />
      <label htmlFor={id}>Run anyway. I understand the risks listed above.</label>
    </div>
  )
}

export function countFindings(findings: readonly LintFinding[]): string {
  const count = (severity: string, one: string, many: string) => {
    const number = findings.filter(({ rule }) => rule.severity === severity).length
    return number === 0 ? [] : [counted(number, one, many)]
  }
  return [
    ...count('error', 'error', 'errors'),
    ...count('warn', 'warning', 'warnings'),
    ...count('info', 'note', 'notes'),
  ].join(' · ')
}
