// Asks for confirmation when safe mode or the production tag holds back a statement or a commit.

import { useMemo, useState, type ReactNode } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { redactSqlSecrets } from '../../../shared/redaction/redact-error-text'
import { DANGER_WORDS, dangersOfSql, type Danger } from '../../../shared/sql/dangers-of-sql'
import { planSafeRunScript } from '../../../shared/sql/plan-safe-run-script'
import { codeStart } from '../../../shared/sql/sql-reading'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { useActiveConnectionLabel } from '../../store/presentation/connection-label'
import { useShownSecrets } from '../../store/presentation/use-shown-secrets'
import {
  clickhouseMutation,
  CLICKHOUSE_MUTATION_WARNING,
} from '../../store/safe-mode/clickhouse-mutation'
import { effectiveSafeMode } from '../../store/safe-mode/safe-mode-level'
import { statementFirstLine } from '../../safe-run/review-words'
import type { LostReferences, ProdGate } from '../../store/session/prod-gate'
import { useSession } from '../../store/use-session'
import { Checkbox } from '../../ui/checkbox'
import { CodeBlock } from '../../ui/code-block'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { ChoiceLabel } from '../../ui/label'

/**
 * StatementText slices to this length before it redacts and draws, so both steps work on a bounded
 * text. A text of exactly 5,000 is shown whole, and one of 5,001 ends in an ellipsis.
 */
const MOST_SHOWN = 5_000 // characters

/** Mounted once for the window. */
export function ProdGateDialog() {
  const gate = useSession((session) => session.prodGate)
  // Keeps the last gate after the store has set its own to null, so the closing dialog still has a
  // title and text. Setting state while rendering makes React render again at once, and the
  // comparison with the stored gate stops that from looping.
  const [asked, setAsked] = useState(gate)
  if (gate && gate !== asked) setAsked(gate) // stays in view while the dialog fades
  return asked && <GateQuestion gate={asked} open={gate !== null} />
}

/**
 * Has no key, so the same instance may serve one gate after another, and its state outlives a
 * single question.
 */
function GateQuestion({ gate, open }: { gate: ProdGate; open: boolean }) {
  const confirm = useSession((session) => session.confirmProdGate)
  const cancel = useSession((session) => session.cancelProdGate)
  const isCommit = gate.kind === 'commitEdits'
  const isProd = gate.reason === 'prod'
  // The script plan, the list and the statement text are built from this result, while useQuestion
  // reads the SQL of the gate itself.
  const sql = useShownSecrets(gate.tabId)(gate.sql)
  // A gate that is not a Safe Run has no plan, and a plan that fails counts as no statements. Both
  // then fall back to StatementText, as does a plan of one statement; the numbered list needs at
  // least two.
  const planned = gate.safe ? planSafeRunScript(sql) : undefined
  const statements = planned?.ok ? planned.statements : []
  const isScript = statements.length > 1
  const { lostReferences } = gate
  const engine = useSession((session) => session.activeConfig?.engine)
  const isInTransaction = useSession(({ txnState }) => txnState !== 'none')
  // Holds the gate for which the user unticked the box, not a plain flag. A later gate is another
  // object, so the comparison fails and the box is ticked again without any reset.
  const [givenUpBy, setGivenUpBy] = useState<ProdGate>() // each question begins anew
  // A table that is built anew has its rows back in the end. One that is emptied would leave references to nothing.
  const canKeepRows = lostReferences?.some(({ isParentKept }) => !isParentKept) === true
  // On by default where rows can be kept. With one dropped parent and no open transaction this is
  // true; unticking the box, or an open transaction, makes it false. The same value draws the
  // checkbox and goes to confirm, so what is shown is what is sent.
  const foreignKeysOff = canKeepRows && givenUpBy !== gate && !isInTransaction
  return (
    <ConfirmDialog
      open={open}
      onOpenChange={cancel}
      {...useQuestion(gate)}
      wide={isScript}
      details={
        isScript ? (
          <StatementList statements={statements} />
        ) : (
          !isCommit &&
          sql.trim() !== '' && (
            <>
              <StatementText sql={sql} engine={engine} />
              {lostReferences && (
                <LostRows
                  lostReferences={lostReferences}
                  canKeepRows={canKeepRows}
                  isInTransaction={isInTransaction}
                  keepsRows={foreignKeysOff}
                  onKeep={(keeps) => setGivenUpBy(keeps ? undefined : gate)}
                />
              )}
            </>
          )
        )
      }
      confirmLabel={isCommit ? 'Commit' : isProd ? 'Run anyway' : 'Run'}
      variant={isProd ? 'destructive' : 'primary'}
      onConfirm={() => confirm({ foreignKeysOff })}
    />
  )
}

/**
 * Keeps no state: the box shows what GateQuestion computed. Within a transaction keepsRows is
 * already false, so the box is both unticked and disabled, and the note below says why.
 */
function LostRows({
  lostReferences,
  canKeepRows,
  isInTransaction,
  keepsRows,
  onKeep,
}: {
  lostReferences: readonly LostReferences[]
  canKeepRows: boolean
  isInTransaction: boolean
  keepsRows: boolean
  onKeep: (keeps: boolean) => void
}) {
  return (
    <>
      <ul className="list-disc pl-4 wrap-anywhere">
        {lostReferences.map((lost) => (
          <li key={`${lost.table} ${lost.parent} ${lost.fate}`}>{fateOf(lost)}</li>
        ))}
      </ul>
      {canKeepRows && (
        <ChoiceLabel>
          <Checkbox
            checked={keepsRows}
            disabled={isInTransaction}
            onCheckedChange={(on) => onKeep(on === true)}
          />
          Keep these rows: turn foreign keys off while this runs
        </ChoiceLabel>
      )}
      {canKeepRows && isInTransaction && (
        <p className="text-fg-2">
          That cannot be done within a transaction. Cancel, and commit or roll back first.
        </p>
      )}
    </>
  )
}

/**
 * One row of orders, with parent users not kept and the fate "deleted", gives "Dropping users also
 * deletes 1 row of orders."
 */
function fateOf({ table, parent, isParentKept, rows, fate }: LostReferences): string {
  const some = `${rows.toLocaleString()} ${rows === 1 ? 'row' : 'rows'} of ${table}`
  const clearing = `${isParentKept ? 'Emptying' : 'Dropping'} ${parent}`
  // There is no default case. With strict null checks, a fate added to the type but not here is a
  // compile error, because the function must return a string.
  switch (fate) {
    case 'deleted':
      return `${clearing} also deletes ${some}.`
    case 'changed':
      return `${clearing} also changes ${some}, which then no longer refer to it.`
    case 'refused':
      return `${parent} cannot be ${isParentKept ? 'emptied' : 'dropped'} while ${some} refer to it.`
  }
}

/** Returns the title and the text of the question, from the first case that applies. */
function useQuestion({ sql, kind, reason, summary, lostReferences, dangers }: ProdGate): {
  title: string
  description: ReactNode
} {
  const connection = useSession((session) => session.activeConfig)
  const level = useSession(({ settings }) => effectiveSafeMode(settings, connection?.id))
  const name = useActiveConnectionLabel() ?? 'this connection'
  const isCommit = kind === 'commitEdits'
  const speaksSql = engineCaps(connection?.engine).sql

  // Stands first, so a mutation gets this warning whatever the reason of the gate, and even if
  // lost references came with it. The engine is checked before the SQL is examined.
  if (engineCaps(connection?.engine).asyncMutations && clickhouseMutation(sql) !== null) {
    return {
      title: 'Run an asynchronous mutation?',
      description: (
        <>
          {CLICKHOUSE_MUTATION_WARNING} Running it on <Name>{name}</Name>.
        </>
      ),
    }
  }
  if (lostReferences) {
    // One parent that is not kept is enough for "drop"; "empty" needs all of them to be kept.
    const verb = lostReferences.every(({ isParentKept }) => isParentKept) ? 'empty' : 'drop'
    return {
      title: `${verb === 'empty' ? 'Empty' : 'Drop'} what other tables refer to?`,
      description: (
        <>
          You&apos;re about to {verb} a table on <Name isProd={reason === 'prod'}>{name}</Name>{' '}
          whose rows others refer to.
        </>
      ),
    }
  }
  // A screen names what it is about to do; its statement alone may tell little.
  const task = kind === 'external' && summary && summary !== sql ? asSentence(summary) : undefined
  const named = reason === 'prod' ? dangers.filter((danger) => danger !== 'other') : dangers // that text says as much
  // Each phrase brings its own leading space, so the result can follow a full stop directly and
  // leaves no gap when there are no dangers.
  const harm = named.map((danger) => ` ${DANGER_WORDS[danger]}`).join('')
  if (reason === 'safe-mode') {
    // A commit, or a command of an engine without SQL, counts as one and is not split. The count
    // chooses the title through nameOf, and the singular or plural in the read-only text.
    const count = speaksSql && !isCommit ? splitSqlStatements(sql, connection?.engine).length : 1
    return {
      title: isCommit ? 'Commit changes?' : `Run ${speaksSql ? nameOf(count) : 'this command'}?`,
      description:
        level === 'read-only' ? (
          <>
            Safe mode is read-only on <Name>{name}</Name>, and{' '}
            {count > 1 ? 'one of these statements' : 'this statement'} calls a function Ketrel
            can&apos;t verify is read-only. It may write.
          </>
        ) : (
          <>
            {task && `${task}.`}
            {harm} Safe mode is asking before this runs on <Name>{name}</Name>. You can change the
            level in the connection&apos;s settings.
          </>
        ),
    }
  }
  // Shared by the production texts below, since the safe-mode case has returned by now.
  const target = (
    <>
      <Name isProd>{name}</Name> (tagged <span className="text-danger-text">prod</span>)
    </>
  )
  // Comes before the check for SQL, so an action with a summary of its own is described by it on
  // any engine.
  if (task) {
    return {
      title: 'Do this on production?',
      description: (
        <>
          {task}, on {target}.{harm}
        </>
      ),
    }
  }
  if (!speaksSql) {
    return {
      title: 'Run this command on production?',
      description: <>You&apos;re about to change data on {target}.</>,
    }
  }
  // Only engines with SQL get this far. The WHERE hint looks at the full list of dangers, so
  // "other" still brings it up although its phrase was left out above.
  return isCommit
    ? {
        title: 'Commit changes to production?',
        description: (
          <>
            You&apos;re about to write {summary ?? 'pending changes'} to {target} in one
            transaction.
          </>
        ),
      }
    : {
        title: 'Run destructive query on production?',
        description: (
          <>
            You&apos;re about to run a destructive statement on {target}.{harm} This may delete or
            rewrite data.
            {dangers.some((danger) => CHOOSES_BY_WHERE.has(danger)) && (
              <>
                {' '}
                Verify your <code className="font-mono text-12">WHERE</code> clause first.
              </>
            )}
          </>
        ),
      }
}

/**
 * Dangers for which the production text adds the advice to check the WHERE clause. A danger that
 * is not listed gets the general warning alone.
 */
const CHOOSES_BY_WHERE: ReadonlySet<Danger> = new Set([
  'delete',
  'deleteAll',
  'deleteWithoutWhere',
  'updateAll',
  'other',
])

/** Of a long script, the text may only hold comments that show how it begins. */
function nameOf(statementCount: number): string {
  // Splitting can find no statement at all, and "this statement" would then promise one.
  if (statementCount === 0) return 'this script'
  return statementCount === 1 ? 'this statement' : 'these statements'
}

/**
 * Removes one final full stop, because the callers go on with their own punctuation: "drop index
 * a." becomes "Drop index a", followed by a full stop or by ", on" and the target.
 */
function asSentence(summary: string): string {
  return summary.charAt(0).toUpperCase() + summary.slice(1).replace(/\.$/, '')
}

function Name({ isProd = false, children }: { isProd?: boolean; children: string }) {
  return (
    <span className={`font-mono font-semibold ${isProd ? 'text-danger-text' : 'text-fg'}`}>
      {children}
    </span>
  )
}

/**
 * Shows what would run: the caret may be in another statement than the user thinks. Of a long script, that is all that
 * safe mode asks about.
 */
function StatementText({ sql, engine }: { sql: string; engine: string | undefined }) {
  // The two levels named here show the whole text. At any other level a script is narrowed to its
  // dangerous statements.
  const asksAboutDangers = useSession(({ settings, activeConfig }) => {
    const level = effectiveSafeMode(settings, activeConfig?.id)
    return level !== 'confirm-writes' && level !== 'confirm-all'
  })
  // Splits and checks the script again only when the text, engine or level calls for it, not at
  // each render. Undefined means that the whole text is shown.
  const asked = useMemo(
    () => (asksAboutDangers ? dangerousIn(sql, engine) : undefined),
    [asksAboutDangers, sql, engine],
  )
  const shown = asked?.text ?? sql
  const text = redactSqlSecrets(shown.slice(0, MOST_SHOWN).trim())
  return (
    <>
      {asked && <p>{asked.which}:</p>}
      <CodeBlock role="region" aria-label="What would run" className="max-h-60 overflow-y-auto">
        {shown.length > MOST_SHOWN ? `${text}…` : text}
      </CodeBlock>
    </>
  )
}

/**
 * Gives undefined for an engine without SQL, for fewer than two statements and for a script
 * without dangers; the caller then shows everything.
 */
function dangerousIn(sql: string, engine: string | undefined) {
  const statements = engineCaps(engine).sql ? splitSqlStatements(sql, engine) : []
  if (statements.length < 2) return undefined
  const dangerous = statements.filter((statement) => dangersOfSql(statement, engine).length > 0)
  const [first] = dangerous
  if (first === undefined) return undefined
  const [count, of] = [dangerous.length.toLocaleString(), statements.length.toLocaleString()]
  // Used when exactly one statement is dangerous. An equal text elsewhere would be dangerous too
  // and make it two, so finding the first match is enough.
  const number = (statements.indexOf(first) + 1).toLocaleString()
  // With three statements of which the second is dangerous, this reads "Statement 2 of 3"; with
  // two dangerous ones, "2 of 3 statements". The text starts each at its code, so what leads up to
  // it does not use up the space.
  return {
    which: dangerous.length === 1 ? `Statement ${number} of ${of}` : `${count} of ${of} statements`,
    text: dangerous.map((statement) => statement.slice(codeStart(statement, engine))).join(';\n'),
  }
}

/**
 * Each row is cut to one line, and its tooltip holds the full statement. The index can serve as
 * the key because rows have no state and are not reordered here.
 */
function StatementList({ statements }: { statements: readonly string[] }) {
  return (
    <div className="flex min-h-0 flex-col gap-2">
      <p>
        This Safe Run has {statements.length.toLocaleString()} statements. They run in order in one
        transaction, and nothing is saved until you commit.
      </p>
      <ol className="max-h-60 overflow-y-auto rounded-sm bg-control py-1.5 font-mono text-12/5">
        {statements.map((statement, index) => (
          <li key={index} title={statement} className="flex gap-3 px-3">
            <span className="w-6 shrink-0 text-right text-fg-3 tabular-nums">{index + 1}</span>
            <span className="truncate">{statementFirstLine(statement)}</span>
          </li>
        ))}
      </ol>
    </div>
  )
}
