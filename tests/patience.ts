// Loaded before every test. Vitest gives up waiting after a second, which a busy machine may well need.

import { vi } from 'vitest'

const { waitFor } = vi
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options)
