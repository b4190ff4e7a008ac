// Runs a script of this folder, unless the Node.js at hand is too old for it: `node scripts/run.cjs start`.
// This file is written so that even Node.js 8 can read it, since it is the one that names the wrong version.
'use strict'

var wanted = require('../package.json').engines.node.replace('>=', '') // "20.19"
var parts = wanted.split('.').map(Number)
var present = process.versions.node.split('.').map(Number)
if (present[0] < parts[0] || (present[0] === parts[0] && present[1] < parts[1])) {
  console.error(
    'Ketrel needs Node.js ' +
      wanted +
      ' or later, and this is ' +
      process.versions.node +
      '.\n' +
      'Install a newer one (https://nodejs.org), then run the same command again.',
  )
  process.exit(1)
}
var script = './' + process.argv.splice(2, 1)[0] + '.mjs'
eval('import(script)') // as text, because old versions refuse a file that holds this word
