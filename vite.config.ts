import { defineConfig } from 'vite'

// The interface. `kit.html` is served in development only.
export default defineConfig({
  root: 'renderer',
  base: './',
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'chrome140',
    rolldownOptions: {
      onLog(level, log, report) {
        if (log.code !== 'MODULE_LEVEL_DIRECTIVE') report(level, log) // "use client" of a library says nothing here
      },
    },
  },
  worker: { format: 'es' },
})
