import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: {
    alias: {
      '@remotion/player': new URL('./film/player.ts', import.meta.url).pathname,
      remotion: new URL('./film/remotion.ts', import.meta.url).pathname,
    },
  },
  test: {
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules/**', '.build/**', '.run/**'],
    testTimeout: 20_000,
  },
})
