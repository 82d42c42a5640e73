// Packages the Electron shell for macOS, Windows and Linux. It has never been run; see `platform/electron/README.md`.
import { existsSync, globSync } from 'node:fs'

const feed = process.env.BRIVALTO_UPDATE_URL
const [node = ''] = globSync('node_modules/node-{,bin-}{darwin,linux,win}-*/bin')

export default {
  appId: 'brivalto.desktop',
  productName: 'Brivalto',
  extraMetadata: { main: 'dist/electron/main.js', productName: 'Brivalto' },
  directories: { output: 'dist/packages', buildResources: 'resources/icon' },
  // The service runs threads and page scripts from its sources, and starts programs from its packages.
  asar: false,
  files: [
    'dist/{electron,launcher,renderer,service}/**',
    '{daemon,shared,resources,packages/{game-sdk,multiplayer-server}}/**',
    '!resources/{examples,skills}/**',
    '!**/*.{test.ts,map}',
    '!dist/*/compiled/**',
    '!node_modules/{node-{,bin-}{darwin,linux,win}-*,vite,rolldown,@rolldown}/**', // only a checkout builds
    // Outside of packages, the service builds these anew, so a checkout must not find them in their place.
    { from: 'dist/packaged', to: 'dist' },
  ],
  extraResources: [
    { from: 'resources/desktop-config.json', to: 'desktop-config.json' },
    { from: 'resources/examples', to: 'examples' },
    { from: 'dist/plugin-ui', to: 'plugin-ui' },
    { from: '.runtime/preinstalled-plugins', to: 'preinstalled-plugins' },
    { from: 'integrations/skills/brivalto-studio', to: 'integrations/skills/brivalto-studio' },
    // The pinned Node, for games' own scripts. It is the building system's, so each system builds its own package.
    { from: node, to: process.platform === 'win32' ? 'runtime' : 'runtime/bin' },
  ].filter(({ from }) => from && existsSync(from)),
  publish: feed ? { provider: 'generic', url: feed, channel: 'latest' } : null,
  mac: { target: ['dmg', 'zip'], category: 'public.app-category.developer-tools' },
  win: { target: 'nsis' },
  nsis: { oneClick: false },
  linux: { target: 'AppImage', category: 'Development' },
}
