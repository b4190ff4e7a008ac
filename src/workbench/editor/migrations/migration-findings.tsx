/*
 * Lists the findings of a check by severity, each with its line in the script and, if the caller
 * can apply it, a button for its fix. The component holds no text of its own: a click only passes
 * the fix to onFix, and the caller brings the changed script back as new props.
 */
import { CircleAlert, Info, TriangleAlert } from 'lucide-react'
import { Button } from '../../ui/button'
import type { LintFinding, LintFix } from './finding'

const MOST_FINDINGS = 100

const severities = {
  error: { Icon: CircleAlert, tone: 'text-danger-text', word: 'Error' },
  warn: { Icon: TriangleAlert, tone: 'text-warning-text', word: 'Warning' },
  info: { Icon: Info, tone: 'text-fg-2', word: 'Note' },
}

export interface MigrationFindingsProps {
  /**
   * The offsets of the findings are counted in this text to get line numbers.
   */
  sql: string
  findings: readonly LintFinding[]
  /**
   * Left out where the text cannot be changed; the rows then have no buttons.
   */
  onFix?: ((fix: LintFix) => void) | undefined
}

/** Errors first, each in the order of the script. */
export function MigrationFindings({ sql, findings, onFix }: MigrationFindingsProps) {
  const sorted = (['error', 'warn', 'info'] as const).flatMap((severity) =>
    findings.filter(({ rule }) => rule.severity === severity),
  )
  // Negative for a short list, hence the test for more than zero below. With 130 findings, 100 are
  // shown and "30 more" follows; being last in the order, notes are cut first.
  const hidden = sorted.length - MOST_FINDINGS
  return (
    <ul aria-label="Findings" className="flex flex-col gap-2">
      {sorted.slice(0, MOST_FINDINGS).map((finding) => (
        <FindingRow
          key={`${finding.rule.id} ${finding.start}`}
          finding={finding}
          line={lineAt(sql, finding.start)}
          onFix={onFix}
        />
      ))}
      {hidden > 0 && <li className="text-12 text-fg-2">{hidden.toLocaleString('en-US')} more</li>}
    </ul>
  )
}

function FindingRow({
  finding: { rule, message, fix },
  line,
  onFix,
}: Pick<MigrationFindingsProps, 'onFix'> & { finding: LintFinding; line: number }) {
  const { Icon, tone, word } = severities[rule.severity]
  return (
    <li className="flex items-start gap-2 text-12/4.5">
      <Icon aria-label={word} className={`mt-0.5 size-3.5 ${tone}`} />
      <div className="min-w-0 flex-1 wrap-anywhere select-text">
        <div className="flex items-baseline justify-between gap-2">
          <strong className="font-semibold">{rule.title}</strong>
          <span className="shrink-0 text-11 text-fg-2 tabular-nums">line {line}</span>
        </div>
        <p className="text-fg-2">{message}</p>
        {fix && onFix && (
          <Button type="button" size="xs" className="mt-1" onClick={() => onFix(fix)}>
            {fix.label}
          </Button>
        )}
      </div>
    </li>
  )
}

function lineAt(sql: string, offset: number): number {
  let line = 1
  let at = sql.indexOf('\n')
  while (at >= 0 && at < offset) {
    line++
    at = sql.indexOf('\n', at + 1)
  }
  return line
}
