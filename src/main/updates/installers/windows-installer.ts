// Runs the setup program of the new version, which waits until Ketrel has ended and shows nothing. With
// `--reopen` it starts the new version when it is done.

import { startDetached } from '../../../desktop/system/start-detached'
import type { Installer } from './installer'

export function windowsInstaller(start = startDetached): Installer {
  return {
    choose: (files) => files.find(({ url }) => url.endsWith('.exe')),
    worksWithoutReopening: true,
    install: (file, { reopen }) => start(file, reopen ? ['/S', '--reopen'] : ['/S']),
  }
}

/** Whether all users of the machine share this installation, so that replacing it takes an administrator. */
export function isPerMachineInstall(program: string, env: NodeJS.ProcessEnv): boolean {
  const normal = (path: string) =>
    path
      .replaceAll('/', '\\')
      .replace(/(?<!\\)\\+$/, '')
      .toLowerCase()
  return [env.ProgramFiles, env['ProgramFiles(x86)'], env.ProgramW6432].some(
    (folder) => folder && normal(program).startsWith(`${normal(folder)}\\`),
  )
}
