// `npm start`: installs what is missing, builds what changed, opens Ketrel.
// With --dev the page comes from a development server and reloads as it is edited.
import { spawn } from 'node:child_process'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { installPackages, root } from './install.mjs'
import { ensurePrograms, findProgram } from './system-packages.mjs'

installPackages()
ensureBrowser()
if (sourcesChangedSinceBuild()) {
  console.log('Building…')
  const { build } = await import('./build.mjs')
  await build()
}

const development = process.argv.includes('--dev')
const args = process.argv.slice(2).filter((arg) => arg !== '--dev')
const devUrl = development ? await startPageServer() : undefined
const app = spawn(process.execPath, ['--enable-source-maps', join(root, 'dist/main.js'), ...args], {
  stdio: 'inherit',
  env: { ...process.env, ...(devUrl && { KETREL_DEV_URL: devUrl }) },
})
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
  process.on(signal, () => app.kill(signal))
}
app.on('exit', (code) => process.exit(code ?? 1))

function ensureBrowser() {
  const known = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  const edge = ['microsoft-edge', 'microsoft-edge-stable']
  if (process.platform !== 'linux' || process.env.KETREL_BROWSER) return
  if ([...known, ...edge].some((name) => findProgram(name))) return
  ensurePrograms([
    { program: 'chromium', package: 'chromium', purpose: 'the browser that shows the window' },
  ])
}

function sourcesChangedSinceBuild() {
  const built = ['main.js', 'worker.js', 'bridge.js', 'shell.js', 'workbench/index.html']
  const times = built.map((name) => {
    const file = join(root, 'dist', name)
    return existsSync(file) ? statSync(file).mtimeMs : 0
  })
  return newestChange(join(root, 'src')) > Math.min(...times)
}

/**
 * @param {string} folder
 * @returns {number}
 */
function newestChange(folder) {
  let newest = 0
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) newest = Math.max(newest, newestChange(path))
    else if (!/\.test\.tsx?$/.test(entry.name)) newest = Math.max(newest, statSync(path).mtimeMs)
  }
  return newest
}

async function startPageServer() {
  const { createServer } = await import('vite')
  const server = await createServer({ configFile: join(root, 'vite.config.ts') })
  await server.listen()
  return server.resolvedUrls?.local[0]
}
