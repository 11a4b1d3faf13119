import { defineConfig } from 'vitest/config'

const frameworkFile = (name: string) => new URL(`./film/${name}.ts`, import.meta.url).pathname

export default defineConfig({
  resolve: {
    alias: { '@remotion/player': frameworkFile('player'), remotion: frameworkFile('remotion') },
  },
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: 'parts',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules/**', '.build/**', '.run/**', 'tests/**'],
          testTimeout: 120_000,
        },
      },
      {
        // Each drives a browser of its own, so few run at once, and none beside the others.
        extends: true,
        test: {
          name: 'roads',
          include: ['tests/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
