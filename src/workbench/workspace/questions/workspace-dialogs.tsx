// Shows the question that the team workspace is asking the user. There is only one at a time.

import type { ReactNode } from 'react'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { ask, useWorkspace, type WorkspaceQuestion } from '../../store/workspace/use-workspace'
import { replaceByWorkspaceNotebook } from '../../store/workspace/workspace-notebooks'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { ConnectionStringDialog } from './connection-string-dialog'
import { PasswordDialog } from './password-dialog'
import { SaveQueryDialog } from './save-query-dialog'

/**
 * Draws nothing while the question is empty. Each dialog below is rendered as open, so it leaves
 * the screen when the question in the store is cleared or replaced, not by a state of its own.
 */
export function WorkspaceDialogs() {
  const question = useWorkspace((workspace) => workspace.question)
  return question && <Question question={question} />
}

/**
 * The kind narrows the type, so each case can reach only the fields of its own question.
 */
function Question({ question }: { question: WorkspaceQuestion }): ReactNode {
  switch (question.kind) {
    case 'password':
      // The question's fields become the props, so their names have to agree with those of the
      // dialog.
      return <PasswordDialog {...question} />
    case 'saveQuery':
      return <SaveQueryDialog tabId={question.tabId} />
    case 'connectionString':
      return <ConnectionStringDialog />
    case 'replaceNotebook':
      return (
        <ConfirmDialog
          open
          onOpenChange={close}
          title="Replace your notebook?"
          description="This connection already has a notebook draft with content. Opening the workspace notebook replaces it."
          confirmLabel="Replace"
          onConfirm={() => void replaceByWorkspaceNotebook(question.file)}
        />
      )
    case 'overwrite':
      // The words are spread after confirmLabel on purpose: the reason `gone` brings a label of
      // its own, which has to win over "Overwrite".
      return (
        <ConfirmDialog
          open
          onOpenChange={close}
          confirmLabel="Overwrite"
          {...overwriteWords(question)}
          onConfirm={() => void question.overwrite()}
        />
      )
    case 'leaveForm':
      return <LeaveFormDialog {...question} />
  }
}

/**
 * A component of its own because it needs a hook, which must not be called inside one case of the
 * switch in Question.
 */
function LeaveFormDialog({ connection, leave }: Extract<WorkspaceQuestion, { kind: 'leaveForm' }>) {
  const label = useConnectionLabel()
  return (
    <ConfirmDialog
      open
      onOpenChange={close}
      title="Leave the form you are filling in?"
      description={
        <span className="wrap-anywhere">
          The form for <strong className="font-semibold text-fg">{label(connection)}</strong> wants
          to open in its place. What you typed is there again when you return to your form, until
          Ketrel closes.
        </span>
      }
      variant="primary"
      confirmLabel="Open the other form"
      onConfirm={leave}
    />
  )
}

/**
 * Ignores the new open state that ConfirmDialog may pass. These dialogs are always given as open,
 * so a change is taken as a wish to leave.
 */
function close(): void {
  ask(null)
}

/**
 * Chooses the title and description by what happened to the file. The result is spread into
 * ConfirmDialog, so its keys have to be names of that component's props.
 */
function overwriteWords({ name, reason }: Extract<WorkspaceQuestion, { kind: 'overwrite' }>) {
  switch (reason) {
    // Differs from `fileChanged` below in what the change is measured against: here the moment of
    // opening, there the last time the tab read or saved the file.
    case 'changed':
      return {
        title: 'File changed on disk',
        description: `"${name}" was edited outside Ketrel since you opened it (a teammate, git, or another editor). Overwrite it with your version?`,
      }
    // Nothing is left to overwrite, so the button gets other words than in the remaining cases.
    case 'gone':
      return {
        title: 'File is gone',
        confirmLabel: 'Write it again',
        description: `"${name}" was renamed or deleted outside Ketrel since you opened it (a teammate or git). Write it again under its old name?`,
      }
    case 'fileChanged':
      return {
        title: 'File changed on disk',
        description: `"${name}" was changed by another program or another tab since this tab last read or saved it. Overwrite it with the text of this tab?`,
      }
    case 'otherConnection':
      return {
        title: 'Notebook of another connection',
        description: `"${name}" was last saved from the notebook of another connection. Overwrite it with the cells of this one?`,
      }
  }
}
