// Requests about the team's workspace. The page can open only folders that the user has picked, now or before.

import { z } from 'zod'
import {
  NotebookSchema,
  QueryWriteSchema,
  SnippetSchema,
} from '../../shared/workspace/workspace-files'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

const Snippets = z.array(SnippetSchema).max(2_000)
const LONGEST_TEXT = 4_096

export function workspaceHandlers({ shell, workspace, recentWorkspaces }: AppContext) {
  return {
    'ketrel:workspace:openDialog': async () => {
      const [folder] = await shell.dialogs.chooseOpen({
        title: 'Open workspace folder',
        kind: 'folder',
        mayCreateFolder: true,
      })
      return folder === undefined ? null : openApproved(folder)
    },
    'ketrel:workspace:openRecent': (_sender, path) => {
      if (!recentWorkspaces.has(requiredName(path, 'path'))) {
        throw new Error('That folder is not in your recent workspaces')
      }
      return openApproved(path)
    },
    'ketrel:workspace:close': () => workspace.close(),
    'ketrel:workspace:current': () => workspace.current(),
    'ketrel:workspace:recents': () => recentWorkspaces.list(),
    'ketrel:workspace:forgetRecent': (_sender, path) =>
      recentWorkspaces.remove(requiredName(path, 'path')),

    'ketrel:workspace:writeQuery': (_sender, query) =>
      workspace.writeQuery(validated(QueryWriteSchema, query)),
    'ketrel:workspace:deleteQuery': (_sender, path) =>
      workspace.deleteQuery(requiredName(path, 'path')),
    'ketrel:workspace:writeSnippets': (_sender, snippets, baseRev, overwrite) =>
      workspace.writeSnippets(validated(Snippets, snippets), overwriting(baseRev, overwrite)),
    'ketrel:workspace:writeNotebook': (_sender, notebook, file, baseRev, overwrite) =>
      workspace.writeNotebook(
        validated(NotebookSchema, notebook),
        textOrNull(file),
        overwriting(baseRev, overwrite),
      ),
    'ketrel:workspace:readNotebook': (_sender, file) =>
      workspace.readNotebook(requiredName(file, 'file')),

    'ketrel:workspace:profileConfig': (_sender, id) =>
      workspace.profileConfig(requiredName(id, 'profile')),
    'ketrel:workspace:setPassword': (_sender, id, password) => {
      if (typeof password !== 'string' || password.length > LONGEST_TEXT) {
        throw new Error('Invalid password')
      }
      workspace.setPassword(requiredName(id, 'profile'), password)
    },
  } satisfies Handlers

  function openApproved(folder: string) {
    const snapshot = workspace.open(folder)
    recentWorkspaces.add(snapshot.root)
    return snapshot
  }
}

function requiredName(sent: unknown, what: string): string {
  if (typeof sent === 'string' && sent !== '' && sent.length <= LONGEST_TEXT) return sent
  throw new Error(`Invalid ${what}`)
}

function overwriting(baseRev: unknown, overwrite: unknown) {
  return { baseRev: textOrNull(baseRev), overwrite: overwrite === true }
}

function textOrNull(sent: unknown): string | null {
  return typeof sent === 'string' ? sent : null
}
