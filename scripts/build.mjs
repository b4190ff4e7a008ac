// Builds everything that runs into dist/: the page with Vite, each other entry with one bundler call.
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { rolldown } from 'rolldown'
import { build as buildPage } from 'vite'

const root = dirname(dirname(fileURLToPath(import.meta.url)))

/** Beside `dist/` there can be other builds, so that one may run while the next is made. */
export const builtFolder = join(root, process.env.KETREL_DIST ?? 'dist')

/**
 * Scripts that run in the page carry their packages. Those that run on Node carry only these, which every
 * start needs and Node would have to gather from some hundred files.
 */
const CARRIED_ON_NODE = /^(zod|ws|msgpackr)(\/|$)/

export const entries = [
  { input: 'src/main/main.ts', output: 'main.js', runsOn: 'node', startsWindow: true },
  { input: 'src/main/mcp/bridge/mcp-bridge.ts', output: 'mcp-bridge.js', runsOn: 'node' },
  { input: 'src/main/backup/scan-thread.ts', output: 'scan-thread.js', runsOn: 'node' },
  { input: 'src/main/files/file-process.ts', output: 'file-process.js', runsOn: 'node' },
  { input: 'src/worker/worker.ts', output: 'worker.js', runsOn: 'node' },
  { input: 'src/worker/sqlite/sqlite-process.ts', output: 'sqlite-process.js', runsOn: 'node' },
  { input: 'src/bridge/bridge.ts', output: 'bridge.js', runsOn: 'page' },
  { input: 'src/desktop/page/shell.ts', output: 'shell.js', runsOn: 'page' },
]

export async function build() {
  await Promise.all([
    ...entries.map((entry) => bundle(entry)),
    buildPage({
      root: join(root, 'src/workbench'),
      configFile: join(root, 'vite.config.ts'),
      logLevel: 'warn',
    }),
  ])
}

/** @param {(typeof entries)[number]} entry */
export async function bundle(entry, folder = builtFolder) {
  const onNode = entry.runsOn === 'node'
  const bundled = await rolldown({
    input: join(root, entry.input),
    platform: onNode ? 'node' : 'browser',
    ...(onNode && {
      external: (id, _importer, resolved) =>
        !resolved && !/^[./]/.test(id) && !id.startsWith(root) && !CARRIED_ON_NODE.test(id),
    }),
    plugins: [inlineImports],
    tsconfig: false,
  })
  // Lazy imports become files of their own, which are read only when the window is already opening.
  const place = entry.startsWindow
    ? { dir: folder, entryFileNames: entry.output, chunkFileNames: 'main-[name].js' }
    : { file: join(folder, entry.output), codeSplitting: false }
  await bundled.write({
    ...place,
    format: onNode ? 'esm' : 'iife',
    sourcemap: onNode, // for debuggers; Node itself would read it at every start
    minify: !onNode,
  })
  await bundled.close()
}

/** Makes `import css from './tokens.css?inline'` return the file's text, as in Vite, or a font as data. */
const inlineImports = {
  name: 'inline-imports',
  resolveId: {
    filter: { id: /\?inline$/ },
    /** @param {string} id @param {string | undefined} importer */
    handler: (id, importer) => (importer ? join(dirname(importer), id) : undefined),
  },
  load: {
    filter: { id: /\?inline$/ },
    /** @param {string} id */
    async handler(id) {
      const file = await readFile(id.replace(/\?inline$/, ''))
      const text = id.includes('.woff2')
        ? `data:font/woff2;base64,${file.toString('base64')}`
        : file.toString('utf8')
      return {
        code: `export default ${JSON.stringify(text)}`,
        moduleType: /** @type {const} */ ('js'),
      }
    },
  },
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
