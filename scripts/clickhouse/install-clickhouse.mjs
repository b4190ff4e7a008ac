// Where is the ClickHouse that the tests run?
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { cachedPackage } from '../cached-package.mjs'

/**
 * The path of its library, which is installed where it is missing.
 * @returns {Promise<string>}
 */
export function installClickhouse() {
  return cachedPackage('chdb@3.4.0', findLibrary, { title: 'ClickHouse' })
}

/** @param {string} place */
function findLibrary(place) {
  const platforms = join(place, 'node_modules', '@chdb')
  if (!existsSync(platforms)) return undefined
  return readdirSync(platforms)
    .map((platform) => join(platforms, platform, 'libchdb.so'))
    .find((library) => existsSync(library))
}
