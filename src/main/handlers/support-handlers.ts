// The support bundle: first all of it for the user to read, then exactly that as a file of their choice.

import { randomUUID } from 'node:crypto'
import { arch, release } from 'node:os'
import { join } from 'node:path'
import { files as disk } from '../../desktop/files/in-file-process'
import { OptionsSchema, type BundleFile } from '../../shared/support/support-bundle'
import type { AppContext } from '../app-context'
import { logger } from '../log/logger'
import { buildSupportBundle, type BundleInput } from '../support/build-support-bundle'
import { createZip } from '../support/create-zip'
import { readTail } from '../support/read-tail'
import { workerOutput } from '../worker/line-ring'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

/**
 * Ten minutes, counted from the building of the preview.
 */
const PREVIEW_TTL_MS = 600_000
/**
 * Applies to the update helper's log alone; the main logs are read with readTail's own default.
 */
const UPDATE_LOG_BYTES = 256 * 1024

/**
 * A preview builds the files and keeps them here under a random token, and a save writes those
 * kept files without building them again. Only the latest preview is kept, so a new one makes the
 * token of the one before it useless.
 */
export function supportHandlers(app: AppContext) {
  let shown: { token: string; isHidden: boolean; files: BundleFile[]; at: number } | undefined

  return {
    'ketrel:support:preview': (_sender, sent) => {
      const options = validated(OptionsSchema, sent)
      const files = buildSupportBundle(gatherInput(app), options)
      const token = randomUUID()
      shown = { token, isHidden: options.redactHostsAndUsers, files, at: Date.now() }
      return { token, files, totalBytes: files.reduce((sum, { bytes }) => sum + bytes, 0) }
    },

    'ketrel:support:save': async (_sender, token, sent) => {
      const { redactHostsAndUsers } = validated(OptionsSchema, sent)
      // The age is checked before the dialog opens, so the time spent choosing a file doesn't
      // count.
      if (!shown || shown.token !== token || Date.now() - shown.at > PREVIEW_TTL_MS) {
        throw new Error('This bundle is out of date. Close the window and create it again.')
      }
      // The setting may have been switched after the preview was built. Saving then would write
      // files that hide more or less than the page now says.
      if (shown.isHidden !== redactHostsAndUsers) {
        throw new Error(
          'The files shown are not the ones for this setting. Wait for them to refresh.',
        )
      }
      // Held in a constant before the dialog is awaited: a preview made while it is open replaces
      // what is shown, but not what this save writes.
      const { files } = shown
      // One moment serves both the file's name and the times inside the archive.
      const now = new Date()
      const filePath = await app.shell.dialogs.chooseSave({
        title: 'Save support bundle',
        suggestedPath: join(
          app.shell.facts.documentsFolder,
          `ketrel-support-${stampForFileName(now)}.zip`,
        ),
        filters: [{ name: 'Zip archive', extensions: ['zip'] }],
      })
      // Closing the dialog without a choice is an ordinary answer, not an error.
      if (filePath === undefined) return { saved: false }
      const archive = createZip(
        files.map(({ name, text }) => ({ name, data: Buffer.from(text), modifiedAt: now })),
      )
      await disk.replaceFile(filePath, archive)
      logger.info('[ketrel] support bundle saved', filePath, `${archive.length} bytes`)
      return { saved: true, filePath, bytes: archive.length }
    },
  } satisfies Handlers
}

/**
 * Reads the current state anew for each preview. It doesn't know the user's options; these go to
 * buildSupportBundle together with what is gathered here.
 */
function gatherInput({ shell, session, vault, settings }: AppContext): BundleInput {
  const { facts } = shell
  // Where readTail finds nothing to return, the two main logs become empty texts, while the update
  // helper's log is passed on as absent.
  const log = (name: string, maxBytes?: number) =>
    readTail(join(facts.dataFolder, 'logs', name), maxBytes)
  // Without a retained session both values are undefined, and the bundle's active connection is
  // null.
  const { engine, serverVersion } = session.retainedSession ?? {}
  return {
    generatedAt: new Date().toISOString(),
    app: {
      version: facts.appVersion,
      packaged: facts.packaged,
      locale: facts.locale,
      platform: facts.platform,
      arch: arch(),
      osRelease: release(),
      shell: facts.shellVersion || 'unknown',
      browser: facts.browserVersion || 'unknown',
      node: facts.runtimeVersion,
    },
    active: engine ? { engine, serverVersion: serverVersion || 'unknown' } : null,
    connections: vault.listConnections(),
    settings: settings.getAllSettings(),
    mainLog: log('main.log') ?? '',
    mainLogOld: log('main.old.log') ?? '',
    workerLog: workerOutput.text(),
    updateHelperLog: log('update-helper.log', UPDATE_LOG_BYTES),
    osUser: facts.accountName,
  }
}

/** "20260102-0304", in local time. */
function stampForFileName(date: Date): string {
  // Pads to two digits, so 7 becomes "07" and each stamp has the same length and sorts by time.
  const two = (value: number) => String(value).padStart(2, '0')
  // getMonth counts from 0, hence the 1 added: January is 0 and is written as "01".
  const day = `${date.getFullYear()}${two(date.getMonth() + 1)}${two(date.getDate())}`
  return `${day}-${two(date.getHours())}${two(date.getMinutes())}`
}
