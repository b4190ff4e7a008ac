// Where every process-wide message goes. Usable from the first line on; the log file joins in once
// the data folder is known. No secret is written, whatever the caller passes.

import { join } from 'node:path'
import { inspect } from 'node:util'
import { beginningOf } from '../../shared/redaction/beginning-of'
import { redactErrorText } from '../../shared/redaction/redact-error-text'
import { redactSecrets } from '../../shared/redaction/redact-secrets'
import { LogFile } from './log-file'
import { redactLogValue, withCauses } from './redact-log-value'

export interface Logger {
  info(...values: unknown[]): void
  warn(...values: unknown[]): void
  error(...values: unknown[]): void
}

type Level = keyof Logger

export const logger: Logger = {
  info: (...values) => write('info', values),
  warn: (...values) => write('warn', values),
  error: (...values) => write('error', values),
}

let file: LogFile | undefined

/** The first call decides where the log lies. */
export function initLogger(dataFolder: string): Logger {
  if (file) return logger
  // The program that read our output may be gone, which must not end us.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  const path = join(dataFolder, 'logs', 'main.log')
  try {
    file = new LogFile(path)
    logger.info('[ketrel] logger initialized at', path)
  } catch (error) {
    logger.error('[ketrel] there is no log file:', error)
  }
  return logger
}

function write(level: Level, values: unknown[]): void {
  const text = redactSecrets(values.map((value) => textOf(redactLogValue(value))).join(' '))
  const { date, time } = localTime(new Date())
  console[level](`[${time}] [${level}] ${text}`)
  try {
    file?.write(`[${date} ${time}] [${level}] ${text}\n`)
  } catch {
    // A full disk must not stop the work that is being logged.
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value
  // The errors' other fields are left out: drivers keep statements and row values there.
  const errors = withCauses(value).map(({ name, message, stack }) => stack ?? `${name}: ${message}`)
  if (errors.length > 0) return errors.map(beginningOf).join('\nCaused by: ')
  return redactErrorText(beginningOf(inspect(value, { depth: 4, breakLength: Infinity })))
}

function localTime(now: Date): { date: string; time: string } {
  const digits = (value: number, length = 2) => String(value).padStart(length, '0')
  const date = [now.getFullYear(), digits(now.getMonth() + 1), digits(now.getDate())]
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map((part) => digits(part))
  return { date: date.join('-'), time: `${time.join(':')}.${digits(now.getMilliseconds(), 3)}` }
}
