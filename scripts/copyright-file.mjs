// Which licences come with the Debian package? Debian wants them in one file, and most of them ask that
// their text goes wherever their code goes, the compiled page included.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const LICENCE = /^(un)?licen[cs]e|^copying|^notice|^copyright|^third-?party/i

/** @param {string} fileName */
export function holdsLicence(fileName) {
  return LICENCE.test(fileName)
}

/**
 * @param {string[]} packageFolders
 * @param {string} nodeLicence the text that comes with the Node.js in the package
 */
export function copyrightFile(packageFolders, nodeLicence) {
  const own =
    'Copyright the Ketrel developers.\n\n' +
    'Ketrel carries the works below, or parts of them, under their own licences.'
  const others = new Set(packageFolders.map(licenceOfPackage).sort())
  const node = part(`Node.js ${process.versions.node}`, nodeLicence)
  return [part('Ketrel', own), ...others, node].join('\n')
}

/** @param {string} folder */
function licenceOfPackage(folder) {
  const about = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const files = readdirSync(folder).filter(holdsLicence)
  const texts = files.map((file) => readFileSync(join(folder, file), 'utf8'))
  const text = texts.join('\n\n') || licenceInReadme(folder) || standardText(about)
  if (!text) throw new Error(`${about.name} comes without the text of its licence.`)
  return part(`${about.name} ${about.version}`, text)
}

/** @param {string} folder */
function licenceInReadme(folder) {
  const readme = join(folder, 'README.md')
  if (!existsSync(readme)) return undefined
  return /^#* *licen[cs]e\s*\n([\s\S]+)/im.exec(readFileSync(readme, 'utf8'))?.[1]
}

/** @param {{ license?: string, author?: string | { name: string } }} about */
function standardText({ license, author }) {
  const owner = typeof author === 'string' ? author : author?.name
  return license === 'MIT' && owner ? `Copyright (c) ${owner}\n\n${MIT}` : undefined
}

/** @param {string} title @param {string} text */
function part(title, text) {
  return `${title} ${'-'.repeat(Math.max(3, 78 - title.length))}\n\n${text.replaceAll('\r', '').trim()}\n`
}

const MIT = `Permission is hereby granted, free of charge, to any person obtaining a copy
of this software and associated documentation files (the "Software"), to deal
in the Software without restriction, including without limitation the rights
to use, copy, modify, merge, publish, distribute, sublicense, and/or sell
copies of the Software, and to permit persons to whom the Software is
furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all
copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR
IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY,
FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE
AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER
LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM,
OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE
SOFTWARE.`
