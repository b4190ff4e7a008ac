// Where each connection's tabs are stored between two starts.

import { storedTexts } from '../stored/stored-texts'

export const STORAGE_PREFIX = 'ketrel.tabs.v1.'

const strips = storedTexts({ texts: STORAGE_PREFIX, times: 'ketrel.tabs.savedAt.', copies: '' })

export const {
  read: readStrip,
  lastOnDisk: lastStripOnDisk,
  ids: storedConnectionIds,
  write: writeStrip,
  bringBackLost: bringBackLostStrips,
} = strips
