// The work that earlier pages left behind, one file a connection, until the user has it back or does not
// want it. No damaged file may stop a start: it is put aside under another name.

import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { journalHasContent, RecoveryJournal } from '../../shared/recovery/recovery-journal'
import { mayRemoveByAge } from '../files/may-remove-by-age'
import { syncFolder, writeFileAtomic } from '../files/write-file-atomic'

const DAY_MS = 24 * 60 * 60 * 1_000
const PENDING_MAX_AGE_MS = 14 * DAY_MS
const RESTORED_MAX_AGE_MS = 7 * DAY_MS

/** The journal that the open page keeps up to date. */
export function liveJournalFile(dataFolder: string): string {
  return join(dataFolder, 'recovery', 'journal.json')
}

export function liveJournalHasEdits(dataFolder: string): boolean {
  return (readJournal(liveJournalFile(dataFolder))?.edits.length ?? 0) > 0
}

/** Sets aside the journal of a page that is gone, unless it is empty and would replace real work. */
export function stageJournal(dataFolder: string): void {
  const live = liveJournalFile(dataFolder)
  const journal = readJournal(live)
  if (!journal) return
  const pending = pendingFile(dataFolder, journal.connectionId)
  const earlier = readJournal(pending)
  if (earlier && journalHasContent(earlier) && !journalHasContent(journal)) {
    rmSync(live, { force: true })
    return
  }
  mkdirSync(dirname(pending), { recursive: true, mode: 0o700 })
  renameSync(live, pending) // needs no room on a full disk
  syncFolder(dirname(pending))
}

/** Newest first. Removes what has waited too long. */
export function readPending(dataFolder: string, now: number): RecoveryJournal[] {
  const folder = pendingFolder(dataFolder)
  if (!existsSync(folder)) return []
  const journals: RecoveryJournal[] = []
  const mayRemove = mayRemoveByAge(dataFolder, now)
  for (const name of readdirSync(folder)) {
    const file = join(folder, name)
    if (mayRemove && name.endsWith('.restored') && ageOf(file, now) > RESTORED_MAX_AGE_MS) {
      rmSync(file, { force: true })
    }
    const journal = name.endsWith('.json') ? readJournal(file) : undefined
    if (!journal) continue
    // Only work that was offered to the user gets too old: after a long holiday they have not seen the rest yet.
    const isOld = journal.offered && ageOf(file, now) > PENDING_MAX_AGE_MS
    if (mayRemove && isOld) rmSync(file, { force: true })
    else journals.push(journal)
  }
  return journals.toSorted((one, other) => other.savedAt - one.savedAt)
}

export function markOffered(dataFolder: string, journal: RecoveryJournal, offered: boolean): void {
  if ((journal.offered ?? false) === offered) return
  try {
    const text = JSON.stringify({ ...journal, offered })
    writeFileAtomic(pendingFile(dataFolder, journal.connectionId), text)
  } catch {
    // The work is then offered once more.
  }
}

export function removePending(dataFolder: string, connectionId?: string): void {
  if (connectionId === undefined) {
    rmSync(pendingFolder(dataFolder), { recursive: true, force: true })
  } else {
    rmSync(pendingFile(dataFolder, connectionId), { force: true })
  }
}

/** Keeps a journal whose work is restored for a while longer, without offering it again. */
export function keepAsRestored(dataFolder: string, connectionId: string, now: number): void {
  const file = pendingFile(dataFolder, connectionId)
  if (!existsSync(file)) return
  const kept = file.replace(/json$/, 'restored')
  try {
    renameSync(file, kept)
    utimesSync(kept, now / 1_000, now / 1_000)
  } catch {
    rmSync(file, { force: true })
  }
}

/** Removes half-written files at once and damaged journals after a while: both hold the user's data. */
export function removeRemains(dataFolder: string, now: number): void {
  const mayRemove = mayRemoveByAge(dataFolder, now)
  for (const folder of [dirname(liveJournalFile(dataFolder)), pendingFolder(dataFolder)]) {
    if (!existsSync(folder)) continue
    for (const name of readdirSync(folder)) {
      const file = join(folder, name)
      const isOld = name.endsWith('.corrupt') && ageOf(file, now) > PENDING_MAX_AGE_MS
      if ((mayRemove && isOld) || name.endsWith('.tmp')) rmSync(file, { force: true })
    }
  }
}

/** Undefined when there is none, or none that can be read. */
function readJournal(file: string): RecoveryJournal | undefined {
  let text
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
  try {
    return RecoveryJournal.parse(JSON.parse(text))
  } catch {
    quarantine(file)
    return undefined
  }
}

/** Puts a damaged journal aside. For two weeks from now, somebody may still save what is in it. */
function quarantine(file: string): void {
  try {
    renameSync(file, `${file}.corrupt`)
    utimesSync(`${file}.corrupt`, new Date(), new Date())
  } catch {
    // The next look at the folder skips the damaged file again.
  }
}

function pendingFolder(dataFolder: string): string {
  return join(dataFolder, 'recovery', 'pending')
}

function pendingFile(dataFolder: string, connectionId: string): string {
  const key = createHash('sha256').update(connectionId).digest('hex').slice(0, 32)
  return join(pendingFolder(dataFolder), `${key}.json`)
}

function ageOf(file: string, now: number): number {
  return now - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? now)
}
