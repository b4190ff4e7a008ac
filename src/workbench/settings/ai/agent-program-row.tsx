/*
 * Shows which program file is in use for a coding agent and lets the user choose another or go
 * back to the automatic search. The choice is made through `ipc.ai.cliChoosePath`; its answer is
 * copied into the session's settings, after which the parent and the model lists are told to look
 * again.
 */
import { useState } from 'react'
import { AGENT_NAMES, type AiCliProvider } from '../../../shared/ai/cli-agents'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { loadModels } from '../../ai/models/model-lists'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Field } from '../../ui/field'

/**
 * `file` only appears in the hint, while `setting` is the key under which the session keeps the
 * path. `as const` keeps the keys literal, so `session.settings[setting]` stays typed.
 */
const programs = {
  codex: { file: 'codex', setting: 'aiCodexPath' },
  'claude-code': { file: 'claude', setting: 'aiClaudeCodePath' },
} as const

export interface AgentProgramRowProps {
  provider: AiCliProvider
  /**
   * Shown only while no path is chosen.
   */
  foundPath: string | undefined
  /**
   * Called after the path has changed, so that the parent can ask for the status again.
   */
  onChanged: () => void
}

/** Where the program of a coding agent lies. Only the application may set it, after it has looked at the file. */
export function AgentProgramRow({ provider, foundPath, onChanged }: AgentProgramRowProps) {
  const { file, setting } = programs[provider]
  const name = AGENT_NAMES[provider]
  const chosen = useSession((session) => session.settings[setting])
  const [problem, setProblem] = useState<string>()
  // `||` rather than `??`: an empty setting counts as no choice, too.
  const shown = chosen || (foundPath ? `Found automatically · ${foundPath}` : 'Found automatically')

  async function choose(reset: boolean): Promise<void> {
    setProblem(undefined)
    try {
      const { path, error } = await ipc.ai.cliChoosePath({ provider, reset })
      setProblem(error)
      // The same path means that nothing has to be asked again. The error is set before this, so a
      // refused file is still explained.
      if (path === chosen) return
      useSession.setState(({ settings }) => ({ settings: { ...settings, [setting]: path } }))
      onChanged()
      void loadModels({ refresh: true })
    } catch (error) {
      setProblem(`Could not choose the file. ${errorText(error)}`)
    }
  }

  return (
    <Field
      layout="row"
      label="Program"
      error={problem}
      hint={`Only if Ketrel cannot find ${name} by itself. The file must be called ${file}. Without a choice Ketrel looks on PATH and in the usual folders.`}
    >
      {(control) => (
        <>
          <span title={shown} className="min-w-0 flex-1 truncate text-fg-2 select-text">
            {shown}
          </span>
          <Button
            {...control}
            type="button"
            size="sm"
            aria-label={`Choose the ${name} program`}
            onClick={() => void choose(false)}
          >
            Choose…
          </Button>
          {chosen && (
            <Button type="button" variant="ghost" size="sm" onClick={() => void choose(true)}>
              Reset
            </Button>
          )}
        </>
      )}
    </Field>
  )
}
