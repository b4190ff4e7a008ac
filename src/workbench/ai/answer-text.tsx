/*
 * Turns the text of an answer into React elements. parseFences cuts it into prose and code, prose
 * is cut further into paragraphs and code into blocks of lines, and the memoized parts at the
 * bottom compare plain strings. While an answer grows at its end, the earlier parts therefore keep
 * their text and are not rendered again. SQL blocks also offer to go into an editor tab, and
 * running one takes the same way first.
 */
import { Fragment, memo, useMemo, type ReactNode } from 'react'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { putSqlInTab } from '../store/ai/put-sql-in-tab'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { parseFences, type AnswerPiece, type CodePiece } from './parse-fences'

/** What the model wrote, as text: nothing in it is ever taken for markup or run by itself. */
export function AnswerText({ text }: { text: string }) {
  const pieces = useMemo(() => parseFences(text), [text])
  // The index can serve as key because an answer grows at its end, so earlier pieces keep their
  // places.
  return pieces.map((piece, index) =>
    piece.kind === 'code' ? (
      <Code key={index} lang={piece.lang} code={piece.code} isOpen={piece.isOpen} />
    ) : (
      <Prose key={index} text={piece.text} />
    ),
  )
}

/** Splits the text into paragraphs, so that new words do not cause a long answer to be laid out anew. */
function Prose({ text }: Omit<Extract<AnswerPiece, { kind: 'text' }>, 'kind'>) {
  // Cuts at blank lines and also right after a heading line, which often has no blank line below
  // it. "## Plan\nFirst" becomes "## Plan" and "First". The lookbehind leaves the heading's own
  // text in place.
  const paragraphs = text.trim().split(/\n\s*\n|\n(?<=^#{1,6} .+\n)/m)
  return paragraphs.map((paragraph, index) => <Paragraph key={index} text={paragraph} />)
}

const Paragraph = memo(function Paragraph({ text }: { text: string }) {
  // Matches when the whole paragraph is one heading line, since the dot does not cross a line
  // break. The number signs are dropped and all levels look alike.
  const heading = /^#{1,6} (.+)$/.exec(text)?.[1]
  return (
    <p className={cn('leading-5 wrap-anywhere whitespace-pre-wrap', heading && 'font-semibold')}>
      {(heading ?? text).split(MARKED).map((piece, index) => (
        <Fragment key={index}>{marked(piece)}</Fragment>
      ))}
    </p>
  )
})

/** Matches names in backticks and words between double stars, which most models write. */
const MARKED = /(`[^`\n]+`|\*\*[^*\n]+\*\*)/

/**
 * Splitting on a pattern with a capture group keeps the matches: "use `id` now" arrives here as
 * "use ", "`id`" and " now", and the middle piece loses its backticks.
 */
function marked(piece: string): ReactNode {
  if (piece.length > 2 && piece.startsWith('`')) {
    return <code className="font-mono text-12">{piece.slice(1, -1)}</code>
  }
  // Both ends are checked, so an opening "**" whose partner has not arrived stays as it was
  // written. The length rules out "****", which has nothing between the stars.
  const isStressed = piece.length > 4 && piece.startsWith('**') && piece.endsWith('**')
  return isStressed ? <strong className="font-semibold">{piece.slice(2, -2)}</strong> : piece
}

const Code = memo(function Code({ lang, code, isOpen }: Omit<CodePiece, 'kind'>) {
  // The buttons need both an open connection that speaks SQL and a block that passes for SQL.
  // isOpen means the closing fence is still to come: Run is then disabled, as half a statement
  // could do something else than the whole, while Insert stays available.
  const speaksSql = useSession((session) => isSqlEngine(session.activeConfig?.engine))
  return (
    <div className="min-w-0 rounded-sm bg-control">
      <div className="flex h-7 items-center gap-1 pr-1 pl-2.5">
        <span className="flex-1 font-mono text-11 text-fg-2">{lang || 'sql'}</span>
        {speaksSql && isSql(lang) && (
          <>
            <Button type="button" variant="ghost" size="xs" onClick={() => insert(code)}>
              Insert
            </Button>
            <Button
              type="button"
              variant="ghost"
              size="xs"
              data-runs=""
              disabled={isOpen}
              title={isOpen ? 'The end of this SQL has not arrived.' : undefined}
              onClick={() => run(code)}
            >
              Run
            </Button>
          </>
        )}
      </div>
      <pre className="overflow-x-auto px-2.5 pb-2 font-mono text-12/4.5">
        {inBlocks(code).map((block, index) => (
          <CodeLines key={index} lines={block} />
        ))}
      </pre>
    </div>
  )
})

const CodeLines = memo(function CodeLines({ lines }: { lines: string }) {
  return <span className="block min-w-max">{lines}</span>
})

/**
 * While code is arriving, only the last block changes, so at most this many lines are laid out
 * again for new text.
 */
const LINES_A_BLOCK = 50

/** Splits long code for the same reason as prose. */
function inBlocks(code: string): readonly string[] {
  // Trailing white space goes first, so that the line breaks before a closing fence do not become
  // empty lines.
  const lines = code.trimEnd().split('\n')
  const count = Math.ceil(lines.length / LINES_A_BLOCK)
  // 120 lines give three blocks of 50, 50 and 20. The line break between two blocks is dropped by
  // the join, and the block display of CodeLines takes its place.
  return Array.from({ length: count }, (_, index) =>
    lines.slice(index * LINES_A_BLOCK, (index + 1) * LINES_A_BLOCK).join('\n'),
  )
}

function isSql(lang: string): boolean {
  // A fence without a language counts as SQL, as do "SQL" and "postgresql". "mysql" does not,
  // because the pattern has to match from the first letter to the last.
  return /^(?:sql|postgres.*)?$/i.test(lang)
}

function insert(code: string): void {
  putSqlInTab(useSession.getState(), code)
}

/** Runs the code like the user's own, confirmations included. */
function run(code: string): void {
  // This has to come first: runQuery is given no SQL, so the code must already be in a tab.
  insert(code)
  void useSession.getState().runQuery({ all: true })
}
