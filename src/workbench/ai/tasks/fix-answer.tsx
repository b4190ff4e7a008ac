/*
 * Shows what came back for a failed statement: the explanation and a diff if there is a usable
 * fix, otherwise the start of the raw reply. It works from its props alone and changes nothing in
 * the editor. The hints below the diff tell why the fix should be copied in parts, either because
 * a secret has no place in it or because only the beginning was sent.
 */
import { Sparkles } from 'lucide-react'
import { isSameStatement, MOST_SQL_SENT, type SqlFix } from './fix-sql'
import { CodeBlock } from '../../ui/code-block'
import { Hint } from '../../ui/hint'
import { AnswerText } from '../answer-text'
import { StatementDiff } from './statement-diff'

const MOST_SHOWN = 600

/** What the assistant proposes for a failed statement, beside the statement itself. */
export function FixAnswer({
  failed,
  text,
  fix,
}: {
  failed: string
  text: string
  fix: SqlFix | undefined
}) {
  if (!fix) {
    return (
      <div className="flex flex-col gap-2">
        <h3 className="font-semibold">No usable fix came back.</h3>
        <CodeBlock className="font-sans">{text.slice(0, MOST_SHOWN)}</CodeBlock>
      </div>
    )
  }
  // Exactly 12,000 characters still count as whole; 12,001 are cut. The diff takes the same
  // beginning, or else the part that was not sent would show up as removed lines.
  const isCut = failed.length > MOST_SQL_SENT
  return (
    <div className="flex flex-col gap-2 select-text">
      <h3 className="flex items-center gap-1.5">
        <Sparkles className="text-fg-2" />
        <span className="font-semibold">Suggested fix</span>
        <span className="text-fg-2">· suggestion only, nothing was run</span>
      </h3>
      {fix.explanation && <AnswerText text={fix.explanation} />}
      {isSameStatement(fix.sql, failed) ? (
        <p>The assistant returned the same statement, so it found nothing to change.</p>
      ) : (
        <StatementDiff before={failed.slice(0, MOST_SQL_SENT)} after={fix.sql} />
      )}
      {!fix.hasSecrets && (
        <Hint>
          Passwords are not sent, and this answer leaves out where one belongs. Copy what you need
          from the fix.
        </Hint>
      )}
      {isCut && (
        <Hint>
          The statement is too long to be sent as a whole: only its first{' '}
          {MOST_SQL_SENT.toLocaleString()} characters were. Copy what you need from the fix.
        </Hint>
      )}
    </div>
  )
}
