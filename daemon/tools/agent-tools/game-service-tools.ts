/*
 * Builds the agent tools that connect a browser game to local services, for multiplayer and for
 * the SDK alone. The work itself is done by the GameSdk and Multiplayer objects passed in; the
 * code here checks for cancellation, hands each result to the next call and words the answer.
 * Setup is a fixed chain: what configure or localServices returns is the input of the write that
 * follows. The paths that write returns go both into the text for the agent and into the result's
 * details.
 */
import Type from 'typebox'
import { defineTool, textResult } from '../tool-definition.ts'

/**
 * Both limits also bound maxClients in the schema below, whose description repeats them as plain
 * text ("2 to 8"), so a change here needs that text changed too.
 */
export const LOCAL_MULTIPLAYER_MIN_CLIENTS = 2
/** Rooms stay small until larger ones have rules and load tests. */
export const LOCAL_MULTIPLAYER_MAX_CLIENTS = 8

/** Where a service wrote its files, from the game's folder. */
interface SdkFiles {
  /**
   * A folder without a trailing slash, because the answers append /client.js to it.
   */
  sdkPath: string
  /**
   * The game loads this file at runtime, so it has to end up where the built page can fetch it.
   */
  manifestPath: string
  guidePath: string
}

/** Sign-in, saves and leaderboards for testing on this computer. */
export interface LocalGameServices {
  account: { issuer: string }
  /**
   * serverUrl has to end in a slash: the SDK tool appends dev/games/ and the encoded gameId to it
   * with no separator.
   */
  cloud: { serverUrl: string; gameId: string }
}

/**
 * Passed from configure to write. The code here reads serverUrl alone, but the whole object goes
 * into the setup tool's details as manifest.
 */
export interface Deployment {
  serverUrl: string
}

/** The browser SDK that a game uses to reach its services. */
export interface GameSdk {
  /** Starts the local services where they don't run yet. */
  localServices(): Promise<LocalGameServices>
  /**
   * Takes what localServices returned, so the services have to be started before the files can be
   * written.
   */
  write(services: LocalGameServices): Promise<SdkFiles>
}

/**
 * The setup tool calls configure and then write, while testRules stands alone and needs neither of
 * them first.
 */
export interface Multiplayer {
  /** Readies the local service for the game's rules. */
  configure(
    adapterId: string,
    options: { maxClients?: number; dropIn?: boolean; tickMs?: number },
  ): Promise<Deployment>
  /**
   * Needs the deployment from configure as well as the local services, which makes it the last
   * step of setup.
   */
  write(deployment: Deployment, services: LocalGameServices): Promise<SdkFiles>
  /**
   * An undefined file means the default test file, which the tool's description gives as
   * server/rules.test.ts.
   */
  testRules(file: string | undefined, signal?: AbortSignal): Promise<RulesTests>
}

/**
 * A run with failed tests comes back as an ordinary result, not as an error: the agent reads text,
 * and the whole object goes into the details.
 */
export interface RulesTests {
  text: string
  passed: number
  failed: number
  /** The name of the test that was cut off. */
  timedOut?: string
}

/**
 * Both tools close over the same multiplayer object. The sdk is used here for localServices alone,
 * since multiplayer.write puts the files in place.
 */
export function multiplayerTools(multiplayer: Multiplayer, sdk: GameSdk) {
  const setup = defineTool({
    name: 'multiplayer_setup',
    label: 'Set up multiplayer',
    description: [
      "Set up local Colyseus multiplayer: starts the local service's own loopback backend and writes the browser SDK, the deployment manifest and the integration guide into this browser or web-view game.",
      'Choose the matching built-in server rules, or custom for turn-based or realtime rules that the game defines itself in server/rules.ts. Custom rules run in browsers: in host mode for turn-based rules and for realtime rules with playerView, in deterministic lockstep for realtime rules without it. The service keeps the room.',
      "Follow the guide's authority, timing and leaderboard limits, and keep the platform integration unless the user asks for another stack.",
      "Owner rooms can turn on the SDK's built-in peer-to-peer option in the page's createMultiplayerClient call; this tool has no option for it.",
      'Rooms last until the application stops. This tool deploys no public backend and publishes nothing.',
    ].join(' '),
    parameters: Type.Object({
      adapterId: Type.Enum(['gomoku', 'stones', 'arena', 'roam', 'custom', 'owner'], {
        description: [
          'gomoku: two-player board game.',
          'stones: turn-based take-away race.',
          'arena: realtime race to the centre whose rounds end and restart.',
          'roam: realtime free movement with no goal or end, for shared towns, lobbies and exploration.',
          "custom: the game's own rules for any other game: defineGame for turn-based games (cards, chess, board games with hidden information), defineRealtimeGame for realtime ones (multiplayer snake). The rules decide the mode. Write server/rules.ts first as src/brivalto/README.md describes, then call this tool, and call it again after a change to check that the rules load. While that guide is missing or has no custom rules, call this tool with owner once to get it.",
          "owner: realtime casual and co-op games where each page runs its own player (a platformer for two, snake, a party game), with no rules file. Every player's state reaches the others, and shared things (food, doors) go through the service first come first served. Prefer it for realtime games with physics or players touching each other, unless results must be the same on every screen.",
        ].join(' '),
      }),
      maxClients: Type.Optional(
        Type.Integer({
          minimum: LOCAL_MULTIPLAYER_MIN_CLIENTS,
          maximum: LOCAL_MULTIPLAYER_MAX_CLIENTS,
          description: 'Players per room, 2 to 8. Gomoku is always 2; the others default to 4.',
        }),
      ),
      dropIn: Type.Optional(
        Type.Boolean({
          description:
            'Realtime rules only, custom realtime rules included: players press play and join a running round in the fullest room with a free seat, or a new room; there is no room to create, no owner and no start button. roam defaults to true and arena to false. Prefer it for realtime games unless the user wants private matches; invite links still work.',
        }),
      ),
      tickMs: Type.Optional(
        Type.Integer({
          minimum: 20,
          maximum: 1000,
          description:
            "owner only: how often players' states go out, in milliseconds. Defaults to 100; 50 suits fast action.",
        }),
      ),
    }),
    async execute(_callId, { adapterId, maxClients, dropIn, tickMs }, signal) {
      signal?.throwIfAborted()
      // tickMs is left out when it wasn't given, while maxClients and dropIn stay as keys with
      // undefined. Input of only maxClients 4 gives { maxClients: 4, dropIn: undefined }. Whether
      // an option suits the adapter isn't checked here.
      const options = { maxClients, dropIn, ...(tickMs !== undefined && { tickMs }) }
      // Comes first because write needs its deployment. If it rejects, this call starts no SDK
      // services and writes no files.
      const manifest = await multiplayer.configure(adapterId, options)
      // configure gets no signal, so a cancel that arrived while it ran is noticed here, before
      // anything is written. After this line the signal isn't looked at again.
      signal?.throwIfAborted()
      // The argument is awaited before write is called, so the local services are up by the time
      // the files are written.
      const files = await multiplayer.write(manifest, await sdk.localServices())
      const { guidePath, sdkPath, manifestPath } = files
      // In the details, manifest is the deployment object, and the spread adds manifestPath, the
      // file's location, beside it.
      return textResult(
        `Local Colyseus backend is running at ${manifest.serverUrl}. Read ${guidePath}, import the SDK from ${sdkPath}/client.js, and load ${manifestPath} at runtime. Integrate the game according to the selected mode's rules execution and trust model. For custom rules, write server/rules.test.ts with simulateRoom and run multiplayer_rules_test until it passes. Then test with two independent guests: one browser is one player, so use a private window or another browser for the second. This is a local playtest deployment. Publishing to Brivalto registers it with Brivalto's game service, and custom rules run in the players' browsers, so the game needs no server of its own.`,
        { multiplayer: { manifest, ...files } },
      )
    },
  })
  const rulesTest = defineTool({
    name: 'multiplayer_rules_test',
    label: 'Test multiplayer rules',
    description:
      "Run this game's tests of its own multiplayer rules: server/rules.test.ts or file. The tests use test and simulateRoom from src/brivalto/testing.js, which play server/rules.ts in memory as a room would, with seeded random numbers and a clock that only the test moves, so they need no browser or service. Run it after writing or changing custom rules, and fix the rules or the test until every test passes. Reports each test's result; a test still running after 30 seconds is cut off.",
    parameters: Type.Object({
      file: Type.Optional(
        Type.String({
          minLength: 1,
          maxLength: 300,
          description: "Test file in the game's folder; defaults to server/rules.test.ts",
        }),
      ),
    }),
    async execute(_callId, { file }, signal) {
      signal?.throwIfAborted()
      // The signal goes along here, unlike in setup, so a run can be stopped while tests are still
      // playing.
      const rulesTests = await multiplayer.testRules(file, signal)
      return textResult(rulesTests.text, { rulesTests })
    },
  })
  return [setup, rulesTest]
}

/**
 * The way in for a game without multiplayer: it starts the services and writes the SDK, with no
 * rules to configure.
 */
export function gameSdkSetup(sdk: GameSdk) {
  return defineTool({
    name: 'game_sdk_setup',
    label: 'Set up the Brivalto SDK',
    description:
      "In the game's startup directory, install the Brivalto browser SDK and guide under src/brivalto and prepare public/manifest.json for local testing. The tool starts the local game service if needed, with test sign-in by name and in-memory saves and leaderboards.",
    parameters: Type.Object({}),
    async execute(_callId, _input, signal) {
      // The only look at the signal: a cancel after this point doesn't stop the start of the
      // services or the write.
      signal?.throwIfAborted()
      const services = await sdk.localServices()
      const files = await sdk.write(services)
      const { guidePath, sdkPath, manifestPath } = files
      const { serverUrl, gameId } = services.cloud
      // Encoding keeps the game id a single path segment: an id of a/b becomes a%2Fb instead of
      // adding a level to the path.
      return textResult(
        `Read ${guidePath} and import init from ${sdkPath}/client.js. ${manifestPath} must be copied into the build output so init() can load it. Local saves and leaderboards are kept by Brivalto's local service until it quits; see them at ${serverUrl}dev/games/${encodeURIComponent(gameId)}.`,
        { sdk: files },
      )
    },
  })
}
