// The files of a support bundle: what helps somebody else to find a fault, and nothing of the user's own.

import { counted } from '../../shared/plural'
import { redactSecrets } from '../../shared/redaction/redact-secrets'
import type { BundleFile, OptionsSchema } from '../../shared/support/support-bundle'
import { collectIdentities } from './identities'
import { createPrivacyFilter } from './privacy-filter'
import { hideInConnections, sanitizeConnections } from './sanitize-connections'
import { sanitizeSettings } from './sanitize-settings'
import { scrubLogLines } from './scrub-log-lines'

/**
 * Raw material for the bundle. Connections, settings and logs come in uncleaned, and
 * `buildSupportBundle` does all the removing.
 */
export interface BundleInput {
  readonly generatedAt: string
  readonly app: {
    readonly version: string
    readonly packaged: boolean
    readonly locale: string
    readonly platform: string
    readonly arch: string
    readonly osRelease: string
    readonly shell: string
    readonly browser: string
    readonly node: string
  }
  readonly active: { readonly engine: string; readonly serverVersion: string } | null
  readonly connections: readonly unknown[]
  readonly settings: Readonly<Record<string, unknown>>
  readonly mainLog: string
  readonly mainLogOld: string
  readonly workerLog: string
  /**
   * Null leaves the file out of the bundle, while an empty text still gives an empty file.
   */
  readonly updateHelperLog: string | null
  /**
   * Serves only to find and replace the name in the texts, and is not itself written to any file.
   */
  readonly osUser: string
}

const MAIN_LOG_LINES = 2_000
const WORKER_LOG_LINES = 1_000
const UPDATE_LOG_LINES = 200
const ERROR_LINES = 100
const LINES_BEFORE = 200 // read as well, since a statement or a key in the last lines may begin in them
/**
 * A bare "error" does not count, only `[error]`, since ordinary messages use the word too.
 * `\bcrash` has no boundary at its end, so "crashed" matches as well.
 */
const ERROR_LINE = /\[(?:error|fatal)\]|\b(?:uncaught|unhandled|fatal)\b|\bcrash|\[worker:err\]/i

type Text = [name: string, description: string, text: string]

/**
 * Cleans each log first, builds the texts from the cleaned parts, and passes every text through
 * redaction once more at the end.
 */
export function buildSupportBundle(input: BundleInput, options: OptionsSchema): BundleFile[] {
  const { app, active } = input
  // Collected from the raw connections and settings, so that a name can still be found in the logs
  // when sanitizing drops it from the JSON files.
  const filter = options.redactHostsAndUsers
    ? createPrivacyFilter(collectIdentities(input.connections, input.settings, input.osUser))
    : undefined
  // The order matters: cut, redact, scrub, cut again. For the worker log 1,200 lines are read and
  // cleaned, and the last 1,000 are kept. Cutting to 1,000 first could leave the end of a key
  // without the beginning by which it is recognized.
  const log = (text: string, lines: number) =>
    tailLines(scrubLogLines(redactSecrets(tailLines(text, lines + LINES_BEFORE))), lines)
  const mainLog = log(input.mainLog, MAIN_LOG_LINES)
  const mainLogOld = log(input.mainLogOld, MAIN_LOG_LINES)
  const workerLog = log(input.workerLog, WORKER_LOG_LINES)
  const safe = sanitizeConnections(input.connections)
  const connections = filter ? hideInConnections(safe, filter) : safe
  const system = {
    createdAt: input.generatedAt,
    app: { name: 'Ketrel', version: app.version, packaged: app.packaged, locale: app.locale },
    system: { platform: app.platform, arch: app.arch, osRelease: app.osRelease },
    runtime: { shell: app.shell, browser: app.browser, node: app.node },
    activeConnection: active,
  }
  // A list of no or one text, so that the file can be spread into `texts` or be absent.
  const updateLog =
    input.updateHelperLog === null ? [] : [log(input.updateHelperLog, UPDATE_LOG_LINES)]
  // An old log of nothing but white space counts as absent.
  const oldLog = mainLogOld.trim() === '' ? [] : [mainLogOld]
  // The errors are picked from the logs as cleaned above, not from the input.
  const texts: Text[] = [
    ['README.txt', 'What this bundle is and is not', readme(input, options.redactHostsAndUsers)],
    ['system.json', 'App, operating system and versions', json(system)],
    [
      'settings.json',
      'Your preferences, without secrets and without anything you wrote',
      json(sanitizeSettings(input.settings)),
    ],
    ['connections.json', 'Saved connections: no passwords, keys or tokens', json(connections)],
    ['logs/main.log', `Last ${counted(MAIN_LOG_LINES, 'line')} of the app log`, mainLog],
    ...oldLog.map((text): Text => [
      'logs/main.old.log',
      'The app log before the last rotation',
      text,
    ]),
    ['logs/worker.log', 'What the database worker printed since Ketrel started', workerLog],
    ...updateLog.map((text): Text => [
      'logs/update-helper.log',
      `Last ${UPDATE_LOG_LINES} lines of the update helper log`,
      text,
    ]),
    [
      'errors.txt',
      'The most recent error lines from the logs',
      recentErrors([mainLogOld, mainLog, workerLog]),
    ],
  ]
  return texts.map(([name, description, text]) => {
    // For the README and the JSON files this is the only pass of `redactSecrets`.
    const redacted = redactSecrets(text)
    const shown = filter ? filter.text(redacted) : redacted
    // Ends each file with a line break but leaves an empty one empty. The size is taken from this
    // final text in UTF-8, so "é" and its line break count as 3 bytes.
    const whole = shown === '' || shown.endsWith('\n') ? shown : `${shown}\n`
    return { name, description, text: whole, bytes: Buffer.byteLength(whole) }
  })
}

/**
 * Returns the last lines, joined by `\n` whatever the line ends were, and without a final one.
 * `count` must be above zero, since `slice(-0)` would return all lines.
 */
export function tailLines(text: string, count: number): string {
  if (text === '') return ''
  const lines = text.split(/\r?\n/)
  // "a\nb\n" splits into "a", "b" and "". Without this, the last line would be the empty one. Only
  // one is removed, so blank lines before it still count.
  if (lines.at(-1) === '') lines.pop()
  return lines.slice(-count).join('\n')
}

/**
 * Takes the logs in the order given and cuts from the front, so with more than 100 matches the
 * lines of the first log give way first. The caller therefore passes the old log first.
 */
function recentErrors(logs: readonly string[]): string {
  const lines = logs.flatMap((log) => log.split('\n')).filter((line) => ERROR_LINE.test(line))
  return lines.slice(-ERROR_LINES).join('\n')
}

function json(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

function readme({ generatedAt, app }: BundleInput, isHidden: boolean): string {
  return `Ketrel support bundle
Created ${generatedAt} by Ketrel ${app.version}.

What is in it
  system.json       app, operating system and versions
  settings.json     your preferences, minus secrets and anything
                    you wrote
  connections.json  saved connections: engine, host, port, database,
                    user, TLS and SSH settings (no passwords or keys)
  logs/             recent log lines of the app and its database
                    worker
  errors.txt        the most recent error lines from those logs

What is never in it
  Query results, row data, SQL you wrote or ran (history, snippets,
  saved queries, tabs), passwords, private keys, API keys, tokens
  and connection-string secrets.

${
  isHidden
    ? 'Host names, IP addresses, user names and e-mail addresses were\n' +
      'replaced with placeholders (host-1, user-1, ...).'
    : 'Host names and user names are included. Create the bundle again\n' +
      'with "Also hide host names and user names" to remove them.'
}

Ketrel does not send this file anywhere. You decide who gets it.
`
}
