// A machine that is busy with something else may take seconds for what usually takes a moment. `expect.poll`
// has its patience from the configuration; this gives `vi.waitFor` and `vi.waitUntil` the same.
import { vi } from 'vitest'

const PATIENCE_MS = 20_000

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options) => waitFor(callback, options ?? { timeout: PATIENCE_MS })
vi.waitUntil = (callback, options) => waitUntil(callback, options ?? { timeout: PATIENCE_MS })
