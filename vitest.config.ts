import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

const frameworkFile = (name: string) => fileURLToPath(new URL(`./film/${name}.ts`, import.meta.url))

// From version 25 on Node has a `localStorage` of its own, which would hide that of the tests' page.
const NO_STORAGE = '--no-experimental-webstorage'

export default defineConfig({
  resolve: {
    alias: { '@remotion/player': frameworkFile('remotionPlayer'), remotion: frameworkFile('remotion') },
  },
  test: {
    // Long enough for the busiest machine: only what hangs should ever run into these.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: ['tests/patience.ts'],
    execArgv: process.allowedNodeEnvironmentFlags.has(NO_STORAGE) ? [NO_STORAGE] : [],
    projects: [
      {
        extends: true,
        test: {
          name: 'parts',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules/**', '.build/**', '.run/**', 'tests/**'],
        },
      },
      {
        // Each drives a browser of its own, so few run at once, and none beside the others.
        extends: true,
        test: {
          name: 'roads',
          include: ['tests/**/*.test.ts'],
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
