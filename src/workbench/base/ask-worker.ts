// Has a question answered beside the page, where it can be given up: an expression that a user typed may
// search for years.

export const WORKER_PATIENCE_MS = 2_000

/**
 * The worker first sends 'started' and then its answer. Hears undefined when that took too long. What is
 * returned ends the worker without an answer.
 */
export function askWorker<Answer>(
  worker: Worker,
  question: unknown,
  hear: (answer: Answer | undefined) => void,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  function end(): void {
    clearTimeout(timer)
    worker.terminate()
  }
  function finish(answer: Answer | undefined): void {
    end()
    hear(answer)
  }
  worker.onmessage = ({ data }: MessageEvent<Answer | 'started'>) => {
    // On a busy machine, starting the worker alone may take as long.
    if (data === 'started') timer = setTimeout(() => finish(undefined), WORKER_PATIENCE_MS)
    else finish(data)
  }
  worker.postMessage(question)
  return end
}
