import { hash } from 'node:crypto'
import { readFileSync, realpathSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'
import manifest from './package.json' with { type: 'json' }
import { basisTranscoder } from './scripts/basis-transcoder.ts'
import { canvasCheckers } from './scripts/canvas-checkers.ts'
import { stageChunks } from './scripts/stage-chunks.ts'

const source = (path: string) => fileURLToPath(new URL(`renderer/${path}`, import.meta.url))

/** Shown in the desktop shell's own windows. */
const shellPages = { gameRecorder: source('game-recorder.html'), webGameHost: source('web-game-host.html') }
const stages = {
  start: source('boot/main.tsx'),
  composer: source('widgets/composer/home/home-composer-box.tsx'), // loaded as soon as the window is idle
}

/** The page's policy allows the inline script of the frame that draws SVGs by its hash. */
const svgFramePolicy = {
  name: 'svg-frame-policy',
  transformIndexHtml: (html: string) =>
    html.replace(
      '%SVG_FRAME_HASH%',
      `sha256-${hash('sha256', readFileSync(source('client/svg-frame.js')), 'base64')}`,
    ),
}

// The interface. `kit.html` is served in development only.
export default defineConfig({
  root: 'renderer',
  base: './',
  define: { 'import.meta.env.APP_VERSION': JSON.stringify(manifest.version) },
  plugins: [canvasCheckers(), basisTranscoder(), svgFramePolicy],
  // Both are imported lazily. If Vite discovered them only then, it would reload the page in development.
  optimizeDeps: { include: ['@google/model-viewer', 'mediabunny'] },
  server: {
    // A game's page, on another port of this computer, must read nothing here, and the data folder is served to nobody.
    cors: false,
    fs: {
      allow: ['renderer', 'shared', 'resources/icon', 'CHANGELOG.md', 'node_modules'].map((name) =>
        realpathSync(new URL(name, import.meta.url)),
      ),
    },
  },
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'es2024', // Safari 26 doesn't know `using`
    cssTarget: 'chrome140',
    rolldownOptions: {
      input: { index: source('index.html'), ...shellPages },
      output: {
        codeSplitting: { groups: stageChunks(stages, Object.values(shellPages)) },
        // The 3D viewer looks for its decoders by name.
        assetFileNames: ({ originalFileNames: [source = ''] }) =>
          source.includes('/three/examples/jsm/libs/')
            ? 'model-decoders/[name][extname]'
            : 'assets/[name]-[hash][extname]',
      },
      onLog(level, log, report) {
        if (log.code !== 'MODULE_LEVEL_DIRECTIVE') report(level, log) // "use client" of a library says nothing here
      },
    },
  },
  worker: { format: 'es' },
})
