// What other programs of the machine do for us: the default browser, the file manager, notifications,
// and the links that start us.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ShellFacts, SystemActions } from '../desktop-shell'
import { NOT_FOUND, startProgram } from '../files/start-program'
import { shellLog } from '../shell-log'

type Command = readonly [program: string, ...args: string[]]

export function systemActions(facts: ShellFacts): SystemActions {
  const { platform } = facts
  return {
    openExternal: (url) => void run(openCommand(platform, url)),
    showInFolder: (path) => void showInFolder(platform, path),
    notify: (title, text) => void run(notifyCommand(platform, title, text)),
    tellFailedStart: (reason) => void run(failedStartCommand(platform, reason)),
    registerLinkScheme: (scheme) => void registerLinkScheme(facts, scheme),
  }
}

function openCommand(platform: string, address: string): Command {
  if (platform === 'darwin') return ['open', address]
  // No command line reads the address here, so nothing in it can become a command.
  if (platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler', address]
  return ['xdg-open', address]
}

async function showInFolder(platform: string, path: string): Promise<void> {
  if (platform === 'darwin') return void (await run(['open', '-R', path]))
  // The file manager of Windows wants the quotes around the path alone.
  if (platform === 'win32') return void (await run(['explorer', `/select,"${path}"`], true))
  const manager = 'org.freedesktop.FileManager1'
  const shown = await run([
    ...(['gdbus', 'call', '--session', '--dest', manager] as const),
    ...['--object-path', '/org/freedesktop/FileManager1', '--method', `${manager}.ShowItems`],
    ...[JSON.stringify([pathToFileURL(path).href]), ''],
  ])
  if (!shown) await run(openCommand(platform, dirname(path))) // no file manager takes the call
}

function notifyCommand(platform: string, title: string, text: string): Command {
  if (platform === 'darwin') {
    const script =
      'on run argv\ndisplay notification (item 2 of argv) with title (item 1 of argv)\nend run'
    return ['osascript', '-e', script, title, text]
  }
  if (platform !== 'win32') return ['notify-send', '--app-name=Ketrel', '--', title, text]
  const quoted = (words: string) => `'${words.replaceAll("'", "''")}'`
  const script = `
    $manager = [Windows.UI.Notifications.ToastNotificationManager, Windows.UI.Notifications, ContentType = WindowsRuntime]
    $toast = $manager::GetTemplateContent(5)
    $lines = $toast.GetElementsByTagName('text')
    $null = $lines.Item(0).AppendChild($toast.CreateTextNode(${quoted(title)}))
    $null = $lines.Item(1).AppendChild($toast.CreateTextNode(${quoted(text)}))
    $app = '{1AC14E77-02E7-4E5D-B744-2EB1AE5198B7}\\WindowsPowerShell\\v1.0\\powershell.exe'
    $manager::CreateToastNotifier($app).Show([Windows.UI.Notifications.ToastNotification]::new($toast))`
  const encoded = Buffer.from(script, 'utf16le').toString('base64')
  return ['powershell', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded]
}

const NOT_STARTED = 'Ketrel could not start'

/** Shows the text with the first of the programs that the desktop has. */
const SHOW_ERROR = `
if command -v zenity; then exec zenity --error --no-markup --width=560 --title="$0" --text="$1"; fi
if command -v kdialog; then exec kdialog --title "$0" --error "$1"; fi
if command -v xmessage; then printf '%s\\n\\n%s\\n' "$0" "$1" | fold -s | xmessage -center -file -; exit; fi
exec notify-send --app-name=Ketrel -- "$0" "$1"`

function failedStartCommand(platform: string, reason: string): Command {
  if (platform !== 'linux') return notifyCommand(platform, NOT_STARTED, reason)
  return ['sh', '-c', SHOW_ERROR, NOT_STARTED, reason]
}

async function registerLinkScheme(facts: ShellFacts, scheme: string): Promise<void> {
  const start = startCommand(facts)
  if (facts.platform === 'win32') {
    const key = `HKCU\\Software\\Classes\\${scheme}`
    const command = `${start.map((part) => `"${part}"`).join(' ')} "%1"`
    await run(['reg', 'add', key, '/ve', '/d', `URL:${scheme}`, '/f'])
    await run(['reg', 'add', key, '/v', 'URL Protocol', '/d', '', '/f'])
    await run(['reg', 'add', `${key}\\shell\\open\\command`, '/ve', '/d', command, '/f'])
  } else if (facts.platform === 'linux') {
    const folder = join(
      process.env.XDG_DATA_HOME || join(homedir(), '.local/share'),
      'applications',
    )
    const entry = [
      '[Desktop Entry]',
      'Type=Application',
      'Name=Ketrel',
      `Exec=${start.map(desktopEntryWord).join(' ')} %u`,
      'NoDisplay=true',
      `MimeType=x-scheme-handler/${scheme};`,
    ]
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `${scheme}-links.desktop`), `${entry.join('\n')}\n`)
    const mime = `x-scheme-handler/${scheme}`
    await run(['xdg-mime', 'default', `${scheme}-links.desktop`, mime])
  }
  // On macOS the application bundle names its scheme itself.
}

/** Returns the command that starts Ketrel when this process has ended. */
function startCommand({ platform, packaged, resourcesFolder, programPath }: ShellFacts): string[] {
  if (process.env.APPIMAGE) return [process.env.APPIMAGE]
  const launcher = join(resourcesFolder, 'bin/ketrel')
  if (platform === 'linux' && packaged && existsSync(launcher)) return [launcher]
  return [process.execPath, programPath]
}

/** Without need there are no quotes: simple programs that open links take them for part of the name. */
function desktopEntryWord(word: string): string {
  if (!/[\s"'\\><~|&;$*?#()`]/.test(word)) return word.replaceAll('%', '%%')
  const escaped = word.replace(/[\\"`$]/g, '\\$&').replaceAll('%', '%%')
  return `"${escaped.replaceAll('\\', '\\\\')}"`
}

/** False when the program is missing or failed; the user can go on without it. */
function run([program, ...args]: Command, hasOwnQuotes = false): Promise<boolean> {
  return new Promise((resolve) => {
    const child = startProgram(program, args, {
      stdio: 'ignore',
      detached: process.platform !== 'win32', // PowerShell ends at once without a console
      windowsHide: true,
      windowsVerbatimArguments: hasOwnQuotes,
    })
    child.unref()
    child.on('error', (error) => {
      shellLog.warn(`[ketrel] ${program} could not be started:`, error.message)
      resolve(false)
    })
    child.on('exit', (exitCode) => {
      if (exitCode === NOT_FOUND) shellLog.warn(`[ketrel] ${program} is not installed`)
      resolve(exitCode === 0)
    })
  })
}
