// Replaces a macOS application bundle. The new one is unpacked and checked while Ketrel runs; a script that
// outlives Ketrel then swaps the two.

import { execFile, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, openSync } from 'node:fs'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { OWNER_ONLY } from '../../files/owner-only'
import { isPlainFileName } from '../manual-download'
import type { Installer } from './installer'
import { macRefusal } from './mac-eligibility'
import { macHelperScript } from './mac-helper-script'

const COMMAND_WITHIN_MS = 120_000
const MOST_OUTPUT = 8 * 1024 * 1024

export interface CommandOutcome {
  readonly exitCode: number // -1 when it did not run to its end
  readonly stdout: string
  readonly stderr: string
}
export type RunCommand = (program: string, args: string[]) => Promise<CommandOutcome>

export interface MacSetup {
  readonly bundle: string
  readonly processor: string
  readonly pendingFolder: string
  readonly logPath: string
  readonly run?: RunCommand
  readonly startScript?: (script: string, logPath: string) => Promise<void>
}

export function macInstaller(setup: MacSetup): Installer {
  const { bundle, processor, pendingFolder, logPath } = setup
  const { run = runCommand, startScript = startShellScript } = setup
  // Carries the unpacked bundle from prepare to install, so both must be called on the same
  // installer. It lives in memory only: after a restart, prepare has to run again.
  let staged: { folder: string; bundle: string } | undefined
  return {
    // The dash after the version matters: 3.2.1 is not found in `Ketrel-3.2.10-arm64.zip`. Other
    // processors get no file.
    choose: (files, version) =>
      processor === 'arm64'
        ? files.find(
            ({ url }) =>
              isPlainFileName(url) && url.endsWith('-arm64.zip') && url.includes(`-${version}-`),
          )
        : undefined,
    async prepare(file, version) {
      const running = await readBundleInfo(bundle, run)
      // Without this, a bundle that has no identifier either would pass the comparison, as
      // undefined equals undefined.
      if (!running.identifier) throw new Error("could not read this app's own identifier")
      // The random part gives a second try at the same version an empty folder; a leftover bundle
      // could make unpack count two.
      const folder = join(pendingFolder, `stage-${version}-${randomBytes(4).toString('hex')}`)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      try {
        staged = { folder, bundle: await unpack(file, folder, run) }
        await checkBundle(staged.bundle, { identifier: running.identifier, version }, run)
      } catch (error) {
        // `staged` was set before the check ended, so it must be cleared here or install would
        // accept a bundle that failed.
        staged = undefined
        await rm(folder, { recursive: true, force: true })
        throw error
      }
    },
    refusal: () => macRefusal(bundle),
    worksWithoutReopening: false, // the script opens the new version to see whether it works
    // Takes the staged bundle and ignores the file it is given. It resolves once the helper runs,
    // not once the bundles are swapped: the helper waits for this process to end, so Ketrel has to
    // quit afterwards.
    async install() {
      if (!staged) throw new Error('the update is no longer staged')
      // Kept in the stage folder, so the script's own clean-up removes it too.
      const script = join(staged.folder, 'update-helper.sh')
      // The id ends the names of the bundles that are moved aside. It has to be new each time,
      // because `mv` onto an existing folder would put the bundle inside it.
      const swap = {
        pid: process.pid,
        oldBundle: bundle,
        newBundle: staged.bundle,
        stageFolder: staged.folder,
        id: `${Date.now()}${randomBytes(2).toString('hex')}`,
      }
      await writeFile(script, macHelperScript(swap), { mode: 0o700 })
      await startScript(script, logPath)
    },
  }
}

async function unpack(zip: string, folder: string, run: RunCommand): Promise<string> {
  const { exitCode } = await run('/usr/bin/ditto', ['-x', '-k', zip, folder])
  if (exitCode !== 0) throw new Error(`could not unpack the update (ditto exit ${exitCode})`)
  const bundles = (await readdir(folder)).filter((name) => name.endsWith('.app'))
  const [bundle] = bundles
  // With none there is nothing to install, and with two there is no telling which is meant.
  // Entries without `.app` are not counted.
  if (!bundle || bundles.length > 1) {
    throw new Error('the update archive does not hold exactly one app bundle')
  }
  return join(folder, bundle)
}

interface BundleInfo {
  readonly identifier: string | undefined
  readonly version: string | undefined
}

/**
 * Compares identifier and version before it runs codesign, so a wrong bundle is reported by what
 * it is. It returns nothing on success and throws on the first mismatch.
 */
async function checkBundle(bundle: string, expected: BundleInfo, run: RunCommand): Promise<void> {
  const { identifier, version } = await readBundleInfo(bundle, run)
  if (identifier !== expected.identifier) {
    throw new Error(
      `the update bundle is ${identifier ?? 'unidentified'}, not ${expected.identifier}`,
    )
  }
  if (version !== expected.version) {
    throw new Error(
      `the update bundle is version ${version ?? 'unknown'}, expected ${expected.version}`,
    )
  }
  const check = await run('/usr/bin/codesign', ['--verify', '--deep', '--strict', bundle])
  if (check.exitCode === 0) return
  // Keeps the message short, and falls back to the exit code when codesign printed nothing.
  const detail = check.stderr.trim().slice(0, 200) || `exit ${check.exitCode}`
  throw new Error(`the update bundle failed codesign verification: ${detail}`)
}

/** Reads the bundle's identifier and version. Both are undefined when it has no readable description. */
async function readBundleInfo(bundle: string, run: RunCommand): Promise<BundleInfo> {
  const file = join(bundle, 'Contents/Info.plist')
  const { exitCode, stdout } = await run('/usr/bin/plutil', ['-convert', 'json', '-o', '-', file])
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
  // A failed plutil gives an empty object and broken JSON lands in the catch, so both end as
  // undefined fields, which the callers turn into errors of their own.
  try {
    const info = (exitCode === 0 ? JSON.parse(stdout) : {}) as Record<string, unknown>
    return {
      identifier: text(info.CFBundleIdentifier),
      version: text(info.CFBundleShortVersionString),
    }
  } catch {
    return { identifier: undefined, version: undefined }
  }
}

/**
 * Resolves even when the command fails, so callers have to look at the exit code.
 */
const runCommand: RunCommand = (program, args) =>
  new Promise((resolve) => {
    const limits = { timeout: COMMAND_WITHIN_MS, maxBuffer: MOST_OUTPUT }
    execFile(program, args, limits, (error, stdout, stderr) => {
      // The code is a number only if the program ran and exited by itself. It is a string such as
      // `ENOENT` when it could not start, and not a number either when the time limit killed it;
      // both become -1.
      const exitCode = error ? (typeof error.code === 'number' ? error.code : -1) : 0
      resolve({ exitCode, stdout, stderr })
    })
  })

/** Starts a script that outlives Ketrel. Its output goes to a log that the next start can point to. */
function startShellScript(script: string, logPath: string): Promise<void> {
  mkdirSync(dirname(logPath), { recursive: true, mode: 0o700 })
  // Opened for appending, so the output of earlier updates stays in the log.
  const log = openSync(logPath, 'a', OWNER_ONLY)
  return new Promise((resolve, reject) => {
    // Detached and without pipes to Ketrel, the script can go on running and writing after Ketrel
    // has ended.
    const child = spawn('/bin/sh', [script], { detached: true, stdio: ['ignore', log, log] })
    child.once('error', reject)
    // Waits for the shell to have started, so a failure to start rejects while the old bundle is
    // still untouched. `unref` then lets Ketrel exit without waiting for the child.
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })
}
