// Can this installation replace itself, and what does it? Packages and shared installations need an
// administrator, so their users are led to the download instead.

import { join } from 'node:path'
import type { ShellFacts } from '../../desktop/desktop-shell'
import { appImageInstaller } from './installers/appimage-installer'
import type { Installer } from './installers/installer'
import { findAppBundle, macRefusal } from './installers/mac-eligibility'
import { macInstaller } from './installers/mac-installer'
import { isPerMachineInstall, windowsInstaller } from './installers/windows-installer'
import { readPackageType } from './update-settings'

/**
 * A `manual` choice is an ordinary result and not an error: its reason is a whole sentence.
 */
export type InstallerChoice =
  | { readonly kind: 'self'; readonly installer: Installer }
  | { readonly kind: 'manual'; readonly reason: string }

export interface Installation {
  readonly facts: Pick<ShellFacts, 'platform' | 'resourcesFolder' | 'dataFolder' | 'appVersion'>
  readonly env: NodeJS.ProcessEnv
  readonly program: string // the file that runs
  readonly processor: string
  readonly startAgain: (program: string) => Promise<void>
}

export const pendingFolderOf = (dataFolder: string) => join(dataFolder, 'pending-update')

/** Chooses the installer. Called once at start, since what is installed does not change while it runs. */
export function chooseInstaller(installation: Installation): InstallerChoice {
  const { facts, env, program, processor, startAgain } = installation
  const { resourcesFolder, dataFolder, appVersion: version } = facts
  // Without a default case, strict type checks accept this switch only while it covers each
  // platform that ShellFacts allows.
  switch (facts.platform) {
    case 'darwin': {
      const bundle = findAppBundle(program)
      const refusal = macRefusal(bundle)
      // macRefusal also refuses an undefined bundle, so `!bundle` is here for the type checker and
      // the empty reason is not reached.
      if (!bundle || refusal) return manual(refusal ?? '')
      const pendingFolder = pendingFolderOf(dataFolder)
      const logPath = macHelperLog(dataFolder)
      return self(macInstaller({ bundle, processor, pendingFolder, logPath }))
    }
    case 'win32':
      // Asked before the folder is looked at, so a portable build is refused wherever it lies.
      if (env.PORTABLE_EXECUTABLE_FILE) {
        return manual('The portable build cannot update itself. Download the new version.')
      }
      if (isPerMachineInstall(program, env)) {
        return manual(
          'This is an all-users install, which needs administrator rights to update. Download the new installer and run it.',
        )
      }
      return self(windowsInstaller())
    case 'linux':
      // Comes before the AppImage test: a folder with a package type is refused even when APPIMAGE
      // and APPDIR point to it.
      if (readPackageType(resourcesFolder)) {
        return manual(
          'A package install needs administrator rights. Download the new package and install it.',
        )
      }
      // A program that an AppImage started inherits these variables without being one.
      if (env.APPIMAGE && env.APPDIR && isWithin(resourcesFolder, env.APPDIR)) {
        return self(appImageInstaller({ appImage: env.APPIMAGE, version, startAgain }))
      }
      return manual('This install cannot update itself. Download the new version.')
  }
}

/**
 * Lies outside the pending folder, so removing that folder leaves the log of the last swap
 * readable.
 */
export function macHelperLog(dataFolder: string): string {
  return join(dataFolder, 'logs', 'update-helper.log')
}

/**
 * Compares text only, so both paths must be spelled alike. The slash added to each side makes a
 * folder lie within itself and keeps `/tmp/app2` out of `/tmp/app`. Trailing slashes go first:
 * `/tmp/app//` is compared as `/tmp/app/`. The lookbehind lets a match begin only at the first
 * slash of a run, which spares the expression a retry from each later one.
 */
function isWithin(path: string, folder: string): boolean {
  return `${path}/`.startsWith(`${folder.replace(/(?<!\/)\/+$/, '')}/`)
}

function self(installer: Installer): InstallerChoice {
  return { kind: 'self', installer }
}

function manual(reason: string): InstallerChoice {
  return { kind: 'manual', reason }
}
