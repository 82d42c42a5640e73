import { defineConfig } from 'vite'

// The interface. `kit.html` is served in development only.
export default defineConfig({
  root: 'renderer',
  base: './',
  build: { outDir: '../dist/renderer', emptyOutDir: true, target: 'chrome140' },
  worker: { format: 'es' },
})
