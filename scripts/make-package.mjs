// Packs what was built, with all that it needs to run, into a Debian package.
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join, relative } from 'node:path'
import { builtFolder } from './build.mjs'
import { copyrightFile, holdsLicence } from './copyright-file.mjs'
import { root } from './install.mjs'

const HOME = 'opt/ketrel'
const COMPILED = 'better_sqlite3.node'
/** Files of packages that were only needed to compile them, or that only developers read. */
const NOT_NEEDED = new RegExp(
  `/better-sqlite3/(deps|src|build/Release/(?!${COMPILED}$)[^/]+)$|\\.(map|md|d\\.[cm]?ts)$|/\\.[^/]+$`,
)

/**
 * @param {string} outputFolder
 * @param {NodeJS.ProcessEnv} env
 * @returns {string} the path of the package
 */
export function makePackage(outputFolder, env = process.env) {
  const description = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const architecture = process.arch === 'x64' ? 'amd64' : process.arch
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-package-'))
  const home = join(folder, HOME)
  const resources = join(home, 'resources')
  try {
    cpSync(builtFolder, join(home, 'dist'), { recursive: true, filter: isNeeded })
    copyPackages(join(home, 'dist'), description.dependencies, home)
    const nodeLicence = copyNode(home)
    loadCompiledParts(home)
    const { name, version, type, homepage } = description
    write(join(home, 'package.json'), JSON.stringify({ name, version, type, homepage }))
    mkdirSync(resources)
    cpSync(join(root, 'resources/icon.png'), join(resources, 'icon.png'))
    cpSync(join(root, 'resources/bin'), join(resources, 'bin'), { recursive: true })
    write(join(resources, 'package-type'), 'deb\n')
    write(join(resources, 'app-update.yml'), updateSettings(env))

    write(join(home, 'ketrel'), launcher, 0o755)
    mkdirSync(join(folder, 'usr/bin'), { recursive: true })
    symlinkSync(`/${HOME}/resources/bin/ketrel`, join(folder, 'usr/bin/ketrel'))
    write(join(folder, 'usr/share/applications/ketrel.desktop'), desktopEntry)
    const icons = join(folder, 'usr/share/icons/hicolor/512x512/apps')
    mkdirSync(icons, { recursive: true })
    cpSync(join(root, 'resources/icon.png'), join(icons, 'ketrel.png'))
    const used = findUsedPackages({ ...description.dependencies, ...description.devDependencies })
    write(join(folder, 'usr/share/doc/ketrel/copyright'), copyrightFile(used, nodeLicence))
    write(join(folder, 'DEBIAN/control'), control({ ...description, architecture }))

    // The builder's files may be readable only to them, but every user has to run what is installed.
    execFileSync('chmod', ['-R', 'u=rwX,go=rX', folder])
    mkdirSync(outputFolder, { recursive: true })
    const file = join(outputFolder, `ketrel_${version}_${architecture}.deb`)
    execFileSync('dpkg-deb', ['--root-owner-group', '-Zxz', '-z1', '--build', folder, file])
    return file
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

const launcher = `#!/bin/sh
home=$(dirname "$(readlink -f "$0")")
exec "$home/node" "$home/dist/main.js" "$@"
`

/** The window's class on Wayland comes from its first page; see `src/desktop/window/stage.ts`. */
const desktopEntry = `[Desktop Entry]
Type=Application
Name=Ketrel
Comment=Query and edit databases
Exec=ketrel %U
Icon=ketrel
Categories=Development;Database;
StartupWMClass=chrome-_text_html;ketrel-Default
Keywords=sql;postgres;mysql;sqlite;
MimeType=x-scheme-handler/ketrel;application/vnd.sqlite3;
`

/** @param {{ version: string, description: string, architecture: string }} about */
function control({ version, description, architecture }) {
  return `Package: ketrel
Version: ${version.replace('-', '~')}
Architecture: ${architecture}
Maintainer: The Ketrel developers <ketrel@localhost>
Depends: libc6, libstdc++6, chromium | chromium-browser | google-chrome-stable | microsoft-edge-stable
Recommends: xdg-utils
Section: database
Priority: optional
Description: desktop database client
 ${description}.
`
}

/** @param {NodeJS.ProcessEnv} env */
function updateSettings({ KETREL_UPDATE_FEED, KETREL_UPDATE_KEY, KETREL_DOWNLOAD_PAGE }) {
  if (!KETREL_UPDATE_FEED) return ''
  if (!KETREL_UPDATE_KEY || !KETREL_DOWNLOAD_PAGE) {
    throw new Error(
      'A build with KETREL_UPDATE_FEED also needs KETREL_UPDATE_KEY and KETREL_DOWNLOAD_PAGE.',
    )
  }
  for (const address of [KETREL_UPDATE_FEED, KETREL_DOWNLOAD_PAGE]) {
    if (!/^https?:\/\/\S+$/.test(address)) throw new Error(`"${address}" is not a web address.`)
  }
  if (Buffer.from(KETREL_UPDATE_KEY, 'base64').length !== 32) {
    throw new Error('KETREL_UPDATE_KEY does not hold 32 bytes, so every update would be refused.')
  }
  return `url: ${KETREL_UPDATE_FEED}
publicKey: ${KETREL_UPDATE_KEY}
downloadPage: ${KETREL_DOWNLOAD_PAGE}
`
}

/**
 * The packages that the built scripts load, with all that these need. The page carries its own.
 * @param {string} built
 * @param {Record<string, string>} dependencies
 * @param {string} home
 */
function copyPackages(built, dependencies, home) {
  const scripts = readdirSync(built).filter((name) => name.endsWith('.js'))
  const code = scripts.map((name) => readFileSync(join(built, name), 'utf8')).join('\n')
  const loaded = Object.keys(dependencies).filter((name) =>
    new RegExp(`(from |import\\()"${name}["/]`).test(code),
  )
  for (const folder of withTheirNeeds(loaded)) {
    const filter = (/** @type {string} */ path) =>
      isNeeded(path) && (path === folder || !path.endsWith('/node_modules')) // needed ones are copied too
    cpSync(folder, join(home, relative(root, folder)), { recursive: true, filter })
  }
}

/**
 * The packages that our sources import, with all that these need: what the page and the scripts may carry.
 * @param {Record<string, string>} installed
 */
function findUsedPackages(installed) {
  const source = join(root, 'src')
  const code = readdirSync(source, { recursive: true, encoding: 'utf8' })
    .filter((path) => /(?<!\.test)\.(tsx?|css)$/.test(path))
    .map((path) => readFileSync(join(source, path), 'utf8'))
    .join('\n')
  return withTheirNeeds(
    Object.keys(installed).filter((name) => new RegExp(`'${name}['/]`).test(code)),
  )
}

/**
 * @param {string[]} names
 * @returns {string[]} the folders of these packages and of all that they need
 */
function withTheirNeeds(names) {
  /** @type {Set<string>} */
  const folders = new Set()
  for (const name of names) addPackage(name, root, folders)
  return [...folders]
}

/**
 * @param {string} name
 * @param {string} from the folder of the package that needs it
 * @param {Set<string>} folders
 */
function addPackage(name, from, folders) {
  const folder = findPackage(name, from)
  if (!folder || folders.has(folder)) return // one for another system is not installed
  folders.add(folder)
  const description = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const needs = { ...description.dependencies, ...description.optionalDependencies }
  for (const need of Object.keys(needs)) addPackage(need, folder, folders)
}

/**
 * @param {string} name
 * @param {string} from
 * @returns {string | undefined}
 */
function findPackage(name, from) {
  const folder = join(from, 'node_modules', name)
  if (existsSync(folder)) return folder
  return from === root ? undefined : findPackage(name, dirname(from))
}

/**
 * The very version that runs here, because the compiled packages fit no other. It is kept for the next time.
 * @param {string} home
 * @returns {string} the text of its licence
 */
function copyNode(home) {
  const name = `node-linux-${process.arch}`
  const kept = join(root, 'node_modules/.cache', `${name}@${process.versions.node}`)
  if (!existsSync(kept)) {
    mkdirSync(dirname(kept), { recursive: true })
    const folder = mkdtempSync(join(dirname(kept), 'unfinished-node-'))
    try {
      const install = ['install', '--prefix', folder, '--no-save', '--ignore-scripts']
      const quietly = ['--no-audit', '--no-fund', '--loglevel=error']
      execFileSync('npm', [...install, ...quietly, `${name}@${process.versions.node}`])
      renameSync(join(folder, 'node_modules', name), kept)
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  }
  cpSync(join(kept, 'bin/node'), join(home, 'node'))
  return readFileSync(join(kept, 'LICENSE'), 'utf8')
}

/**
 * Loads all compiled parts with the package's own Node.js. If they didn't fit, the package would only
 * fail at the first start, on somebody else's machine.
 * @param {string} home
 */
function loadCompiledParts(home) {
  const parts = readdirSync(home, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith('.node'))
    .map((path) => join(home, path))
  execFileSync(join(home, 'node'), ['-e', 'process.argv.slice(1).forEach(require)', ...parts])
}

/** @param {string} path */
function isNeeded(path) {
  return holdsLicence(basename(path)) || !NOT_NEEDED.test(path)
}

/** @param {string} path @param {string} text */
function write(path, text, mode = 0o644) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text, { mode })
}
