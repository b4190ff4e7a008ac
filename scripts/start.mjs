// `npm start`: installs what is missing, builds what changed, opens Ketrel.
// With --dev the page comes from a development server and reloads as it is edited.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { installPackages, root } from './install.mjs'
import { ensurePrograms, findProgram } from './system-packages.mjs'

const builder = join(root, 'scripts/build.mjs')
const main = join(root, 'dist/main.js')

try {
  ensureBrowser() // first, since the installation takes minutes
  await installPackages()
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}
if (sourcesChangedSinceBuild()) {
  console.log('Building…')
  // In a process of its own, which takes the bundlers' memory with it.
  const { status } = spawnSync(process.execPath, [builder], { stdio: 'inherit' })
  // A builder killed by a signal reports a null status, which stops the start here just as a
  // failing exit code does.
  if (status !== 0) process.exit(1)
}
if (process.argv.includes('--dev')) process.env.KETREL_DEV_URL = await startPageServer()

// This process becomes the application, as if it had been started by itself.
const args = process.argv.slice(2).filter((arg) => arg !== '--dev')
// The application finds its own arguments from index 2 on, as after `node dist/main.js`; `--dev`
// is taken out, since it is meant for this script.
process.argv = [process.execPath, main, ...args]
// An absolute Windows path such as `C:\…` would be read as a URL with the scheme `c:`, hence the
// file URL.
await import(pathToFileURL(main).href)

/**
 * A set `KETREL_BROWSER` skips the search on every platform. Without it, macOS and Linux are
 * searched, and a failed search throws, which ends the start with exit code 1.
 */
function ensureBrowser() {
  const known = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  const edge = ['microsoft-edge', 'microsoft-edge-stable']
  if (process.platform === 'darwin' && !process.env.KETREL_BROWSER) ensureMacBrowser()
  if (process.platform !== 'linux' || process.env.KETREL_BROWSER) return
  if ([...known, ...edge].some((name) => findProgram(name))) return
  ensurePrograms([
    { program: 'chromium', package: 'chromium', purpose: 'the browser that shows the window' },
  ])
}

function ensureMacBrowser() {
  const names = ['Chromium', 'Microsoft Edge', 'Google Chrome']
  const folders = ['/Applications', join(homedir(), 'Applications')]
  if (folders.some((folder) => names.some((name) => existsSync(join(folder, `${name}.app`)))))
    return
  throw new Error(
    'Ketrel shows its window with an installed browser, and Safari cannot do it. ' +
      'Install Google Chrome, Microsoft Edge or Chromium, then run this again.',
  )
}

/**
 * Compares the newest input with the oldest output, so one stale output is enough for a build.
 * With outputs from 500 and 510 and a source from 505, 505 > 500 gives true. A missing output
 * counts as 0 and so forces a build.
 */
function sourcesChangedSinceBuild() {
  const scripts = ['main.js', 'main-boot.js', 'worker.js', 'bridge.js', 'shell.js']
  const built = [...scripts, 'workbench/index.html']
  const times = built.map((name) => {
    const file = join(root, 'dist', name)
    return existsSync(file) ? statSync(file).mtimeMs : 0
  })
  const recipes = [builder, join(root, 'vite.config.ts'), join(root, 'package-lock.json')]
  const changes = [
    newestChange(join(root, 'src')),
    ...recipes.map((file) => statSync(file).mtimeMs),
  ]
  return Math.max(...changes) > Math.min(...times)
}

/**
 * @param {string} folder
 * @returns {number}
 */
function newestChange(folder) {
  // An empty folder yields 0, which never outweighs another time.
  let newest = 0
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) newest = Math.max(newest, newestChange(path))
    else if (!/\.test\.tsx?$/.test(entry.name)) newest = Math.max(newest, statSync(path).mtimeMs)
  }
  return newest
}

/**
 * Vite is imported only here, because on a fresh checkout it isn't there until `installPackages`
 * has run.
 */
async function startPageServer() {
  const { createServer } = await import('vite')
  const server = await createServer({ configFile: join(root, 'vite.config.ts') })
  await server.listen()
  // Vite fills in `resolvedUrls` only once the server listens.
  return server.resolvedUrls?.local[0]
}
