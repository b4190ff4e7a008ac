// `npm run package`: makes a Debian package that brings its own Node.js, so that people who only use Ketrel
// need neither npm nor this checkout. It lands in `dist-package/`.
//
// Who publishes it sets where it looks for updates:
//   KETREL_UPDATE_FEED    the folder on a web server with the manifests and their files
//   KETREL_UPDATE_KEY     the public key for the manifests: Base64 of the 32 bytes of an Ed25519 key
//   KETREL_DOWNLOAD_PAGE  where people download Ketrel by hand
//   KETREL_RELEASE_NOTES  what stands before "v3.2.0" in the address of that version's notes
import { join } from 'node:path'
import { installPackages, root } from './install.mjs'
import { ensurePrograms } from './system-packages.mjs'

const OLDEST_SAFE_NODE = 22 // gets security fixes until 30 April 2027

try {
  if (process.platform !== 'linux') throw new Error('Only the Debian package can be made so far.')
  ensurePrograms([{ program: 'dpkg-deb', package: 'dpkg', purpose: 'packing the package' }])
  await installPackages()
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}

process.env.VITE_DOWNLOAD_PAGE = process.env.KETREL_DOWNLOAD_PAGE ?? ''
process.env.VITE_RELEASE_NOTES_PAGE = process.env.KETREL_RELEASE_NOTES ?? ''
// Only now, because these need the installed packages.
const { build } = await import('./build.mjs')
const { makePackage } = await import('./make-package.mjs')
await build()
console.log(makePackage(join(root, 'dist-package')))
if (Number.parseInt(process.versions.node) < OLDEST_SAFE_NODE) {
  console.warn(
    `Don't publish this package: it brings Node.js ${process.versions.node}, which gets no more security fixes.\n` +
      `Make it with Node.js ${OLDEST_SAFE_NODE} or later.`,
  )
}
