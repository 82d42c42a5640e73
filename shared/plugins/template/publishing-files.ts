/*
 * Builds the texts that surround a plugin's own content when it is released: npm metadata, a
 * readme, an ignore list and a GitHub workflow. pluginPublishingFiles returns them as a record
 * from path to text and writes nothing to disk. The plugin's names and description flow into the
 * metadata and the readme, while the workflow is one constant for all plugins and reads the
 * version and the repository's name when it runs. That workflow stops if the tag and the
 * manifest's version differ, and it uploads its package only when the release holds no .zip yet.
 */
import { PLUGIN_HOST_API_VERSION } from '../manifest/index.ts'
import type { PluginTemplateOptions } from './parts.ts'

/**
 * The parts are left out because what they add to a package reaches these functions only as the
 * list of published names.
 */
type Plugin = Omit<PluginTemplateOptions, 'parts'>

/** `published` names the files and folders at the package's top that a release holds. */
export function pluginPublishingFiles(plugin: Plugin, version: string, published: string[]) {
  // Keys are paths from the package's top. RELEASE_WORKFLOW is declared further down, which works
  // because it is read when the function is called, after the module has been evaluated.
  return {
    'package.json': pluginPackageJson(plugin, version, published),
    'README.md': pluginReadme(plugin),
    '.github/workflows/release.yml': RELEASE_WORKFLOW,
    '.gitignore': 'node_modules/\n*.tgz\n',
  }
}

export function pluginPackageJson(
  { publisher, name, description }: Plugin,
  version: string,
  published: string[],
): string {
  // JSON.stringify keeps this order of fields. Duplicates in `published` are dropped and the rest
  // sorted, so the caller's order has no effect: tools, assets, tools becomes assets, tools.
  const fields = {
    name: `@${publisher}/${name}`,
    version,
    description,
    keywords: ['brivalto-plugin'],
    files: [...new Set(published)].sort(),
    scripts: { check: 'brivalto-plugin check', pack: 'brivalto-plugin pack' },
    devDependencies: { '@brivalto/plugin-cli': `^${PLUGIN_HOST_API_VERSION}` },
  }
  return `${JSON.stringify(fields, null, 2)}\n`
}

/**
 * The display name and description go in as they are, so a quote or an ampersand in them stays
 * readable in the heading.
 */
export function pluginReadme({ publisher, name, displayName, description }: Plugin): string {
  return `# ${displayName}

${description}

A plugin for [Brivalto](https://brivalto.example/): \`${publisher}/${name}\`.

## Develop

1. Install the dependencies: \`npm install\`.
2. In Brivalto, choose Plugins › Add a plugin… › This computer, pick this folder and tick "Develop from this folder". Brivalto then reloads the plugin after each change, with the files that a release would hold.
3. Run \`npm run check\` for the checks that Brivalto makes when the package is added.

Translate \`locales/zh-CN.json\`: until then it repeats \`locales/en.json\`.

## Publish

The plugin market lists plugins that are released on GitHub, from a public repository with the topic \`brivalto-plugin\` whose owner, a person or an organisation, is named \`${publisher}\` in lowercase. For each release:

1. Raise \`version\` in both \`package.json\` and \`.brivalto-plugin/plugin.json\`.
2. Choose Publish on GitHub in the Plugin Builder. Or push the tag \`v<version>\`: in a folder that was exported from Brivalto, \`.github/workflows/release.yml\` then packs the plugin and attaches it as a \`.zip\` to the tag's release, which it creates if there is none.

Add a licence before you publish.
`
}

/** Only one package may hang on a release, and one that was published from the application has it already. */
const RELEASE_WORKFLOW = `name: Release

on:
  push:
    tags: ['v*']

permissions:
  contents: write

jobs:
  release:
    runs-on: ubuntu-latest
    env:
      GH_TOKEN: \${{ github.token }}
      PACKAGE: \${{ github.event.repository.name }}-\${{ github.ref_name }}.zip
    steps:
      - uses: actions/checkout@v5
      - uses: actions/setup-node@v5
        with:
          node-version: 24
      - name: Compare the tag with the plugin's version
        run: |
          version=$(jq -r .version .brivalto-plugin/plugin.json)
          if [ "$GITHUB_REF_NAME" != "v$version" ]; then
            echo "::error::The tag $GITHUB_REF_NAME isn't v$version, the plugin's version"
            exit 1
          fi
      - name: Pack the plugin
        run: |
          npm install
          npm run pack -- --out "$RUNNER_TEMP"
          tar -xzf "$RUNNER_TEMP"/*.tgz -C "$RUNNER_TEMP"
          cd "$RUNNER_TEMP/package"
          zip -r -X "$RUNNER_TEMP/$PACKAGE" .
      - name: Attach the package to the release
        run: |
          if ! gh release view "$GITHUB_REF_NAME" > /dev/null; then
            gh release create "$GITHUB_REF_NAME" --verify-tag --title "$GITHUB_REF_NAME" --notes ''
          fi
          packages=$(gh release view "$GITHUB_REF_NAME" --json assets --jq '[.assets[].name | select(endswith(".zip"))] | length')
          if [ "$packages" = 0 ]; then
            gh release upload "$GITHUB_REF_NAME" "$RUNNER_TEMP/$PACKAGE"
          fi
`
