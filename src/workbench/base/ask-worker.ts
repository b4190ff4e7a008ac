// Has a question answered in a worker, where it can be stopped: an expression that a user typed may search for years.

const WORKER_PATIENCE_MS = 2_000

/**
 * Asks a worker that first sends 'started' and then its answer. `hear` gets undefined when the answer took
 * too long. Returns a function that ends the worker without an answer.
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
    // The time counts from the start of the work: on a busy machine, starting the worker alone may take as long.
    if (data === 'started') timer = setTimeout(() => finish(undefined), WORKER_PATIENCE_MS)
    else finish(data)
  }
  worker.postMessage(question)
  return end
}
