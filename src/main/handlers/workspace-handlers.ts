// Requests about the team's workspace. The page can open only folders that the user has picked, now or before.

import { z } from 'zod'
import {
  NotebookSchema,
  QueryWriteSchema,
  SnippetSchema,
} from '../../shared/workspace/workspace-files'
import type { AppContext } from '../app-context'
import type { SentValues } from '../workspace/sent-values'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

const Snippets = z.array(SnippetSchema).max(2_000)
/**
 * Counted in UTF-16 units, for names, paths and passwords alike: 4,096 still pass, 4,097 are
 * refused.
 */
const LONGEST_TEXT = 4_096

export function workspaceHandlers({ shell, workspace, recentWorkspaces }: AppContext) {
  return {
    'ketrel:workspace:openDialog': async () => {
      const [folder] = await shell.dialogs.chooseOpen({
        title: 'Open workspace folder',
        kind: 'folder',
        mayCreateFolder: true,
      })
      // Null tells the page that no folder was picked, which is no error.
      return folder === undefined ? null : openApproved(folder)
    },
    'ketrel:workspace:openRecent': async (_sender, path) => {
      // The page sends this path itself, so it counts only if it is on the list already. What is
      // no usable string fails in requiredName first.
      if (!recentWorkspaces.has(requiredName(path, 'path'))) {
        throw new Error('That folder is not in your recent workspaces')
      }
      try {
        // The await matters: without it a rejection would pass by the catch, and the entry would
        // stay in the list.
        return await openApproved(path)
      } catch (error) {
        // A share that doesn't answer today may tomorrow.
        if ((error as NodeJS.ErrnoException).code !== 'ESILENT') recentWorkspaces.remove(path)
        // The page hears of the failure in either case. Once removed, the same path is refused
        // above until something adds it again.
        throw error
      }
    },
    'ketrel:workspace:close': () => workspace.close(),
    'ketrel:workspace:current': () => workspace.current(),
    'ketrel:workspace:recents': () => recentWorkspaces.list(),
    'ketrel:workspace:forgetRecent': (_sender, path) =>
      recentWorkspaces.remove(requiredName(path, 'path')),

    'ketrel:workspace:writeQuery': (_sender, query) =>
      workspace.writeQuery(validated(QueryWriteSchema, query)),
    'ketrel:workspace:readQuery': (_sender, path) =>
      workspace.readQuery(requiredName(path, 'path')),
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

    'ketrel:workspace:profileConfig': async (_sender, sent) => {
      const id = requiredName(sent, 'profile')
      const profile = await workspace.profileConfig(id)
      const values = workspace.unacceptedValues(id)
      if (values) {
        if (!(await acceptsValues(profile.config.name, values))) {
          throw new Error('Not connected, since sending values of this machine was not accepted.')
        }
        // Takes the very values that the question listed. This comes before the question about the
        // SQL, so refusing the SQL doesn't take it back.
        workspace.acceptValues(id, values)
      }
      const sql = workspace.unacceptedStartupSql(id)
      if (sql !== undefined) {
        if (!(await acceptsStartupSql(profile.config.name, sql))) {
          throw new Error('Not connected, since its startup SQL was not accepted.')
        }
        workspace.acceptStartupSql(id, sql)
      }
      // Reached only when nothing was left to accept or the user accepted it. A refusal throws,
      // and the page gets no profile.
      return profile
    },
    'ketrel:workspace:setPassword': (_sender, id, password) => {
      // An empty password passes, unlike an empty id.
      if (typeof password !== 'string' || password.length > LONGEST_TEXT) {
        throw new Error('Invalid password')
      }
      workspace.setPassword(requiredName(id, 'profile'), password)
    },
  } satisfies Handlers

  async function acceptsValues(name: string, values: SentValues): Promise<boolean> {
    const { variables, server } = values
    const answer = await shell.dialogs.ask({
      kind: 'question',
      title: `"${name}" sends values of this machine to ${server}.`,
      text:
        'The files of the workspace put these environment variables into its login, database or host. ' +
        `Accept only if none of them is a secret:\n\n${variables.join('\n')}`,
      buttons: ['Cancel', 'Send and connect'],
      defaultButton: 0,
      dismissButton: 0,
    })
    // The answer is the index of a button. Default and dismissal both stand for 0, Cancel, so only
    // choosing the second button gives 1.
    return answer === 1
  }

  async function acceptsStartupSql(name: string, sql: string): Promise<boolean> {
    const answer = await shell.dialogs.ask({
      kind: 'question',
      title: `"${name}" runs SQL when it connects.`,
      text: `The files of the workspace ask for it. It runs with your rights on the server:\n\n${asShown(sql)}`,
      buttons: ['Cancel', 'Run and connect'],
      defaultButton: 0,
      dismissButton: 0,
    })
    return answer === 1
  }

  // The dialog and the recent list both end here. A folder joins the list only after it has
  // opened, since being on it lets the page open the folder again. What is added is the root that
  // the workspace reports, not the path as it came.
  async function openApproved(folder: string) {
    const snapshot = await workspace.open(folder)
    recentWorkspaces.add(snapshot.root)
    return snapshot
  }
}

/** Without what could push a part of the SQL out of sight, or hide it. */
function asShown(sql: string): string {
  const lines = sql.split('\n').filter((line) => line.trim() !== '')
  // The class is a double negation: every character of Unicode's category C, such as control and
  // format characters, except the tab. U+202E shows as U+FFFD, while a carriage return at the
  // line's end goes with trimEnd. Only the question uses this text; acceptStartupSql gets the SQL
  // unchanged.
  return lines.map((line) => line.trimEnd().replace(/[^\P{C}\t]/gu, '\uFFFD')).join('\n')
}

function requiredName(sent: unknown, what: string): string {
  if (typeof sent === 'string' && sent !== '' && sent.length <= LONGEST_TEXT) return sent
  throw new Error(`Invalid ${what}`)
}

function overwriting(baseRev: unknown, overwrite: unknown) {
  // Only a literal true overwrites: 'true' or 1 count as false. A baseRev that is no string
  // becomes null instead of an error.
  return { baseRev: textOrNull(baseRev), overwrite: overwrite === true }
}

function textOrNull(sent: unknown): string | null {
  return typeof sent === 'string' ? sent : null
}
