// Is this SSH server the one the user means? The application asks while a tunnel opens and takes silence
// for a no, so a question that nobody answers goes away by itself.

import { useEffect, useState, type ReactNode } from 'react'
import {
  HOST_KEY_PROMPT_TIMEOUT_MS,
  type SshHostKeyPrompt,
} from '../../shared/connections/host-key'
import { ipc } from '../base/ipc'
import { bridgePlatform } from '../base/page-platform'
import { ConfirmDialog } from '../ui/confirm-dialog'
import { Notice } from '../ui/notice'
import { noteAnswer } from './use-connection-editor'

interface Question {
  readonly prompt: SshHostKeyPrompt
  readonly endsAt: number
}

/** Mounted once for the window. Several tunnels may ask at the same time: the first comes first. */
export function HostKeyDialog() {
  const [questions, setQuestions] = useState<readonly Question[]>([])

  useEffect(() => {
    if (!bridgePlatform()) return
    return ketrelEvents.on('ketrel:ssh:hostKeyPrompt', (prompt) => {
      const question = { prompt, endsAt: Date.now() + HOST_KEY_PROMPT_TIMEOUT_MS }
      setQuestions((waiting) => [...waiting, question])
    })
  }, [])

  const [question] = questions
  const remove = (id: string) =>
    setQuestions((waiting) => waiting.filter(({ prompt }) => prompt.requestId !== id))
  if (!question) return null
  return (
    <HostKeyQuestion
      key={question.prompt.requestId}
      {...question}
      onEnd={() => remove(question.prompt.requestId)}
    />
  )
}

function HostKeyQuestion({ prompt, endsAt, onEnd }: Question & { onEnd: () => void }) {
  const secondsLeft = useSecondsUntil(endsAt, onEnd)
  const { host, port, fingerprint, requestId } = prompt
  const address = <strong className="font-semibold text-fg">{`${host}:${port}`}</strong>
  const changed = prompt.kind === 'changed'

  function answer(accept: boolean) {
    noteAnswer()
    ipc.conn.respondHostKey(requestId, accept).catch((error) => {
      console.error('[ketrel] respondHostKey failed', error)
    })
    onEnd()
  }

  return (
    <ConfirmDialog
      open
      wide={changed}
      // Follows a yes as well, but only the first answer counts.
      onOpenChange={() => answer(false)}
      onConfirm={() => answer(true)}
      title={changed ? 'The SSH server shows another key' : 'Trust this SSH server?'}
      description={
        changed ? (
          <>{address} does not show the key that you trusted before.</>
        ) : (
          <>Ketrel connects to {address} for the first time.</>
        )
      }
      details={
        <div className="flex flex-col gap-3">
          {changed && (
            <Notice tone="danger">
              Someone may be standing in for the server to read what you send. If it was set up
              anew, whoever runs it can confirm the new key.
            </Notice>
          )}
          <dl className="flex flex-col gap-2">
            {changed && <Fingerprint label="Trusted key">{prompt.expectedFingerprint}</Fingerprint>}
            <Fingerprint label={changed ? 'Key it shows now' : 'Its key'}>
              {fingerprint}
            </Fingerprint>
          </dl>
          <p className="text-12 text-fg-2 tabular-nums">
            Compare it with the fingerprint that the server’s owner gives you. Without an answer,
            the connection is refused in {secondsLeft} s.
          </p>
        </div>
      }
      cancelLabel="Don’t connect"
      confirmLabel={changed ? 'Trust the new key' : 'Trust and connect'}
      variant={changed ? 'destructive' : 'primary'}
    />
  )
}

function Fingerprint({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt className="text-12 text-fg-2">{label}</dt>
      <dd className="font-mono text-12 wrap-anywhere select-text">{children}</dd>
    </div>
  )
}

function useSecondsUntil(time: number, onEnd: () => void): number {
  const secondsLeft = () => Math.max(0, Math.ceil((time - Date.now()) / 1000))
  const [seconds, setSeconds] = useState(secondsLeft)
  useEffect(() => {
    const timer = setInterval(() => {
      setSeconds(secondsLeft())
      if (Date.now() >= time) onEnd()
    }, 1000)
    return () => clearInterval(timer)
  })
  return seconds
}
