import { fileURLToPath } from 'node:url'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  // Relative, because the shell decides under which address the page stands.
  base: './',
  plugins: [react(), tailwindcss()],
  build: {
    outDir: fileURLToPath(new URL('../../.build/page', import.meta.url)),
    target: 'chrome120',
    // The browser reads a script of plain characters faster, and keeps it in half the memory.
    rolldownOptions: { output: { charset: 'ascii' } },
    // The page is read from the disk: one file starts faster than many, and nothing warns about its size.
    chunkSizeWarningLimit: 10_000,
  },
})
