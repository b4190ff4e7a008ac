/*
 * Lists lint findings by severity, up to a fixed number, with a last line that counts the rest.
 * Each row takes its icon, colour and spoken word from one table keyed by severity. Nothing is
 * stored here: the buttons hand the fix or the finding back to the caller, and a button appears
 * only when its callback was given.
 */
import { CircleAlert, Info, TriangleAlert } from 'lucide-react'
import { Button } from '../ui/button'
import type { LintFinding, LintFix } from './finding'

/**
 * The cut comes after sorting, so notes and warnings give way before errors do.
 */
const MOST_FINDINGS = 100

const severities = {
  error: { Icon: CircleAlert, tone: 'text-danger-text', word: 'Error' },
  warn: { Icon: TriangleAlert, tone: 'text-warning-text', word: 'Warning' },
  info: { Icon: Info, tone: 'text-fg-2', word: 'Note' },
}

export interface FindingListProps {
  findings: readonly LintFinding[]
  onFix?: ((fix: LintFix) => void) | undefined
  onShow?: ((finding: LintFinding) => void) | undefined
}

/** Errors first, each in the order of the script. */
export function FindingList({ findings, onFix, onShow }: FindingListProps) {
  // One pass for each severity, and filter keeps the order it finds: warning A, error B, warning C
  // become B, A, C.
  const sorted = (['error', 'warn', 'info'] as const).flatMap((severity) =>
    findings.filter(({ rule }) => rule.severity === severity),
  )
  // With 130 findings this is 30, and the last line says so; with 40 it is -60, and no line is
  // drawn.
  const hidden = sorted.length - MOST_FINDINGS
  return (
    <ul aria-label="Findings" className="flex flex-col gap-2">
      {sorted.slice(0, MOST_FINDINGS).map((finding) => (
        <FindingRow
          key={`${finding.rule.id} ${finding.start}`}
          finding={finding}
          onFix={onFix}
          onShow={onShow}
        />
      ))}
      {hidden > 0 && <li className="text-12 text-fg-2">{hidden.toLocaleString('en-US')} more</li>}
    </ul>
  )
}

function FindingRow({
  finding,
  onFix,
  onShow,
}: Omit<FindingListProps, 'findings'> & { finding: LintFinding }) {
  const { rule, message, statement, fix } = finding
  const { Icon, tone, word } = severities[rule.severity]
  return (
    <li className="flex items-start gap-2 text-12/4.5">
      <Icon aria-label={word} className={`mt-0.5 size-3.5 ${tone}`} />
      <div className="min-w-0 flex-1 wrap-anywhere select-text">
        <strong className="font-semibold">{rule.title}</strong>
        <p className="text-fg-2">{message}</p>
        {(onShow || (fix && onFix)) && (
          <div className="mt-1 flex flex-wrap items-center gap-2">
            {fix && onFix && (
              <Button type="button" size="xs" onClick={() => onFix(fix)}>
                {fix.label}
              </Button>
            )}
            {onShow && (
              <Button type="button" size="xs" variant="ghost" onClick={() => onShow(finding)}>
                Show statement {statement}
              </Button>
            )}
          </div>
        )}
      </div>
    </li>
  )
}
